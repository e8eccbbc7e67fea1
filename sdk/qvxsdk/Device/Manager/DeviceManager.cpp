#include "qvxsdk/Device/Manager/DeviceManager.h"
#include "platform/devices/sound.h"
#include "platform/devices/v4l2guard.h"
#include "platform/gst/ptr.h"
#include "platform/products/products.h"
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Device/DeviceRecord.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Util/ToString.h"
#include <algorithm>
#include <future>

namespace QVXSDK::Device::Manager {
namespace {

using namespace std::chrono_literals;

constexpr char logTag[] = "DeviceManager";

// This model re-enumerates while it starts up.
constexpr int reenumeratingModel = vc::products::TK208;
constexpr auto settleTime = 800ms;
// A hung sound server or camera must not block the host; its devices are then reported as arrivals.
constexpr auto firstScanTimeout = 5s;

template <class Device>
constexpr QvxDeviceType typeOf = DEVICE_TYPE_VIDEO_SOURCE;
template <>
constexpr QvxDeviceType typeOf<QvxAudioSourceDevice> = DEVICE_TYPE_AUDIO_SOURCE;
template <>
constexpr QvxDeviceType typeOf<QvxAudioSinkDevice> = DEVICE_TYPE_AUDIO_SINK;

// The user may choose another default output at any time.
void markDefault(QvxDevice& device)
{
    if (device.mType != DEVICE_TYPE_AUDIO_SINK) return;
    const auto output = vc::devices::SoundServer::instance().defaultOutput();
    device.mIsDefault = output && output->name == device.mPath.getString();
}

template <class List, class Reported>
auto findReported(List& list, const Reported& reported)
{
    return std::find_if(list.begin(), list.end(), [&](const auto& one) { return one.reported == reported; });
}

template <class List, class Reported>
void rename(List& list, const Reported& before, const Reported& now)
{
    if (const auto found = findReported(list, before); found != list.end()) found->reported = now;
}

template <class Device>
bool isReenumerating(const Device& record)
{
    return SupportedDeviceTable::getModelId(record) == reenumeratingModel;
}

template <class List>
auto findId(List& list, const QvxString& id)
{
    return std::find_if(list.begin(), list.end(), [&](const auto& one) { return one.record.mId == id; });
}

// The group of a provider's messages in the queue.
vc::tasks::Queue::Group messagesOf(const void* provider)
{
    return reinterpret_cast<vc::tasks::Queue::Group>(provider);
}

// This covers "v4l2src" too, because a source looks its device up here first.
void guardCameraPlugin()
{
    const GstPtr<GstPlugin> plugin(gst_plugin_load_by_name("video4linux2"));
    const char* const file = plugin ? gst_plugin_get_filename(plugin.get()) : nullptr;
    if (file && !vc::devices::guardControlQueries(file))
        QVX_LOG(WARNING, "A camera that is unplugged while it opens may block %s.", file);
}

} // namespace

DeviceManager& DeviceManager::instance()
{
    static DeviceManager* const manager = new DeviceManager;
    return *manager;
}

// By name, so that no other provider lists the same devices a second time.
DeviceManager::DeviceManager()
{
    gst_init(nullptr, nullptr);
    const auto found = std::make_shared<std::promise<void>>();
    mThread.post([this, found] {
        guardCameraPlugin();
        open(mCameras, "v4l2deviceprovider");
        open(mVirtualCameras, "mfdeviceprovider");
        open(mAudio, "pulsedeviceprovider");
        restart(mVirtualCameras);
        rescanCameras();
        rescanAudio();
        found->set_value();
        mAccess.emplace([this] { mThread.post([this] { rescanCameras(); }); });
        vc::devices::SoundServer::instance().onReturn([this] { mThread.post([this] { rescanAudio(); }); });
    });
    found->get_future().wait_for(firstScanTimeout);
}

void DeviceManager::open(Provider& provider, const char* name)
{
    provider.object = gst_device_provider_factory_get_by_name(name);
    if (!provider.object) {
        QVX_LOG(ERROR, "There is no %s.", name);
        return;
    }
    const GstPtr<GstBus> bus(gst_device_provider_get_bus(provider.object));
    gst_bus_set_sync_handler(bus.get(), onMessage, this, nullptr);
}

void DeviceManager::rescanCameras()
{
    restart(mCameras);
    rescan<QvxVideoSourceDevice>({&mCameras, &mVirtualCameras});
}

void DeviceManager::rescanAudio()
{
    restart(mAudio);
    rescan<QvxAudioSourceDevice, QvxAudioSinkDevice>({&mAudio});
}

template <class Device>
std::vector<Device> DeviceManager::getDevices()
{
    std::vector<Device> devices;
    {
        std::lock_guard lock(mListLock);
        for (const auto& one : std::get<List<Device>>(mLists)) devices.push_back(one.record);
    }
    for (Device& device : devices) markDefault(device);
    return devices;
}

template <class Device>
QvxResult DeviceManager::getDevice(const std::string& id, Device& device)
{
    QvxString wanted;
    wanted.setString(id.c_str());
    std::unique_lock lock(mListLock);
    const auto& list = std::get<List<Device>>(mLists);
    const auto found = findId(list, wanted);
    if (found == list.end()) return DEVICE_NOT_FOUND;
    device = found->record;
    lock.unlock();
    markDefault(device);
    return SUCCESS;
}

QvxResult DeviceManager::getSource(QvxDeviceType type, const std::string& id, QvxDevice& device,
                                   Hardware& hardware)
{
    QvxString wanted;
    wanted.setString(id.c_str());
    const auto copy = [&](const auto& list) {
        const auto found = findId(list, wanted);
        if (found == list.end()) return DEVICE_NOT_FOUND;
        device = found->record;
        hardware = found->hardware;
        return SUCCESS;
    };
    std::lock_guard lock(mListLock);
    if (type == DEVICE_TYPE_VIDEO_SOURCE) return copy(std::get<List<QvxVideoSourceDevice>>(mLists));
    if (type == DEVICE_TYPE_AUDIO_SOURCE) return copy(std::get<List<QvxAudioSourceDevice>>(mLists));
    return DEVICE_NOT_FOUND;
}

template std::vector<QvxVideoSourceDevice> DeviceManager::getDevices();
template std::vector<QvxAudioSourceDevice> DeviceManager::getDevices();
template std::vector<QvxAudioSinkDevice> DeviceManager::getDevices();
template QvxResult DeviceManager::getDevice(const std::string&, QvxVideoSourceDevice&);
template QvxResult DeviceManager::getDevice(const std::string&, QvxAudioSourceDevice&);
template QvxResult DeviceManager::getDevice(const std::string&, QvxAudioSinkDevice&);

// --- What comes and goes ------------------------------------------------------------------------------

// On a thread of the provider.
GstBusSyncReply DeviceManager::onMessage(GstBus*, GstMessage* message, gpointer data)
{
    auto* const self = static_cast<DeviceManager*>(data);
    const auto own = [](GstDevice* device) { return Reported(device, gst_object_unref); };
    const auto post = [&](vc::tasks::Queue::Task task) {
        self->mThread.post(messagesOf(GST_MESSAGE_SRC(message)), std::move(task));
    };
    GstDevice *device = nullptr, *before = nullptr;
    if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_DEVICE_ADDED) {
        gst_message_parse_device_added(message, &device);
        post([self, reported = own(device)] { self->onArrived(reported); });
    } else if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_DEVICE_REMOVED) {
        gst_message_parse_device_removed(message, &device);
        post([self, reported = own(device)] { self->onRemoved(reported); });
    } else if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_DEVICE_CHANGED) {
        gst_message_parse_device_changed(message, &device, &before);
        post([self, before = own(before), now = own(device)] { self->onRenamed(before, now); });
    }
    gst_message_unref(message);
    return GST_BUS_DROP;
}

