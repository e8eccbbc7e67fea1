// Shows the card of an effect whose files are downloaded: what is missing or under way, and the button for
// the next step. While the effect can be used, the card is a single row for below its page.
#pragma once
#include "Doldraven/UiController/Models/PluginModels.h"
#include <QWidget>

class QLabel;
class QProgressBar;
class QPushButton;

class WidgetDownloadModelItem : public QWidget {
    Q_OBJECT
public:
    explicit WidgetDownloadModelItem(IPluginInterface& plugin, QWidget* parent = nullptr);

    void updateState();

private:
    void onButtonClicked();
    void confirm(const char* titleId, const char* textId, void (PluginModels::*action)());

    IPluginInterface& m_plugin;
    PluginModels& m_models;
    QWidget* m_head;
    QLabel *m_title, *m_description, *m_text, *m_error;
    QProgressBar* m_progress;
    QPushButton* m_button;
};
