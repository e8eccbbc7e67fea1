#include "Doldraven/Manager/Device/HotPlug.h"
#include "Doldraven/Manager/Device/DeviceEvents.h"
#include "Doldraven/Manager/Device/RelinkState.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "platform/devices/sound.h"
#include "ui/AutoLogger.h"
#include <QTimer>
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>

using namespace QVXSDK::Device;
using namespace std::chrono_literals;
using DeviceArrival::Outcome;
using Manager::QvxDeviceManager;
using vc::devices::SoundServer;

namespace {

constexpr auto parkingTime = 1000ms;
constexpr int lastLook = 3; // then a recorder that does not answer is listed without its controls
constexpr auto relinkDelay = 500ms;
constexpr auto audioTimeout = 3s;   // then a card whose audio stays away is announced without it
constexpr auto returnTime = 1000ms; // of a TK364G2 that restarts; the panels need not show the gap
constexpr auto modeSwitchTimeout = 10s;

void closeLater(const DeviceControllerPtr& controller)
{
    controller->post(&DeviceController::close);
}

} // namespace

HotPlug::HotPlug(DeviceEvents& events, const CapabilityTable& table, DeviceRegistry& devices,
                 RelinkState& relink)
    : m_events(events), m_table(table), m_devices(devices), m_relink(relink)
{
}

// After stop(), neither the job nor its continuation runs.
template <class Job, class Done>
void HotPlug::run(Job job, Done done)
{
    if (m_stopped) return;
    m_worker.post([this, job] { return m_stopped ? decltype(job())() : job(); },
                  [this, done](const auto& result) {
                      if (!m_stopped) done(result);
                  });
}

// The callbacks are registered before the first listing, so that no change falls between the two.
void HotPlug::start()
{
    if (std::exchange(m_started, true)) return;
    m_worker.post([this] {
        const auto onEvent = [](Type type, QvxDeviceEvent event, const char* deviceId, void* user) {
            auto* const self = static_cast<HotPlug*>(user);
            const auto handle = [=, id = QString::fromUtf8(deviceId)] {
                if (event == DEVICE_EVENT_ARRIVED) return self->examine(type, id, OnArrival);
                self->run([] { return true; }, [=](bool) { self->onRemoved(type, id); });
            };
            QMetaObject::invokeMethod(self, handle, Qt::QueuedConnection);
        };
        m_callbackId = QvxDeviceManager::registerHotplugCallback(onEvent, this);
        SoundServer::instance().onDefaultChange(
            [this] { QMetaObject::invokeMethod(this, &HotPlug::refreshDefaults, Qt::QueuedConnection); });
    });
    enumerate();
}

void HotPlug::stop()
{
    if (m_stopped.exchange(true) || !m_started) return;
    m_worker.post([this] {
        SoundServer::instance().onDefaultChange(nullptr);
        QvxDeviceManager::deregisterHotplugCallback(m_callbackId);
        // This includes a device that was prepared a moment ago and is not listed yet.
        for (const auto& [info, prepared] : m_prepared)
            if (const DeviceControllerPtr controller = prepared.lock())
                controller->post([info = info](DeviceController& device) {
                    if (!device.isClosed()) DeviceArrival::handBack(info, device);
                    device.close();
                });
    });
    m_worker.wait();
    DeviceController::waitForJobs();
}

// A device that leaves between the listing and its examination is found gone, or followed by its event.
void HotPlug::enumerate()
{
    const auto list = [] {
        QList<std::pair<Type, QString>> all;
        for (const Type type : {DEVICE_TYPE_VIDEO_SOURCE, DEVICE_TYPE_AUDIO_SOURCE, DEVICE_TYPE_AUDIO_SINK})
            for (const QString& id : DeviceArrival::attachedIds(type)) all.append({type, id});
        return all;
    };
    run(list, [this](const auto& all) {
        for (const auto& [type, id] : all) examine(type, id, AtStart);
        run(DeviceArrival::defaultEndpoints, [this](const DefaultEndpoints& defaults) {
            m_devices.setDefaults(defaults);
            m_enumerated = true;
            emit m_events.signalDeviceChanged();
            reportModels();
            emit m_events.finishInit();
        });
    });
}