void DeviceManager::onArrived(const Reported& reported)
{
    switch (getDeviceType(reported.get())) {
    case DEVICE_TYPE_VIDEO_SOURCE:
        return arrive<QvxVideoSourceDevice>(reported);
    case DEVICE_TYPE_AUDIO_SOURCE:
        return arrive<QvxAudioSourceDevice>(reported);
    case DEVICE_TYPE_AUDIO_SINK:
        return arrive<QvxAudioSinkDevice>(reported);
    default:
        return;
    }
}

void DeviceManager::onRemoved(const Reported& reported)
{
    std::erase_if(mHeldBack, [&](const auto& one) { return one.second == reported; });
    remove<QvxVideoSourceDevice>(reported);
    remove<QvxAudioSourceDevice>(reported);
    remove<QvxAudioSinkDevice>(reported);
}

// When the default device changes, the provider replaces its object and later reports the removal with the
// new one.
void DeviceManager::onRenamed(const Reported& before, const Reported& now)
{
    for (auto& [number, reported] : mHeldBack)
        if (reported == before) reported = now;
    std::lock_guard lock(mListLock);
    std::apply([&](auto&... lists) { (rename(lists, before, now), ...); }, mLists);
}

template <class Device>
void DeviceManager::arrive(const Reported& reported)
{
    if (isKnown<Device>(reported)) return; // a provider that restarts reports all its devices again
    Listed<Device> arrived{reported, {}, {}};
    if (!readDevice(reported.get(), arrived.record, arrived.hardware)) return;
    if (isReenumerating(arrived.record))
        holdBack(arrived);
    else
        list(arrived);
}

template <class Device>
bool DeviceManager::isKnown(const Reported& reported)
{
    for (const auto& [number, held] : mHeldBack)
        if (held == reported) return true;
    std::lock_guard lock(mListLock);
    auto& list = std::get<List<Device>>(mLists);
    return findReported(list, reported) != list.end();
}

