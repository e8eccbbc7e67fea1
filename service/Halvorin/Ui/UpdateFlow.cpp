#include "service/Halvorin/Ui/UpdateFlow.h"
#include "service/Halvorin/Core/Identity.h"
#include "service/Halvorin/Ui/AppDownloadWindow.h"
#include "service/Halvorin/Ui/UpdateDialogs.h"
#include "ui/MessageDialog.h"
#include <QApplication>

UpdateFlow::UpdateFlow(std::function<QWidget*()> parentWindow) : m_parentWindow(std::move(parentWindow))
{
    connect(&m_api, &SoftwareInfoApi::requestLatestAppResult, this, &UpdateFlow::handleUpdateCheckResult);
    connect(&m_api, &SoftwareInfoApi::requestFailed, this, &UpdateFlow::handleFailure);
}

void UpdateFlow::checkSilently()
{
    if (m_state != State::Idle) return;
    m_state = State::CheckingSilently;
    m_api.requestLatestApp(Identity::version);
}

void UpdateFlow::checkForUser()
{
    checkSilently();
    if (m_state == State::CheckingSilently)
        m_state = State::CheckingForUser;
    else if (QWidget* dialog = QApplication::activeModalWidget())
        dialog->activateWindow();
}

void UpdateFlow::handleUpdateCheckResult(bool haveLatest, const QStringList& info)
{
    emit checked(haveLatest);
    finishCheck([&] {
        if (haveLatest)
            offer(info);
        else
            AppLatestWindow(m_parentWindow()).exec();
    });
}

void UpdateFlow::handleFailure(const QString& reason)
{
    finishCheck([&] {
        MessageDialog::inform(m_parentWindow(), tr("DESKTOP_CHECK_UPDATE"), tr("DESKTOP_CHECK_UPDATE_FAILED"),
                              reason);
    });
}

void UpdateFlow::finishCheck(const std::function<void()>& showOutcome)
{
    if (std::exchange(m_state, State::ShowingDialog) == State::CheckingForUser) {
        // With "exit on close", closing the first dialog would end the service before the second opens.
        const bool quitOnClose = QApplication::quitOnLastWindowClosed();
        QApplication::setQuitOnLastWindowClosed(false);
        showOutcome();
        QApplication::setQuitOnLastWindowClosed(quitOnClose);
    }
    m_state = State::Idle;
}

void UpdateFlow::offer(const QStringList& info)
{
    AppUpgradeWindow question(m_parentWindow());
    question.setVersionInfo(info[SoftwareInfoApi::Version], info[SoftwareInfoApi::Description]);
    if (question.exec() != QDialog::Accepted) return;
    AppDownloadWindow download(m_parentWindow(), info[SoftwareInfoApi::Version],
                               QUrl(info[SoftwareInfoApi::DownloadGlobal]),
                               QUrl(info[SoftwareInfoApi::DownloadFtp]));
    if (download.exec() == QDialog::Accepted) emit installerStarted();
}
