// Sends the report of the support page and tells the user how it goes: a message with the progress, and one
// with the outcome. Only a report that arrived clears the page and closes the settings dialog.
#pragma once
#include <QObject>
#include <QPointer>

class MessageDialog;
class QDialog;
class WidgetAboutFeedbackPage;

class ReportMessages : public QObject {
    Q_OBJECT
public:
    ReportMessages(WidgetAboutFeedbackPage* page, QDialog* dialog);

    void send();

private:
    void onFinished(int error, bool succeeded);

    WidgetAboutFeedbackPage* m_page;
    QDialog* m_dialog;
    QPointer<MessageDialog> m_progress;
};