template <class Device>
void DeviceManager::holdBack(Listed<Device> arrived)
{
    const int number = ++mLastHeldBack;
    mHeldBack[number] = arrived.reported;
    const auto deliver = [this, number, arrived]() mutable {
        const auto held = mHeldBack.extract(number);
        if (held.empty()) return; // removed before it was announced
        arrived.reported = held.mapped();
        list(arrived);
    };
    mThread.post(deliver, settleTime);
}

template <class Device>
void DeviceManager::list(const Listed<Device>& arrived)
{
    {
        std::lock_guard lock(mListLock);
        auto& list = std::get<List<Device>>(mLists);
        if (findId(list, arrived.record.mId) != list.end()) return;
        list.push_back(arrived);
    }
    notify({typeOf<Device>, DEVICE_EVENT_ARRIVED, arrived.record.mId.getString()});
}

// Match by the provider's object: a removed device can no longer be queried.
template <class Device>
void DeviceManager::remove(const Reported& reported)
{
    Device record;
    {
        std::lock_guard lock(mListLock);
        auto& list = std::get<List<Device>>(mLists);
        const auto found = findReported(list, reported);
        if (found == list.end()) return;
        record = found->record;
        list.erase(found);
    }
    notify({record.mType, DEVICE_EVENT_REMOVED, record.mId.getString()});
}

void DeviceManager::restart(Provider& provider)
{
    if (!provider.object) return;
    if (provider.isRunning) gst_device_provider_stop(provider.object);
    // A device that left during the restart would be listed for ever.
    mThread.cancel(messagesOf(provider.object));
    provider.isRunning = gst_device_provider_start(provider.object);
}

template <class... Devices>
void DeviceManager::rescan(std::initializer_list<const Provider*> providers)
{
    // Those that are still there are found again.
    std::erase_if(mHeldBack, [](const auto& one) {
        return ((getDeviceType(one.second.get()) == typeOf<Devices>) || ...);
    });
    std::vector<Reported> found;
    for (const Provider* provider : providers) {
        GList* const devices =
            provider->isRunning ? gst_device_provider_get_devices(provider->object) : nullptr;
        for (const GList* at = devices; at; at = at->next)
            found.emplace_back(static_cast<GstDevice*>(at->data), gst_object_unref);
        g_list_free(devices);
    }
    std::vector<Change> changes;
    (replace<Devices>(found, changes), ...);
    for (const Change& change : changes) notify(change);
}

template <class Device>
void DeviceManager::replace(const std::vector<Reported>& found, std::vector<Change>& changes)
{
    List<Device> now;
    for (const Reported& reported : found) {
        Listed<Device> one{reported, {}, {}};
        if (getDeviceType(reported.get()) == typeOf<Device> &&
            readDevice(reported.get(), one.record, one.hardware) && findId(now, one.record.mId) == now.end())
            now.push_back(one);
    }
    std::lock_guard lock(mListLock);
    auto& before = std::get<List<Device>>(mLists);
    // What was there before the program needs no time to settle.
    const bool isFirstScan = !mAccess;
    std::erase_if(now, [&](const Listed<Device>& one) {
        const bool waits =
            !isFirstScan && isReenumerating(one.record) && findId(before, one.record.mId) == before.end();
        if (waits) holdBack(one);
        return waits;
    });
    for (const auto& one : before)
        if (findId(now, one.record.mId) == now.end())
            changes.push_back({typeOf<Device>, DEVICE_EVENT_REMOVED, one.record.mId.getString()});
    for (const auto& one : now)
        if (findId(before, one.record.mId) == before.end())
            changes.push_back({typeOf<Device>, DEVICE_EVENT_ARRIVED, one.record.mId.getString()});
    before.swap(now);
}

// --- Callbacks ----------------------------------------------------------------------------------------

int DeviceManager::registerHotplugCallback(QvxHotplugCallback callback, void* user)
{
    if (!callback) {
        QVX_LOG(ERROR, "The callback is null.");
        return FAILED;
    }
    std::lock_guard lock(mCallbackLock);
    mCallbacks[++mLastCallback] = {callback, user};
    return mLastCallback;
}

void DeviceManager::deregisterHotplugCallback(int registrationId)
{
    std::unique_lock lock(mCallbackLock);
    mCallbacks.erase(registrationId);
    if (mThread.isCurrent()) return;
    mCallbackEnded.wait(lock, [&] { return !mRunningCallback || mRunningCallback != registrationId; });
}

void DeviceManager::notify(const Change& change)
{
    QVX_LOG(DEBUG, "Device ID [%s] is %s", change.id.c_str(), toString(change.event).c_str());
    std::unique_lock lock(mCallbackLock);
    for (auto next = mCallbacks.begin(); next != mCallbacks.end();) {
        const auto [id, called] = *next;
        mRunningCallback = id;
        lock.unlock();
        called.first(change.type, change.event, change.id.c_str(), called.second);
        lock.lock();
        mRunningCallback = 0;
        mCallbackEnded.notify_all();
        next = mCallbacks.upper_bound(id);
    }
}

} // namespace QVXSDK::Device::Manager
