// The pages of the plug-ins in an effect dialog: one row for each plug-in in a list, and the page of the
// chosen one in this widget.
//
//     pages->addRow(list, new WidgetEffectFunctionItem(plugin));
//     pages->refresh();                  whenever the plug-ins were pointed at a source
//
// A plug-in has one page, so there is one such dialog at a time. The pages are destroyed with it.
#pragma once
#include <QHash>
#include <QStackedWidget>

class DownloadedEffectPage;
class IPluginInterface;
class QBoxLayout;
class QButtonGroup;
class QDialog;
class QPushButton;
class WidgetEffectFunctionItem;

class EffectPages : public QStackedWidget {
    Q_OBJECT
public:
    explicit EffectPages(QDialog* dialog);

    void addRow(QBoxLayout* list, WidgetEffectFunctionItem* row);
    // Adds the dialog's close button. Call it after the rows are there, so that the Tab key reaches it last.
    void addFooter(QBoxLayout* column);

    // Lists the plug-ins that are available and updates their pages, which are disabled if there are none.
    // The chosen row is kept if it can be.
    void refresh(const std::function<bool(const IPluginInterface&)>& isAvailable);

private:
    void showPage(IPluginInterface& plugin);
    QWidget* pageOf(IPluginInterface& plugin);

    QDialog& m_dialog;
    QButtonGroup* m_buttonGroup;
    QList<WidgetEffectFunctionItem*> m_rows;
    QHash<const IPluginInterface*, DownloadedEffectPage*> m_downloadedPages;
    QPushButton* m_close = nullptr;
};

// "Audio Effects: Studio Microphone", with a long name cut off.
QString effectTitle(const QDialog& dialog, const char* textId, const QString& sourceName);
