// The support page of the settings dialog: the form of a problem report or a suggestion. The dialog has the
// button that sends it, and tells the user how that goes.
//
//   connect(page, &WidgetAboutFeedbackPage::updateReportBtnStatus, send, &QWidget::setEnabled);
//   page->submitFeedback();
//
// The form keeps its text, also while the dialog is closed, until resetFeedbackPage() is called.
#pragma once
#include "Doldraven/Manager/SerialWorker.h"
#include <QPointer>
#include <QTimer>
#include <QWidget>
#include <stop_token>

class BYCombobox;
class ReportUpload;
class QLabel;
class QLineEdit;
class QPlainTextEdit;
class QPushButton;
class QVBoxLayout;

class WidgetAboutFeedbackPage : public QWidget {
    Q_OBJECT
public:
    explicit WidgetAboutFeedbackPage(QWidget* parent = nullptr);
    ~WidgetAboutFeedbackPage() override;

    // Packs the files and sends them with the form. Ends with sendFeedbackFinish().
    void submitFeedback();
    // Stops that, without a signal.
    void cancelFeedback();
    // Whether a reset would lose anything.
    bool hasPendingReport() const;
    // Clears the form and removes the files that were made for it.
    void resetFeedbackPage();

signals:
    void updateReportBtnStatus(bool enable);
    void sendFeedbackProgress(int percent);
    // `replyResult` is a vc::fetch::Error.
    void sendFeedbackFinish(int replyResult, bool isSuccess);

protected:
    void showEvent(QShowEvent* event) override;

private:
    enum SystemInfo { None, Generating, Ready };

    void createForm(QVBoxLayout* page);
    void createSystemInfoRows(QVBoxLayout* page);
    void translateChoices();
    void checkReportInput();
    void showSystemInfo(SystemInfo state);
    void showPercent(int percent);
    void generateSystemInfo();
    void openSaveFolder();
    void deleteSystemInfo();
    void upload(std::string form);

    QLabel* m_noService;
    BYCombobox* m_category;
    QLineEdit* m_name;
    QLineEdit* m_email;
    QLabel* m_badEmail = nullptr;
    QPlainTextEdit* m_description;
    QPushButton* m_create = nullptr;
    QLabel* m_percentText = nullptr;
    QWidget* m_readyButtons = nullptr;
    QPushButton* m_open = nullptr;

    SystemInfo m_systemInfo = None;
    int m_percent = 0;
    QTimer m_percentTimer;
    std::stop_source m_collecting; // of the job that makes the system information or fills the folder
    std::stop_source m_sending;
    QPointer<ReportUpload> m_upload;
    SerialWorker m_worker;
};
