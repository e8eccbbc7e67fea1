#include "Doldraven/mainwindow/Updates/Updates.h"
#include "Doldraven/Manager/MessageManager.h"
#include "Doldraven/Manager/Updates/VersionCheck.h"
#include "Doldraven/UiController/Notices/DialogMessageControl.h"
#include "Doldraven/UiController/OnAirState.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Updates/ShareMemoryComunication.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QApplication>

using namespace std::chrono_literals;

namespace {

constexpr auto offerPause = 3s;

// Why the update tool offered nothing; null if it did.
const char* reasonFor(const QString& result)
{
    if (result.isEmpty()) return "LAB_UPDATE_TOOL_NOT_STARTED";
    if (result == "1|0|0") return "LAB_UPDATE_UP_TO_DATE";
    return result == "1|0|-1" ? "LAB_INTERNET_UNABLE" : nullptr;
}

} // namespace

Updates::Updates(QWidget& window, const DialogMessageControl& balloons) : m_window(window)
{
    const VersionCheck* versions = VersionCheck::singleton();
    connect(versions, &VersionCheck::onApHasNewVersion, this,
            [this] { whenOffAir(offerPause, [this] { offerUpdate(); }); });
    connect(versions, &VersionCheck::needForceUpdateMsg, this,
            [this] { whenOffAir(200ms, [this] { showForceUpdateBox(); }); });
    connect(versions, &VersionCheck::updateRequested, this, &Updates::updateNow);
    connect(&balloons, &DialogMessageControl::implementNotification, this,
            [this](const MESSAGE_INFO_ID& message) {
                if (message.info.messageType == MessageManager::SoftwareVersion) updateNow();
            });
}

void Updates::whenOffAir(std::chrono::milliseconds pause, std::function<void()> action)
{
    QTimer::singleShot(pause, this, [=, this] {
        const OnAirState& state = OnAirState::instance();
        if (!state.isOnAir()) return action();
        connect(
            &state, &OnAirState::changed, this, [=, this] { whenOffAir(pause, action); },
            Qt::SingleShotConnection);
    });
}

void Updates::offerUpdate()
{
    // It may have been installed since it was found.
    if (!VersionCheck::singleton()->hasNewApVersion()) return;
    if (GlobalSettingController::getInstance()->getAutoUpdate()) return openUpdateTool();
    MessageManager::singleton()->addMessage({.messageType = MessageManager::SoftwareVersion,
                                             .raisedTime = QDateTime::currentDateTime(),
                                             .contentText = "LAB_NOTIFICATION_SW_VERSION_CAN_UP_TO_DATE",
                                             .versionText = VersionCheck::singleton()->newApVersion()});
}

void Updates::openUpdateTool()
{
    auto* tool = ShareMemoryComunication::getInstance();
    const OnAirState& state = OnAirState::instance();
    // The tool asks the service again before it shows its window, and a recording may begin meanwhile.
    const auto watch = connect(&state, &OnAirState::changed, this, [tool](bool isOnAir) {
        if (isOnAir) tool->cancelSearch();
    });
    tool->startUpdateToolAndWait(this, [this, watch, &state](const QString& result) {
        disconnect(watch);
        if (result.isEmpty() && state.isOnAir()) whenOffAir(offerPause, [this] { offerUpdate(); });
    });
}

void Updates::showForceUpdateBox()
{
    auto* box = new MessageDialog(true, &m_window);
    box->setAttribute(Qt::WA_DeleteOnClose);
    box->setMode(MessageDialog::Text);
    box->setTitle(PRODUCT_SHORT_NAME);
    box->setText(uiText("LAB_UPDATE_NOW"));
    box->setButtonInfo(true, uiText("LAB_YES"), true, uiText("LAB_NO"));
    connect(box, &QDialog::accepted, this, [this] {
        ShareMemoryComunication::getInstance()->startUpdateToolAndWait(this, [this](const QString& result) {
            const char* reason = reasonFor(result);
            if (!reason) return emit closeRequested();
            connect(explain(reason), &QDialog::finished, this, &Updates::closeRequested);
        });
    });
    connect(box, &QDialog::rejected, this, &Updates::closeRequested);
    m_window.hide();
    box->open();
}

void Updates::updateNow()
{
    // Several clicks get one message.
    m_request = std::make_unique<QObject>();
    ShareMemoryComunication::getInstance()->startUpdateToolAndWait(
        m_request.get(), [this](const QString& result) {
            if (const char* reason = reasonFor(result)) explain(reason);
        });
}

MessageDialog* Updates::explain(const char* reason)
{
    // The settings dialog may be open in front of the window.
    QWidget* front = QApplication::activeModalWidget();
    return MessageDialog::notify(front ? front : &m_window, PRODUCT_DISPLAY_NAME, uiText(reason));
}
