#include "service/Halvorin/Devices/QvxDeviceController.h"
#include "helpers/VideoDeviceStateProbe/VideoDeviceStateProbe.h"
#include "platform/devices/capture.h"
#include "service/Halvorin/Devices/DeviceRecords.h"
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>
#include <qvxsdk/QvxCore.h>

using namespace QVXSDK;
using namespace QVXSDK::Device;
using namespace QVXSDK::Device::Controller;
using DeviceRecords::outputs;
using Manager::QvxDeviceManager;

namespace {

QvxList<QvxVideoSourceDevice> videoDevices()
{
    QvxList<QvxVideoSourceDevice> devices;
    QvxDeviceManager::getVideoSourceDeviceList(devices);
    return devices;
}

std::optional<QvxVideoSourceDevice> videoDevice(const QString& id)
{
    for (const QvxVideoSourceDevice& device : videoDevices())
        if (id == device.mId.getString()) return device;
    return {};
}

bool hasIds(const QvxDevice& device, const char* usbIds)
{
    return std::strstr(device.mPath.getString(), usbIds);
}

struct Input {
    QString id;
    QStringList place; // the USB bus, then the port of each hub that leads to it
};

Input inputOf(const QvxDevice& device)
{
    const auto node = vc::devices::findCaptureNode(device.mPath.getString());
    const auto capture = node ? vc::devices::captureNode(*node) : std::nullopt;
    // Its folder in sysfs has a name like "1-3.2".
    QString name = QString::fromStdString(capture ? capture->hardware.folder : "").section('/', -1);
    return {device.mId.getString(), name.replace('-', '.').split('.')};
}

qsizetype sharedHubs(const Input& one, const Input& other)
{
    return std::ranges::mismatch(one.place, other.place).in1 - one.place.begin();
}

} // namespace

QvxDeviceController::QvxDeviceController(HotplugListener listener) : m_listener(std::move(listener))
{
    if (const int result = QvxCore::init(Log::LOG_LEVEL_WARNING, Log::LOG_TYPE_DELAYED, nullptr))
        qCritical() << "[QvxSDK:W] Failed to start the SDK, result:" << result;
    const auto relay = [](QvxDeviceType type, QvxDeviceEvent event, const char* id, void* self) {
        if (type != DEVICE_TYPE_VIDEO_SOURCE) return;
        static_cast<QvxDeviceController*>(self)->m_listener(id, event == DEVICE_EVENT_ARRIVED);
    };
    m_registration = QvxDeviceManager::registerHotplugCallback(relay, this);
    pairNewDevices();
}

QvxDeviceController::~QvxDeviceController()
{
    QvxDeviceManager::deregisterHotplugCallback(m_registration);
    m_controllers.clear();
    QvxCore::uninit();
}

std::optional<QString> QvxDeviceController::onDeviceArrival(const QString& videoId)
{
    qDebug() << "[QvxSDK:D] Device Arrival!! Device ID:" << videoId;
    pairNewDevices();
    const auto device = videoDevice(videoId);
    if (device && std::strstr(device->mDisplayName.getString(), outputs[0].name)) return videoId;
    return {};
}

std::optional<QString> QvxDeviceController::onDeviceRemoval(const QString& videoId)
{
    qDebug() << "[QvxSDK:D] Device Removal!! Device ID:" << videoId;
    closeDeviceController(videoId);
    const auto found = std::ranges::find_if(
        m_pairs, [&](const Pair& pair) { return pair[0] == videoId || pair[1] == videoId; });
    if (found == m_pairs.end()) return {};
    const Pair pair = *found;
    m_pairs.erase(found);
    for (const QString& id : pair) closeDeviceController(id);
    return pair[0];
}

// Existing pairs are kept, so a second box cannot take over an input of the first. Two boxes can enumerate
// interleaved, so the inputs that are closest in the USB tree are paired first.
void QvxDeviceController::pairNewDevices()
{
    std::array<QList<Input>, 2> unpaired;
    for (const QvxVideoSourceDevice& device : videoDevices()) {
        const QString id = device.mId.getString();
        for (const int input : {0, 1}) {
            const auto holdsIt = [&](const Pair& pair) { return pair[input] == id; };
            if (hasIds(device, outputs[input].usbIds) && std::ranges::none_of(m_pairs, holdsIt))
                unpaired[input] << inputOf(device);
        }
    }
    auto& [firsts, seconds] = unpaired;
    while (!firsts.isEmpty() && !seconds.isEmpty()) {
        qsizetype first = 0, second = 0;
        for (qsizetype a = 0; a < firsts.size(); ++a)
            for (qsizetype b = 0; b < seconds.size(); ++b)
                if (sharedHubs(firsts[a], seconds[b]) > sharedHubs(firsts[first], seconds[second]))
                    std::tie(first, second) = std::pair(a, b);
        m_pairs.append({firsts.takeAt(first).id, seconds.takeAt(second).id});
    }
}