void HotPlug::examine(Type type, const QString& id, int look)
{
    const DeviceArrival::Options options{.mayBeParked = look == OnArrival,
                                         .mayBeRetried = look >= FirstRetry && look < lastLook,
                                         .check4K144 = !m_relink.hasSwitched(id),
                                         .maySwitchMode = m_relink.areScenesLoaded()};
    if (type == DEVICE_TYPE_VIDEO_SOURCE) {
        const auto prepare = [=, this] {
            const DeviceArrival::Video video = DeviceArrival::prepareVideo(id, m_table, options);
            std::erase_if(m_prepared, [](const auto& entry) { return entry.second.expired(); });
            m_prepared.emplace_back(video.device.info, video.device.controller);
            return video;
        };
        return run(prepare, [=, this](const DeviceArrival::Video& video) { onVideoExamined(video, look); });
    }
    // A new audio device often becomes the default at once.
    const auto describe = [=] {
        return std::pair(DeviceArrival::describeAudio(type, id, options), DeviceArrival::defaultEndpoints());
    };
    run(describe, [=, this](const auto& result) {
        m_devices.setDefaults(result.second);
        onAudioExamined(type, id, result.first, look);
    });
}

// Each device has its own timer. A removal or a newer parking cancels it.
void HotPlug::park(Type type, const QString& id, int look)
{
    const int parking = m_parked[id] = ++m_parkings;
    QTimer::singleShot(parkingTime, this, [=, this] {
        if (m_parked.value(id) != parking) return;
        m_parked.remove(id);
        examine(type, id, look + 1);
    });
}

void HotPlug::onVideoExamined(const DeviceArrival::Video& video, int look)
{
    const VideoDeviceInfo& info = video.device.info;
    switch (video.outcome) {
    case Outcome::Gone:
        return;
    case Outcome::Parked:
        return park(info.nType, info.strId, look);
    case Outcome::Postponed:
    case Outcome::Switched:
        UI_LOG(Info) << info.strName << "has to change its 4K144 mode";
        m_relink.beginSwitch(info.strId, info.strName, info.strContainerId,
                             video.outcome == Outcome::Postponed);
        if (video.outcome == Outcome::Switched) return limitModeSwitch(info.strId, info.strContainerId);
        // The scenes may have been loaded while the device was examined.
        if (m_relink.areScenesLoaded()) resumePostponedDevices();
        return;
    case Outcome::Ready:
        break;
    }
    if (!m_devices.add(video.device)) return closeLater(video.device.controller);
    UI_LOG(Info) << "insert video device" << info.strName << "path =" << info.strPath << "id =" << info.strId;
    const bool audioWasHeld = m_relink.onArrived(info.strId, info.strContainerId);
    connect(video.device.controller.get(), &DeviceController::versionWarning, &m_events,
            &DeviceEvents::versionWarning);

    if (look != AtStart) emit m_events.deviceChange(true, info.nType, info.strId, false);
    reportModels();
    announceVideo(video.device, look == AtStart);
    if (audioWasHeld) announceAudio(info.strContainerId);
    if (look != AtStart) emit m_events.signalDeviceChanged();
    reportInsertion(info.pInfo ? info.strName : QString());
}

// A device that waits for its audio is normally announced earlier, by releaseVideoDevice(). A second
// announcement leaves an open camera alone.
void HotPlug::announceVideo(const AttachedVideoDevice& device, bool atStart)
{
    const QString id = device.info.strId, container = device.info.strContainerId;
    const bool needsTime = device.info.pInfo && device.info.pInfo->bWaitRelink;
    const auto announce = [=, this, controller = device.controller] {
        const auto attached = m_devices.videoDevice(id);
        if (m_stopped || !attached || attached->controller != controller) return;
        m_relink.onAnnounced(id);
        emit m_events.deviceChange_AfterDeviceControllerInit(true, DEVICE_TYPE_VIDEO_SOURCE, id,
                                                             atStart || needsTime);
    };
    const auto isCardAudio = [&](const AudioDeviceInfo& audio) { return audio.strContainerId == container; };
    if (needsTime)
        QTimer::singleShot(relinkDelay, this, announce);
    else if (m_relink.waitsForAudio(id) && std::ranges::none_of(m_devices.audioSources(), isCardAudio))
        QTimer::singleShot(audioTimeout, this, announce);
    else
        announce();
}

void HotPlug::announceAudio(const QString& containerId)
{
    for (const AudioDeviceInfo& audio : m_devices.audioSources())
        if (audio.strContainerId == containerId)
            emit m_events.deviceChange_AfterDeviceControllerInit(true, audio.nType, audio.strId, false);
}

