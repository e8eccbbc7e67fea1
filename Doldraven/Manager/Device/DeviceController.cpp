#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/Device/CardRecording.h"
#include "Doldraven/Manager/SdkText.h"
#include "platform/link/link.h"
#include "platform/products/products.h"
#include "ui/AutoLogger.h"
#include "ui/Background.h"
#include <QCoreApplication>
#include <qvxsdk/Device/Controller/QvxDeviceController.h>
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>

using namespace QVXSDK;
using namespace QVXSDK::Device;
using namespace QVXSDK::Device::Controller;

namespace {

constexpr int openRetries = 5;
constexpr int retryPauseMs = 100;

QThreadPool& jobPool()
{
    static QThreadPool& pool = Background::makePool();
    return pool;
}

bool succeeded(QvxResult result, const char* operation)
{
    if (result != SUCCESS && result != NOT_SUPPORTED)
        UI_LOG(Error) << operation << "fail, result =" << result;
    return result == SUCCESS;
}

std::unique_ptr<QvxDeviceController> openCamera(const QvxVideoSourceDevice& device)
{
    auto camera = std::make_unique<QvxDeviceController>(device);
    return succeeded(camera->open(), "open QvxDeviceController") ? std::move(camera) : nullptr;
}

// A device that has just arrived may need a moment. The LZ806G2 may also open and then not answer.
std::unique_ptr<QvxQVXDeviceController> openVendor(const QvxVideoSourceDevice& device, const QString& product)
{
    for (int retriesLeft = product.isEmpty() ? 0 : openRetries;; --retriesLeft) {
        auto vendor = std::make_unique<QvxQVXDeviceController>(device);
        const QvxResult result = vendor->open();
        QvxDeviceStateInfo state;
        const bool ready =
            result == SUCCESS && (product != "LZ806G2" || vendor->getDeviceState(state) == SUCCESS);
        if (ready || result == NOT_SUPPORTED || retriesLeft == 0)
            return succeeded(result, "open QvxQVXDeviceController") ? std::move(vendor) : nullptr;
        QThread::msleep(retryPauseMs);
    }
}

bool isHidDenied(const QvxVideoSourceDevice& device)
{
    const vc::products::Product* const product = vc::products::ofPath(device.mPath.getString());
    if (!product) return false;
    const auto isDenied = [product](int id) {
        return id && vc::link::openHid({.vendor = product->vendor, .product = id}).denied;
    };
    return isDenied(product->hidProduct()) || std::ranges::any_of(product->ids, isDenied);
}

struct VersionQuery {
    const char* name;
    QvxResult (QvxQVXDeviceController::*read)(QvxString&);
};

std::optional<QString> readVersion(DeviceController& device, const VersionQuery& query)
{
    QvxString text;
    const QvxResult result = (device.vendorController()->*query.read)(text);
    if (result == HID_NOT_OPENED) emit device.versionWarning(query.name, result);
    return succeeded(result, query.name) ? std::optional(toQString(text)) : std::nullopt;
}

constexpr VersionQuery mainVersion{"getMainVersion", &QvxQVXDeviceController::getMainVersion};

} // namespace

DeviceControllerPtr DeviceController::open(const QvxVideoSourceDevice& device, const DeviceInfoPtr& info)
{
    AutoLogger trace("DeviceController::open");
    // The last owner may be a worker, while queued calls are still on their way to the object.
    DeviceControllerPtr controller(new DeviceController(device, info), [](QObject* object) {
        // At exit, Qt destroys undelivered calls under the lock that posting another one would need.
        if (QCoreApplication::instance()) QMetaObject::invokeMethod(object, &QObject::deleteLater);
    });
    controller->moveToThread(QCoreApplication::instance()->thread());
    return controller;
}

DeviceController::DeviceController(const QvxVideoSourceDevice& device, const DeviceInfoPtr& info)
    : m_deviceId(toQString(device.mId)), m_name(toQString(device.mDisplayName)), m_camera(openCamera(device)),
      m_vendor(openVendor(device, info ? info->strProductName : QString())),
      m_accessDenied(!m_vendor && isHidDenied(device)), m_jobs(jobPool())
{
}

DeviceController::~DeviceController() = default;

void DeviceController::waitForJobs()
{
    jobPool().waitForDone();
}

void DeviceController::post(std::function<void(DeviceController&)> job)
{
    m_jobs.post(shared_from_this(), [this, job = std::move(job)] { job(*this); });
}

bool DeviceController::getDeviceSourceStateInfo(StateInfo& info) const
{
    if (!m_vendor) return info.signalPresent = false;
    const std::lock_guard lock(m_mutex);
    info = m_state;
    return true;
}

