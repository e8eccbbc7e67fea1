#include "Doldraven/mainwindow/Devices/DeviceNotices.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Editors/AudioEditor.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Manager/Graph/ScreenShares.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/Manager/MessageManager.h"
#include "Doldraven/UiController/OnAirState.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/mainwindow/Notices.h"
#include "ui/AutoLogger.h"
#include "ui/Endpoints.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"

using namespace std::chrono_literals;

namespace {

enum ToastId { occupiedToast = 7, shareToast, lostWindowToast };
constexpr int noMicrophone = -4, microphoneUnusable = -1;
// A slow computer or sound server reports its microphones only after the scenes have been loaded.
constexpr auto microphoneWait = 10s;
constexpr int ac3DecoderMissing = -44;
constexpr auto recheckDelay = 5s;

// What the card should deliver in the scene on air: no more than its input brings. 0 when unknown.
double expectedRate(const QString& deviceId)
{
    const CGraphManager* scene = CSceneManager::singleton()->getMainGraph();
    const QSize opened = scene ? scene->videoSources().value(deviceId).frameRate : QSize();
    const auto device = DeviceManager::singleton()->getDeviceController(deviceId);
    DeviceController::StateInfo input;
    if (opened.isEmpty() || !device || !device->getDeviceSourceStateInfo(input) || !input.signalPresent)
        return 0;
    return std::min(double(opened.width()) / opened.height(),
                    input.frameRate / (input.progressive ? 100.0 : 200.0));
}

// Whether the audience gets what this graph mixes.
bool isOnAir(const QString& graphId)
{
    const QString program = CSceneManager::singleton()->getCurrenMainGraphId();
    return OnAirState::instance().isOnAir() &&
           (graphId == GraphId::DefaultAudio ||
            GraphId::toHorizontal(graphId) == GraphId::toHorizontal(program));
}

// What the user calls a device that the program shows or plays; empty for any other.
QString nameInProgram(const QString& deviceId)
{
    const CSceneManager* scenes = CSceneManager::singleton();
    for (const CGraphManager* graph :
         {scenes->getMainGraph(), scenes->getMainGraphVertical(), scenes->getDefaultMicGraph()}) {
        if (!graph) continue;
        const SceneEditor scene(graph->graphId());
        if (const auto camera = scene.find(deviceId)) return scene.nameOf(*camera);
        const AudioEditor audio{graph->graphId(), deviceId};
        if (audio.record()) return audio.name();
    }
    return {};
}

bool isInAnyScene(const QString& deviceId)
{
    const CSceneManager* scenes = CSceneManager::singleton();
    QList<CGraphManager*> graphs = scenes->getAllGraphList();
    if (CGraphManager* microphones = scenes->getDefaultMicGraph()) graphs << microphones;
    return std::ranges::any_of(graphs, [&](const CGraphManager* graph) {
        return graph->videoSources().contains(deviceId) || graph->audioSources().contains(deviceId);
    });
}

} // namespace