// If the audio is back first, the video device is announced by its own arrival.
void HotPlug::releaseVideoDevice(const QString& id)
{
    m_relink.onAnnounced(id);
    if (m_devices.videoDevice(id))
        emit m_events.deviceChange_AfterDeviceControllerInit(true, DEVICE_TYPE_VIDEO_SOURCE, id, false);
}

void HotPlug::resumePostponedDevices()
{
    const auto postponed = m_relink.takePostponed();
    for (const auto& [id, containerId] : postponed.asKeyValueRange()) {
        examine(DEVICE_TYPE_VIDEO_SOURCE, id, OnArrival);
        limitModeSwitch(id, containerId);
    }
}

// A device that has not left the bus in time is used as it is. If its video function is gone, its audio works
// alone, and the user is told.
void HotPlug::limitModeSwitch(const QString& id, const QString& containerId)
{
    QTimer::singleShot(modeSwitchTimeout, this, [=, this] {
        if (!m_relink.releaseAudio(containerId)) return;
        examine(DEVICE_TYPE_VIDEO_SOURCE, id, OnArrival);
        m_relink.forgetSwitch(id);
        announceAudio(containerId);
        // Behind the examination in the queue.
        run([] { return true; },
            [=, this](bool) {
                if (!m_devices.videoDevice(id)) emit m_events.expectedDeviceMissing();
            });
    });
}

void HotPlug::onAudioExamined(Type type, const QString& id, const DeviceArrival::Audio& audio, int look)
{
    if (audio.outcome == Outcome::Parked) return park(type, id, look);
    if (audio.outcome != Outcome::Ready || !m_devices.add(audio.device, look == AtStart)) return;
    UI_LOG(Info) << "insert audio device" << audio.device.strName << "path =" << audio.device.strPath;
    if (look == AtStart) return;
    emit m_events.deviceChange(true, type, id, false);
    emit m_events.deviceChange_AfterDeviceControllerInit(true, type, id, false);
    emit m_events.signalDeviceChanged();
    const auto attached = m_devices.audioDevice(id);
    if (attached && attached->pInfo && !attached->pInfo->bIsCaptureCard) reportInsertion({});
}

void HotPlug::onRemoved(Type type, const QString& id)
{
    UI_LOG(Info) << "remove id =" << id;
    m_parked.remove(id);
    bool restarts = false;
    if (type == DEVICE_TYPE_VIDEO_SOURCE) {
        const std::optional<AttachedVideoDevice> device = m_devices.takeVideoDevice(id);
        if (!device) return;
        closeLater(device->controller);
        restarts = device->info.pInfo && device->info.pInfo->flag("RestartsWhenRemoved");
    } else {
        m_devices.removeAudioDevice(type, id);
    }
    emit m_events.deviceChange(false, type, id, false);
    reportModels();
    emit m_events.deviceChange_AfterDeviceControllerInit(false, type, id, false);
    if (restarts)
        QTimer::singleShot(returnTime, &m_events, &DeviceEvents::signalDeviceChanged);
    else
        emit m_events.signalDeviceChanged();
}

void HotPlug::refreshDefaults()
{
    run(DeviceArrival::defaultEndpoints, [this](const DefaultEndpoints& defaults) {
        m_devices.setDefaults(defaults);
        if (m_enumerated) emit m_events.signalDeviceChanged();
    });
}

// Reports all three models after the enumeration, and from then on those that came or went.
void HotPlug::reportModels()
{
    if (!m_enumerated) return;
    for (const QString model : {"TK208", "TK364G2", "TK456"}) {
        const bool present =
            m_devices.hasProduct([&](const auto& info) { return info.text("ProductName") == model; });
        if (m_reportedModels.value(model, !present) == present) continue;
        m_reportedModels[model] = present;
        emit m_events.isThereDevice(model, present);
    }
}

void HotPlug::reportInsertion(const QString& productName)
{
    Ga4Library::getInstance()->sendEventInfo(
        {.event_Name = "Device_Change",
         .device_Name = {},
         .event_Description = productName,
         .event_Description_2 = "Insert",
         .event_Value = int(std::ranges::count_if(
             m_devices.videoDevices(), [](const auto& device) { return device.info.pInfo != nullptr; }))});
}
