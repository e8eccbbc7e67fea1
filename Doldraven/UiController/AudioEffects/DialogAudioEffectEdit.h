// The effects of one microphone: the audio plug-ins on the left, the page of the chosen one on the right.
// Every change is heard and stored at once.
//
// The dialog stays with its source, also while other microphones are opened and while the graphs are rebuilt.
// It closes when that source is removed or unplugged, or its scene is deleted.
#pragma once
#include "Doldraven/UiController/Audio/AudioEditor.h"
#include "ui/FramelessDialog.h"

class IPluginInterface;
class QButtonGroup;
class QPushButton;
class QStackedWidget;
class QVBoxLayout;
class WidgetEffectFunctionItem;

class DialogAudioEffectEdit : public FramelessDialog {
    Q_OBJECT
public:
    // One at a time, since each plug-in has one page. The pages are destroyed with the dialog.
    DialogAudioEffectEdit(const AudioEditor& source, QWidget* parent);

protected:
    void retranslate() override;

private:
    void createRows(QVBoxLayout* column);
    WidgetEffectFunctionItem* addRow(QVBoxLayout* column, IPluginInterface& plugin);
    void showPage(IPluginInterface& plugin);
    void deviceChanged();
    void followSource();

    const AudioEditor m_source;
    QButtonGroup* m_buttonGroup;
    QStackedWidget* m_pages;
    QPushButton* m_close;
    QList<WidgetEffectFunctionItem*> m_rows; // without the hidden one of the voice profiles
};