DeviceNotices::DeviceNotices(QWidget& window, Notices& toasts) : m_window(window), m_toasts(toasts)
{
    const CSceneManager* scenes = CSceneManager::singleton();
    connect(scenes, &CSceneManager::notifyDeviceOccupied, this, &DeviceNotices::showDeviceOccupied,
            Qt::QueuedConnection);
    connect(scenes, &CSceneManager::emitDevUvcOutChanged, this, &DeviceNotices::onFrameRate);
    connect(scenes, &CSceneManager::showNoiseDetectMsgEvent, this, &DeviceNotices::showNoiseDetectMessage);
    connect(scenes, &CSceneManager::askApShowErrorMessage, this, &DeviceNotices::showErrorMessage);
    m_microphoneTimer.setSingleShot(true);
    m_microphoneTimer.callOnTimeout(this,
                                    [this] { showMicrophoneMessage(uiText("LAB_SUGGEST_AUDIO_INPUT")); });
    const SourceEvents* events = SourceEvents::singleton();
    connect(events, &SourceEvents::defaultMicFailed, this,
            [this] { showMicrophoneProblem(microphoneUnusable); });
    connect(events, &SourceEvents::defaultMicMissing, this,
            [this](const QString& name, const QString& replacement) {
                showMicrophoneMessage(uiText("LAB_MICROPHONE_REPLACED").arg(name, replacement));
            });
    connect(scenes, &CSceneManager::closeNeedInsertMicMsg, this, [this] {
        m_microphoneTimer.stop();
        if (m_microphoneBox) m_microphoneBox->reject();
    });
    connect(events, &SourceEvents::windowLost, this, &DeviceNotices::onWindowLost);
    connect(ScreenShares::singleton(), &ScreenShares::lost, this,
            [this] { m_toasts.showToast(shareToast, uiText("LAB_SHARE_LOST")); });
    connect(DeviceManager::singleton(), &DeviceManager::deviceChange, this,
            [this](bool insert, QVXSDK::Device::QvxDeviceType, const QString& deviceId) {
                insert ? forgetLostDevice(deviceId) : addLostDevice(deviceId);
            });
    // The user has chosen another device, or has removed the source.
    const auto forgetUnused = [this] {
        for (const QString& deviceId : m_lostDevices.keys())
            if (!isInAnyScene(deviceId)) forgetLostDevice(deviceId);
    };
    connect(scenes, &CSceneManager::updateAudioDeviceList, this, forgetUnused);
    connect(scenes, &CSceneManager::updateVideoDeviceList, this, forgetUnused);
    connect(&OnAirState::instance(), &OnAirState::changed, this, [this](bool isOnAir) {
        if (isOnAir)
            addMissingMicrophones();
        else if (m_lostBox)
            m_lostBox->reject();
    });
    connect(DeviceManager::singleton(), &DeviceManager::versionWarning, this, [this] {
        if (auto* box =
                createBox(uiText("LAB_ERROR_HID"), "LAB_ERROR_HID_Q", "LAB_CLOSE", MessageDialog::Text))
            box->showWithoutInterrupting();
    });
}

void DeviceNotices::showDeviceOccupied()
{
    auto* scenes = CSceneManager::singleton();
    const QMap<QString, QString> occupied = scenes->takeOccupiedDevices();
    QStringList names;
    for (const auto& [name, id] : occupied.asKeyValueRange()) {
        // A card that switches its mode is away for a few seconds.
        if (DeviceManager::singleton()->isDeviceExpectedBack(id))
            QTimer::singleShot(recheckDelay, this, [scenes] { scenes->checkDeviceIsOccupied(); });
        else if (!name.isEmpty())
            names.append(name);
    }
    if (!names.isEmpty())
        m_toasts.showToast(occupiedToast, names.join("、") + ' ' + uiText("LAB_DEVICE_NOT_CONNECTED_USB"));
}

void DeviceNotices::showMicrophoneProblem(int code)
{
    if (code == noMicrophone) return m_microphoneTimer.start(microphoneWait);
    showMicrophoneMessage(uiText("LAB_UNEXPECTED_ERROR_AUDIO_INPUT"), uiText("LAB_CHECK_DEVICE_OR_PC"));
}

void DeviceNotices::showMicrophoneMessage(const QString& text, const QString& advice)
{
    if (m_microphoneBox) m_microphoneBox->reject();
    m_microphoneBox =
        createBox(PRODUCT_DISPLAY_NAME, "LAB_SUGGEST_AUDIO_INPUT", "LAB_CLOSE", MessageDialog::Text);
    m_microphoneBox->setText(text, advice);
    m_microphoneBox->showWithoutInterrupting();
}

// One that was unplugged in a break is as silent as one that is lost on air.
void DeviceNotices::addMissingMicrophones()
{
    const CSceneManager* const scenes = CSceneManager::singleton();
    for (CGraphManager* const graph : {scenes->getDefaultMicGraph(), scenes->getMainGraph()}) {
        if (!graph) continue;
        for (const AudioEditor& source : AudioEditor::sourcesOf(graph->graphId()))
            if (source.record()->bBuildFail && !source.isSpeaker() && source.deviceId != NoDefaultMicId &&
                !source.settings().getAudioMute())
                addLostDevice(source.deviceId);
    }
}

