#include "Doldraven/UiController/Settings/Support/ReportMessages.h"
#include "Doldraven/UiController/Settings/Support/WidgetAboutFeedbackPage.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "ui/Endpoints.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"

ReportMessages::ReportMessages(WidgetAboutFeedbackPage* page, QDialog* dialog)
    : QObject(dialog), m_page(page), m_dialog(dialog)
{
    connect(page, &WidgetAboutFeedbackPage::sendFeedbackFinish, this, &ReportMessages::onFinished);
}

void ReportMessages::send()
{
    Ga4Library::getInstance()->sendDevicePropertyIsOn({}, "Feedback", true);
    m_progress = MessageDialog::create(m_dialog, PRODUCT_DISPLAY_NAME);
    m_progress->setMode(MessageDialog::Progress);
    m_progress->setText(uiText("LAB_DATA_SEND"));
    // On a slow line this takes minutes, in which the message locks the window.
    m_progress->setButtonInfo(false, {}, true, uiText("LAB_CANCEL"));
    connect(m_page, &WidgetAboutFeedbackPage::sendFeedbackProgress, m_progress,
            &MessageDialog::setProgressValue);
    connect(m_progress, &QDialog::rejected, m_page, &WidgetAboutFeedbackPage::cancelFeedback);
    m_progress->open();
    m_page->submitFeedback();
}

void ReportMessages::onFinished(int, bool succeeded)
{
    if (m_progress) m_progress->accept();
    MessageDialog* result = MessageDialog::create(
        m_dialog, uiText(succeeded ? "LAB_SEND_SUCCESS" : "LAB_POPUP_TITLE_SEND_FAILED"));
    if (!succeeded) result->setMode(MessageDialog::TextWithLink);
    result->setText(uiText(succeeded ? "LAB_DEAL_WITH_PROBLEM" : "LAB_POPUP_SEND_FAILED_IFO1"));
    result->setButtonInfo(!succeeded, uiText("LAB_OK"), succeeded, uiText("LAB_CLOSE"));
    if (succeeded) {
        m_page->resetFeedbackPage();
        connect(result, &QDialog::finished, m_dialog, &QDialog::accept);
    } else {
        const QString support = Endpoints::value("Support/Page");
        result->setLinkInfo(!support.isEmpty(), "Quorvane", support);
    }
    result->open();
}