bool DeviceController::setDeviceSourceStateInfo(const StateInfo& info)
{
    if (!m_vendor) return false;
    const std::lock_guard lock(m_mutex);
    m_state = info;
    return true;
}

bool DeviceController::getSourceStateInfo(StateInfo& info)
{
    if (!m_vendor) return info.signalPresent = false;
    return succeeded(m_vendor->getDeviceState(info), "getDeviceState");
}

bool DeviceController::refreshSourceStateInfo(StateInfo& info)
{
    const std::lock_guard lock(m_refreshMutex);
    return getSourceStateInfo(info) && setDeviceSourceStateInfo(info);
}

bool DeviceController::getFwVersion(QString& version, bool reopen)
{
    if (!m_vendor) return false;
    if (reopen) reopenDeviceController();
    constexpr VersionQuery queries[] = {{"getDriverVersion", &VendorController::getDriverVersion},
                                        {"getAPVersion", &VendorController::getAPVersion},
                                        mainVersion};
    for (const VersionQuery& query : queries) {
        if (const std::optional<QString> text = readVersion(*this, query)) {
            version = *text;
            return true;
        }
    }
    return false;
}

DeviceController::Versions DeviceController::readVersions()
{
    Versions versions;
    if (!m_vendor) return versions;
    getFwVersion(versions.firmware, false);
    QStringList parts{readVersion(*this, mainVersion).value_or(QString())};
    if (parts.first().isEmpty() && m_name != "TK690") return versions;
    constexpr VersionQuery queries[] = {{"getSubVersion", &VendorController::getSubVersion},
                                        {"getThirdVersion", &VendorController::getThirdVersion},
                                        {"getFourthVersion", &VendorController::getFourthVersion}};
    for (const VersionQuery& query : queries)
        if (const QString text = readVersion(*this, query).value_or(QString()); !text.isEmpty())
            parts.append(text);
    versions.sub = '(' + parts.join('/') + ')';
    return versions;
}

bool DeviceController::setEnableDeviceHdrToSdr(bool enable)
{
    return m_vendor && succeeded(m_vendor->setHDRToSDR(enable), "setHDRToSDR");
}

bool DeviceController::setLed(int led)
{
    return m_vendor && succeeded(m_vendor->setLED(QvxLED(led)), "setLED");
}

bool DeviceController::setLedPattern(int pattern)
{
    return m_vendor && succeeded(m_vendor->setLEDPattern(QvxLEDPattern(pattern)), "setLEDPattern");
}

// The flag holds even if the device did not answer: the hot-button poll then repeats the request.
bool DeviceController::setAppControl(bool on)
{
    if (!m_vendor) return false;
    m_appControl = on;
    return succeeded(m_vendor->setAPControl(on), "setAPControl");
}

bool DeviceController::startRecord(bool start, int videoFormat)
{
    StateInfo state;
    if (!getSourceStateInfo(state)) return false;
    if (start && (!state.sdCardReady || state.sdCardFreeSpace <= CardRecording::minimumFreeSpace))
        return false;
    if (state.recording != start) {
        if (!succeeded(m_vendor->startRecording(start), "startRecording")) return false;
        const auto readQuality = videoFormat == VIDEO_FORMAT_H265 ? &VendorController::getH265EncodingQuality
                                                                  : &VendorController::getH264EncodingQuality;
        if (QvxEncodeQuality quality{}; start && (*m_vendor.*readQuality)(quality) == SUCCESS)
            m_recordQuality = quality;
    }
    {
        const std::lock_guard refresh(m_refreshMutex), lock(m_mutex);
        m_state.recording = start;
    }
    emit deviceRecordStateChange(m_deviceId, start);
    return true;
}

int DeviceController::getTk208SdRecordRemainTime(int width, int height, int fps, int freeSpace)
{
    StateInfo state;
    const int bitrate = getSourceStateInfo(state) && state.recordBitrate != 0
                            ? state.recordBitrate
                            : CardRecording::bitrate(width, height, fps, m_recordQuality);
    return int(qint64(freeSpace) * 8 / bitrate);
}

void DeviceController::reopenDeviceController()
{
    if (m_closed) return;
    if (m_camera) {
        m_camera->close();
        succeeded(m_camera->open(), "open QvxDeviceController");
    }
    if (m_vendor) {
        m_vendor->close();
        succeeded(m_vendor->open(), "open QvxQVXDeviceController");
    }
}

void DeviceController::close()
{
    m_closed = true;
    m_appControl = false;
    if (m_camera) m_camera->close();
    if (m_vendor) m_vendor->close();
}
