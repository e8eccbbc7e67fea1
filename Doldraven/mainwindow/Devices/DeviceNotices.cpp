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

// Subjects of boxes
constexpr char microphone[] = "microphone", lostDevice[] = "lost device";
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

DeviceNotices::DeviceNotices(QWidget& window, Notices& toasts)
    : m_window(window), m_toasts(toasts), m_boxes(&window)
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
        m_boxes.close(microphone);
    });
    connect(events, &SourceEvents::windowLost, this, &DeviceNotices::onWindowLost);
    connect(ScreenShares::singleton(), &ScreenShares::lost, this,
            [this] { m_toasts.showToast(ShareToast, uiText("LAB_SHARE_LOST")); });
    connect(DeviceManager::singleton(), &DeviceManager::deviceChange, this,
            [this](bool insert, QVXSDK::Device::QvxDeviceType, const QString& deviceId) {
                forgetLostDevice(deviceId); // one that had failed before may have worked again
                if (!insert) addLostDevice(deviceId);
            });
    // The user has chosen another device, or has removed the source.
    const auto forgetUnused = [this] {
        for (const QString& deviceId : m_lostDevices.keys())
            if (!isInAnyScene(deviceId)) forgetLostDevice(deviceId);
    };
    connect(scenes, &CSceneManager::updateAudioDeviceList, this, forgetUnused);
    connect(scenes, &CSceneManager::updateVideoDeviceList, this, forgetUnused);
    connect(&OnAirState::instance(), &OnAirState::changed, this,
            [this](bool isOnAir) { isOnAir ? addMissingMicrophones() : forgetLostDevices(); });
    connect(DeviceManager::singleton(), &DeviceManager::versionWarning, this, [this] {
        MessageDialog* const box = m_boxes.create(uiText("LAB_ERROR_HID"), "HID");
        if (!box) return;
        box->setText(uiText("LAB_ERROR_HID_Q"));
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
        m_toasts.showToast(OccupiedToast, names.join("、") + ' ' + uiText("LAB_DEVICE_NOT_CONNECTED_USB"));
}

void DeviceNotices::showMicrophoneProblem(int code)
{
    if (code == noMicrophone) return m_microphoneTimer.start(microphoneWait);
    showMicrophoneMessage(uiText("LAB_UNEXPECTED_ERROR_AUDIO_INPUT"), uiText("LAB_CHECK_DEVICE_OR_PC"));
}

void DeviceNotices::showMicrophoneMessage(const QString& text, const QString& advice)
{
    m_boxes.close(microphone);
    MessageDialog* const box = m_boxes.create(PRODUCT_DISPLAY_NAME, microphone);
    box->setText(text, advice);
    box->showWithoutInterrupting();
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
        m_toasts.showToast(WindowToast, uiText("LAB_WINDOW_LOST").arg(scene.nameOf(*source)));
}

// The user is on air and may not look at the source list, and a missing microphone shows nowhere else.
void DeviceNotices::addLostDevice(const QString& deviceId)
{
    if (!OnAirState::instance().isOnAir() || m_lostDevices.contains(deviceId)) return;
    const QString name = nameInProgram(deviceId);
    if (name.isEmpty()) return;
    UI_LOG(Warning) << name << "was disconnected while on air";
    m_lostDevices.insert(deviceId, {name});
    showLostDevices();
}

void DeviceNotices::forgetLostDevice(const QString& deviceId)
{
    if (m_lostDevices.remove(deviceId)) showLostDevices();
}

void DeviceNotices::forgetLostDevices()
{
    m_lostDevices.clear();
    showLostDevices();
}

void DeviceNotices::showLostDevices()
{
    QStringList names;
    for (const LostDevice& device : m_lostDevices)
        if (!device.isConfirmed) names << device.name;
    if (names.isEmpty()) return m_boxes.close(lostDevice);
    names.removeDuplicates(); // a card and its audio
    if (MessageDialog* const box = m_boxes.create(PRODUCT_DISPLAY_NAME, lostDevice)) {
        box->setButtonInfo(false, {}, true, uiText("LAB_OK"));
        connect(box, &QDialog::finished, this, [this] {
            for (LostDevice& device : m_lostDevices) device.isConfirmed = true;
        });
    }
    MessageDialog* const box = m_boxes.find(lostDevice);
    box->setText(uiText("LAB_DEVICE_LOST").arg(names.join(", ")), uiText("LAB_DEVICE_LOST_Q"));
    box->showWithoutInterrupting();
}

void DeviceNotices::onFrameRate(const QString& deviceId, const QString& fps)
{
    if (!m_window.isVisible() || !m_frameRates.isTooLow(deviceId, fps.toDouble(), expectedRate(deviceId)))
        return;
    UI_LOG(Warning) << deviceId << "delivers only" << fps << "frames per second";
    m_boxes.warn("LAB_LOW_PERF");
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
    const char* const text = ac3 ? "LAB_AC3_DECODE_NOT_SUPPORT" : "LAB_UNEXPECTED_ERROR";
    MessageDialog* const box = m_boxes.create(PRODUCT_DISPLAY_NAME, text);
    if (!box) return;
    if (ac3) {
        const QString help = Endpoints::value("Support/Ac3Decoder");
        box->setMode(MessageDialog::TextWithLink);
        box->setLinkInfo(!help.isEmpty(), uiText("LAB_LEARN_MORE"), help);
    }
    box->setText(uiText(text));
    box->showWithoutInterrupting();
}