void DeviceNotices::onWindowLost(const QString& graphId, const QString& deviceId)
{
    const SceneEditor scene(graphId);
    const auto source = scene.find(deviceId);
    if (isOnAir(graphId) && source && !SceneEditor::isHidden(*source))
        m_toasts.showToast(lostWindowToast, uiText("LAB_WINDOW_LOST").arg(scene.nameOf(*source)));
}

// The user is on air and may not look at the source list, and a missing microphone shows nowhere else.
void DeviceNotices::addLostDevice(const QString& deviceId)
{
    if (!OnAirState::instance().isOnAir()) return;
    const QString name = nameInProgram(deviceId);
    if (name.isEmpty()) return;
    UI_LOG(Warning) << name << "was disconnected while on air";
    if (!m_lostBox) {
        m_lostBox = createBox(PRODUCT_DISPLAY_NAME, "LAB_DEVICE_LOST", "LAB_OK", MessageDialog::Text);
        if (!m_lostBox) return;
        connect(m_lostBox, &QDialog::finished, this, [this] {
            m_lostBox = nullptr;
            m_lostDevices.clear();
        });
    }
    m_lostDevices.insert(deviceId, name);
    showLostDevices();
}

void DeviceNotices::forgetLostDevice(const QString& deviceId)
{
    if (m_lostDevices.remove(deviceId) && m_lostBox)
        m_lostDevices.isEmpty() ? m_lostBox->reject() : showLostDevices();
}

void DeviceNotices::showLostDevices()
{
    QStringList names = m_lostDevices.values();
    names.removeDuplicates(); // a card and its audio
    m_lostBox->setText(uiText("LAB_DEVICE_LOST").arg(names.join(", ")), uiText("LAB_DEVICE_LOST_Q"));
    m_lostBox->showWithoutInterrupting();
}

void DeviceNotices::onFrameRate(const QString& deviceId, const QString& fps)
{
    if (!m_window.isVisible() || !m_frameRates.isTooLow(deviceId, fps.toDouble(), expectedRate(deviceId)))
        return;
    UI_LOG(Warning) << deviceId << "delivers only" << fps << "frames per second";
    if (auto* box = createBox(PRODUCT_DISPLAY_NAME, "LAB_LOW_PERF", "LAB_OK", MessageDialog::Text))
        box->showWithoutInterrupting();
}

void DeviceNotices::showNoiseDetectMessage(const QString& deviceId, const QString& graphId)
{
    const auto* settings = DeviceManager::singleton()->getDeviceSetting("Audio", deviceId, {}, graphId);
    if (!m_window.isVisible() || settings->getIsEnableNoiseRemoval(0)) return;
    MessageManager::singleton()->addMessage({.messageType = MessageManager::Noise, .isOn = true});
}

void DeviceNotices::showErrorMessage(int code)
{
    UI_LOG(Error) << "The media engine reports error" << code;
    const bool ac3 = code == ac3DecoderMissing;
    MessageDialog* box =
        createBox(PRODUCT_DISPLAY_NAME, ac3 ? "LAB_AC3_DECODE_NOT_SUPPORT" : "LAB_UNEXPECTED_ERROR",
                  "LAB_CLOSE", ac3 ? MessageDialog::TextWithLink : MessageDialog::Text);
    if (!box) return;
    const QString help = Endpoints::value("Support/Ac3Decoder");
    if (ac3) box->setLinkInfo(!help.isEmpty(), uiText("LAB_LEARN_MORE"), help);
    box->showWithoutInterrupting();
}

MessageDialog* DeviceNotices::createBox(const QString& title, const char* textId, const char* buttonId,
                                        int mode)
{
    QPointer<MessageDialog>& box = m_boxes[textId];
    if (box) return nullptr;
    box = new MessageDialog(&m_window);
    connect(box, &QDialog::finished, this, [this, textId] { m_boxes.remove(textId); });
    box->setAttribute(Qt::WA_DeleteOnClose);
    box->setModal(false);
    box->setMode(mode);
    box->setTitle(title);
    box->setText(uiText(textId));
    box->setButtonInfo(false, {}, true, uiText(buttonId));
    return box;
}
