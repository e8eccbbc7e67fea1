#include "Doldraven/mainwindow/Notices.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/UiController/Settings/StudioReload.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include "ui/Toasts.h"

namespace {
constexpr int noMicrophone = -4;
constexpr int microphoneUnusable = -1;
// A slow computer or sound server reports its microphones only after the scenes have been loaded.
constexpr std::chrono::seconds microphoneWait(10);
} // namespace

Notices::Notices(QWidget& previewArea)
    : m_previewArea(previewArea), m_toast(new DialogToast(previewArea.window()))
{
    m_microphoneTimer.setSingleShot(true);
    m_microphoneTimer.callOnTimeout(this, &Notices::openMicrophoneMessage);
    auto* scenes = CSceneManager::singleton();
    connect(scenes, &CSceneManager::defaultMicFailed, this,
            [this] { showMicrophoneProblem(microphoneUnusable); });
    connect(scenes, &CSceneManager::defaultMicMissing, this,
            [this](const QString& name, const QString& replacement) {
                announceMicrophone(microphoneWait, uiText("LAB_MICROPHONE_REPLACED").arg(name, replacement));
            });
    // Whoever records or streams at once must not learn only afterwards whom the audience hears.
    connect(&StudioReload::instance(), &StudioReload::allowedChanged, this, [this](bool isOffAir) {
        if (!isOffAir && m_microphoneTimer.isActive()) m_microphoneTimer.start(0);
    });
    connect(scenes, &CSceneManager::closeNeedInsertMicMsg, this, [this] {
        m_microphoneTimer.stop();
        if (m_microphoneMessage) m_microphoneMessage->reject();
    });
}

void Notices::showMicrophoneProblem(int code)
{
    if (code == noMicrophone)
        announceMicrophone(microphoneWait, uiText("LAB_SUGGEST_AUDIO_INPUT"));
    else
        announceMicrophone({}, uiText("LAB_UNEXPECTED_ERROR_AUDIO_INPUT"), uiText("LAB_CHECK_DEVICE_OR_PC"));
}

void Notices::announceMicrophone(std::chrono::seconds wait, const QString& text, const QString& advice)
{
    m_microphoneText = text;
    m_microphoneAdvice = advice;
    m_microphoneTimer.start(wait);
}

void Notices::openMicrophoneMessage()
{
    if (m_microphoneMessage) m_microphoneMessage->reject();
    auto* message = new MessageDialog(m_previewArea.window());
    connect(message, &QDialog::finished, message, &QObject::deleteLater);
    message->setMode(MessageDialog::Text);
    message->setTitle(PRODUCT_DISPLAY_NAME);
    message->setText(m_microphoneText, m_microphoneAdvice);
    message->setButtonInfo(false, {}, true, uiText("LAB_CLOSE"));
    message->showWithoutInterrupting();
    m_microphoneMessage = message;
}

void Notices::showSceneUnavailable()
{
    MessageDialog::notify(m_previewArea.window(), PRODUCT_DISPLAY_NAME, uiText("LAB_SCENE_UNAVAILABLE"));
}

void Notices::showSettingsRestored()
{
    MessageDialog::notify(m_previewArea.window(), PRODUCT_DISPLAY_NAME, uiText("LAB_SETTINGS_RESTORED"));
}

void Notices::showToast(int type, const QString& text)
{
    constexpr int bottomMargin = 15;
    m_toast->setDesText(text);
    // The desktop repeats what fails on air to a user who is in another program.
    if (!StudioReload::instance().isAllowed())
        m_announcement = std::make_unique<Desktop::Announcement>(PRODUCT_DISPLAY_NAME, text);
    if (!m_previewArea.isVisible() || m_previewArea.window()->isMinimized()) return;
    m_toast->move(
        m_previewArea.mapToGlobal(QPoint((m_previewArea.width() - m_toast->width()) / 2,
                                         m_previewArea.height() - m_toast->height() - bottomMargin)));
    m_toast->showToast(type);
}

void Notices::hideToast(int type)
{
    m_toast->hideToast(type);
}