QMap<QString, QString> QvxDeviceController::getDeviceList()
{
    QMap<QString, QString> types;
    int index = 0;
    for (const QvxVideoSourceDevice& device : videoDevices()) {
        if (hasIds(device, outputs[0].usbIds))
            types.insert(device.mId.getString(), types.isEmpty() ? "TK690" : QString("TK690_%1").arg(index));
        ++index;
    }
    return types;
}

std::optional<QvxDeviceController::Pair>
QvxDeviceController::getPairedDeviceIds(const QString& deviceId) const
{
    for (const Pair& pair : m_pairs)
        if (pair[0] == deviceId) return pair;
    return {};
}

bool QvxDeviceController::isDevicePathPresent(const char* usbIds)
{
    return std::ranges::any_of(videoDevices(),
                               [&](const QvxDevice& device) { return hasIds(device, usbIds); });
}

QvxDeviceController::Controller QvxDeviceController::getDeviceController(const QString& videoId)
{
    const auto device = videoDevice(videoId);
    if (!device) return nullptr;
    {
        const std::lock_guard lock(m_controllersMutex);
        if (const auto open = m_controllers.find(videoId); open != m_controllers.end()) return open->second;
    }
    const auto controller = std::make_shared<QvxQVXDeviceController>(*device);
    const int result = controller->open();
    qDebug() << "(Video Device) Open Name:" << device->mDisplayName.getString()
             << "Device Path:" << device->mPath.getString() << "Id:" << videoId << "Result:" << result;
    if (result != SUCCESS) return nullptr;
    const std::lock_guard lock(m_controllersMutex);
    return m_controllers.try_emplace(videoId, controller).first->second;
}

void QvxDeviceController::closeDeviceController(const QString& videoId)
{
    std::unique_lock lock(m_controllersMutex);
    const auto closed = m_controllers.extract(videoId);
    lock.unlock(); // closing waits for the device
}

// A controller stops working when its device restarts, so a failed call is repeated on a new one.
bool QvxDeviceController::run(const char* operation, const QString& deviceId,
                              const std::function<int(QvxQVXDeviceController&)>& call)
{
    int result = DEVICE_NOT_FOUND;
    for (int attempt = 0; attempt < 2; ++attempt) {
        const Controller controller = getDeviceController(deviceId);
        if (!controller) break;
        result = call(*controller);
        if (result == SUCCESS) return true;
        closeDeviceController(deviceId);
    }
    qWarning() << "[QvxSDK:W]" << operation << "fail, deviceId:" << deviceId << "result:" << result;
    return false;
}

std::optional<int> QvxDeviceController::getMode(DeviceMode which, const QString& deviceId)
{
    const auto read = [&]<class Mode>(const char* operation,
                                      QvxResult (QvxQVXDeviceController::*get)(Mode&)) {
        Mode mode{};
        const bool done = run(operation, deviceId, [&](auto& device) { return (device.*get)(mode); });
        return done ? std::optional<int>(mode) : std::nullopt;
    };
    switch (which) {
    case DeviceMode::Source:
        return read("getSourceMode", &QvxQVXDeviceController::getTK690SourceMode);
    case DeviceMode::Hdcp:
        return read("getHdcpMode", &QvxQVXDeviceController::getHDCPMode);
    case DeviceMode::EdidSplitter:
        return read("getEDIDSplitterMode", &QvxQVXDeviceController::getEDIDSplitterMode);
    }
    return {};
}

bool QvxDeviceController::setMode(DeviceMode which, const QString& deviceId, int mode)
{
    const auto write = [&]<class Mode>(const char* operation,
                                       QvxResult (QvxQVXDeviceController::*set)(const Mode&)) {
        if (which != DeviceMode::Hdcp && (mode < 0 || mode > 2)) {
            qWarning() << "[QvxSDK:W]" << operation << "invalid mode, deviceId:" << deviceId
                       << "mode:" << mode;
            return false;
        }
        return run(operation, deviceId, [&](auto& device) { return (device.*set)(Mode(mode)); });
    };
    switch (which) {
    case DeviceMode::Source:
        return write("setSourceMode", &QvxQVXDeviceController::setTK690SourceMode);
    case DeviceMode::Hdcp:
        return write("setHdcpMode", &QvxQVXDeviceController::setHDCPMode);
    case DeviceMode::EdidSplitter:
        return write("setEDIDSplitterMode", &QvxQVXDeviceController::setEDIDSplitterMode);
    }
    return false;
}

QString QvxDeviceController::queryOccupyingApp(const char* usbIds)
{
    initializeVideoDeviceChecker();
    for (int i = 0, count = getDeviceCount(); i < count; ++i) {
        char name[260]{}, path[260]{}, packages[260]{}, program[260]{};
        if (getDeviceNameByIndex(i, name, path) && std::strstr(path, usbIds) &&
            isDeviceOccupied(i, packages, program))
            return packages[0] ? packages : program;
    }
    return {};
}
