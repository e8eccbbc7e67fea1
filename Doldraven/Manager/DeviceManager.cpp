#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Device/CapabilityTable.h"
#include "Doldraven/Manager/Device/DevicePolls.h"
#include "Doldraven/Manager/Device/HotPlug.h"
#include "Doldraven/Manager/Device/RelinkState.h"
#include "Doldraven/Manager/Device/VideoFormats.h"
#include "Doldraven/Util/Settings/SourceSettings.h"
#include "Doldraven/Util/Tool.h"
#include "platform/paths/paths.h"
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>

using namespace QVXSDK;
using namespace QVXSDK::Device;

namespace {

// Applies a rule of VideoFormats to an attached device, and stores the answer if there is one.
template <class Rule>
QvxResult choose(const QString& id, QSize& result, Rule rule)
{
    DeviceManager::VideoDevice device;
    if (const QvxResult code = DeviceManager::getVideoSourceDeviceExpandedFps(id, device); code != SUCCESS)
        return code;
    const std::optional<QSize> answer = rule(device);
    if (answer) result = *answer;
    return answer ? SUCCESS : DEVICE_NOT_FOUND;
}

} // namespace

DeviceManager* DeviceManager::singleton()
{
    static DeviceManager* const manager = new DeviceManager;
    return manager;
}

DeviceManager::DeviceManager()
    : m_table(std::make_unique<CapabilityTable>(
          CapabilityTable::load(QString::fromStdString(vc::paths::program())))),
      m_devices(std::make_unique<DeviceRegistry>(*m_table)), m_relink(std::make_unique<RelinkState>()),
      m_hotPlug(std::make_unique<HotPlug>(*this, *m_table, *m_devices, *m_relink)),
      m_sourcePoll(std::make_unique<CDeviceSourceInfoThread>(*m_devices)),
      m_hotButtons(std::make_unique<CHotBtnPoolThread>(*m_devices)),
      m_settings(std::make_unique<SourceSettings>())
{
    qRegisterMetaType<QvxDeviceType>("QVXSDK::Device::QvxDeviceType");
    connect(m_sourcePoll.get(), &CDeviceSourceInfoThread::sourceStateChange, this,
            &DeviceManager::sourceStateChange);
    connect(m_sourcePoll.get(), &CDeviceSourceInfoThread::dolbySourceChange, this,
            &DeviceManager::dolbySourceChange);
    connect(this, &DeviceManager::signalDeviceChanged, this, [this] {
        m_sourcePoll->wake();
        m_hotButtons->wake();
    });
}

DeviceManager::~DeviceManager() = default;

void DeviceManager::init()
{
    Tool::getInstance()->setAv1DeviceCheck([this] {
        return m_devices->hasProduct([](const auto& info) { return info.flag("SupportAv1Encoder"); });
    });
    m_hotPlug->start();
}

bool DeviceManager::isInitFinished() const
{
    return m_hotPlug->isEnumerated();
}

// The hot-button poll ends first, or it would take the buttons again.
void DeviceManager::shutdown()
{
    m_hotButtons->stop();
    m_sourcePoll->stop();
    m_hotPlug->stop();
}

void DeviceManager::reopenAfterWakeUp()
{
    for (const auto& [info, controller] : m_devices->videoDevices())
        if (info.pInfo && info.pInfo->flag("ReopenAfterWakeUp"))
            controller->post(&DeviceController::reopenDeviceController);
}

QList<VideoDeviceInfo> DeviceManager::getAllVideoDeviceList() const
{
    QList<VideoDeviceInfo> list;
    for (const AttachedVideoDevice& device : m_devices->videoDevices()) list.append(device.info);
    return list;
}

QList<VideoDeviceInfo> DeviceManager::getSupportVideoDeviceList() const
{
    QList<VideoDeviceInfo> list = getAllVideoDeviceList();
    list.removeIf([](const VideoDeviceInfo& device) { return !device.pInfo; });
    return list;
}

QList<AudioDeviceInfo> DeviceManager::getAudioDeviceList() const
{
    return m_devices->audioSources();
}

QList<AudioDeviceInfo> DeviceManager::getAudioSinkDeviceList() const
{
    return m_devices->audioSinks();
}

std::optional<VideoDeviceInfo> DeviceManager::findVideoDevice(const QString& id) const
{
    const auto device = m_devices->videoDevice(withoutFillModeSuffix(id));
    return device ? std::optional(device->info) : std::nullopt;
}

std::optional<AudioDeviceInfo> DeviceManager::findAudioDevice(const QString& id) const
{
    return m_devices->audioDevice(id);
}

DeviceInfoPtr DeviceManager::getDeviceInfoController(const QString& id, bool video) const
{
    return video ? findVideoDevice(id).value_or(VideoDeviceInfo()).pInfo
                 : findAudioDevice(id).value_or(AudioDeviceInfo()).pInfo;
}

DeviceControllerPtr DeviceManager::getDeviceController(const QString& id) const
{
    const auto device = m_devices->videoDevice(withoutFillModeSuffix(id));
    return device ? device->controller : nullptr;
}

QString DeviceManager::getProductName(const QString& id) const
{
    const auto device = findVideoDevice(id);
    return device && device->pInfo ? device->strName : QString();
}

bool DeviceManager::hasDeviceOfModel(const QString& model) const
{
    return m_devices->hasProduct([&](const auto& info) { return info.text("ProductName") == model; });
}

bool DeviceManager::hasRemoteControlDevice() const
{
    return m_devices->hasProduct([](const auto& info) { return info.flag("SupportRemoteControl"); });
}

bool DeviceManager::checkIsDolbyDeviceEnabled(const QString& videoDeviceId) const
{
    return findVideoDevice(videoDeviceId).value_or(VideoDeviceInfo()).bDolbyEnabled;
}

QList<DeviceInfoPtr> DeviceManager::getProductNamesBySetting(const QString& key, const QVariant& value) const
{
    return m_table->recordsWith(key, value);
}

void DeviceManager::catchDeviceTotalVersion(const QString& id, QObject* context,
                                            std::function<void(QString)> done)
{
    const DeviceControllerPtr controller = getDeviceController(id);
    if (!controller) return done({});
    controller->post(std::mem_fn(&DeviceController::readVersions), this,
                     [=, this, context = QPointer(context)](const DeviceController::Versions& versions) {
                         m_devices->setVersions(withoutFillModeSuffix(id), versions);
                         emit firmwareVersionChange(id);
                         if (context) done(getFirmwareVersionOfDevice(id));
                     });
}

QString DeviceManager::getFirmwareVersion(const QString& id) const
{
    return findVideoDevice(id).value_or(VideoDeviceInfo()).strFirmwareVersion;
}

QString DeviceManager::getSubFirmwareVersion(const QString& id) const
{
    return findVideoDevice(id).value_or(VideoDeviceInfo()).strSubFirmwareVersion;
}

QString DeviceManager::getFirmwareVersionOfDevice(const QString& id) const
{
    return findVideoDevice(id).value_or(VideoDeviceInfo()).strTotalFirmwareVersion;
}

QvxResult DeviceManager::getVideoSourceDeviceExpandedFps(const QString& id, VideoDevice& device)
{
    const QvxResult result =
        Manager::QvxDeviceManager::getVideoSourceDevice(qUtf8Printable(withoutFillModeSuffix(id)), device);
    if (result == SUCCESS) VideoFormats::expandRanges(device);
    return result;
}

int DeviceManager::findFirstVideoFormat(const VideoDevice& device, int minWidth, bool anyRate)
{
    return VideoFormats::firstFormat(device, minWidth, anyRate);
}

bool DeviceManager::isFormatInDeviceList(const VideoDevice& device, int format)
{
    return VideoFormats::hasFormat(device, format);
}

void DeviceManager::getMaxOrDefaultResolutionFps(const QString& id, int format, QSize& resolution, QSize& fps)
{
    VideoDevice device;
    const VideoFormats::Mode mode = getVideoSourceDeviceExpandedFps(id, device) == SUCCESS
                                        ? VideoFormats::defaultMode(device, format)
                                        : VideoFormats::Mode();
    resolution = mode.resolution;
    fps = mode.fps;
}

QvxResult DeviceManager::getMaxFpsByResolutionIfNotSupportCurrentFps(const QString& id, int format,
                                                                     QSize resolution, QSize currentFps,
                                                                     QSize& fps)
{
    fps = {1, 1};
    return getMaxFpsByResolutionInList(id, format, resolution, currentFps, fps);
}

QvxResult DeviceManager::getMaxFpsByResolutionInList(const QString& id, int format, QSize resolution,
                                                     QSize currentFps, QSize& fps)
{
    return choose(id, fps, [=](const VideoDevice& device) {
        return VideoFormats::rateOrHighest(device, format, resolution, currentFps);
    });
}

QvxResult DeviceManager::getMaxResolutionByFpsInList(const QString& id, int format, QSize currentResolution,
                                                     QSize& resolution, QSize fps) const
{
    std::optional<QSize> signal;
    const auto attached = m_devices->videoDevice(withoutFillModeSuffix(id));
    if (DeviceController::StateInfo state; attached && attached->info.pInfo &&
                                           attached->info.pInfo->bFixResolutionBySource &&
                                           attached->controller->getDeviceSourceStateInfo(state))
        signal = QSize(state.width, state.height);
    return choose(id, resolution, [=](const VideoDevice& device) {
        return VideoFormats::resolutionOrLargest(device, format, currentResolution, fps, signal);
    });
}

QvxResult DeviceManager::checkSupportCurrentFpsOrGetNearFPS(const QString& id, int format, QSize resolution,
                                                            QSize fps, QSize& result)
{
    VideoDevice device;
    if (const QvxResult code = getVideoSourceDeviceExpandedFps(id, device); code != SUCCESS) return code;
    const std::optional<QSize> rate = VideoFormats::nearestRate(device, format, resolution, fps);
    if (!rate) return SUCCESS;
    result = *rate;
    const bool same = qint64(rate->width()) * fps.height() == qint64(fps.width()) * rate->height();
    return same ? SUCCESS : DEVICE_NOT_FOUND;
}

void DeviceManager::setScenesLoaded()
{
    m_relink->setScenesLoaded();
    m_hotPlug->resumePostponedDevices();
}

bool DeviceManager::isWaitingForRelink(const QString& containerId) const
{
    return m_relink->isAudioHeld(containerId);
}

void DeviceManager::expectDeviceBack(const QString& id, const QString& name)
{
    m_relink->expect(id, name);
}

bool DeviceManager::isDeviceExpectedBack(const QString& id) const
{
    return m_relink->isExpected(id);
}

QMap<QString, QString> DeviceManager::takeExpectedDevices()
{
    return m_relink->takeExpected();
}

void DeviceManager::relinkVideoAfterAudio(const QString& videoDeviceId)
{
    if (const auto device = findVideoDevice(videoDeviceId))
        m_relink->announceAfterAudio(device->strId, device->strContainerId);
}

void DeviceManager::setAudioRelinkDevice(const QString& audioDeviceId, const QString& containerId)
{
    m_relink->setAudioInUse(audioDeviceId, containerId);
}

QString DeviceManager::relinkVideoDeviceOf(const QString& containerId) const
{
    return m_relink->deviceWaitingFor(containerId);
}

void DeviceManager::receiveForeceRebuildRelinkDevice(const QString& videoDeviceId)
{
    m_hotPlug->releaseVideoDevice(videoDeviceId);
}

DeviceSettingController* DeviceManager::getDeviceSetting(const QString& kind, const QString& childId,
                                                         const QString& profile, const QString& graphId)
{
    return &m_settings->get({kind, childId, profile, graphId});
}

DeviceSettingController* DeviceManager::checkDeviceSettingExist(const QString& kind, const QString& childId,
                                                                const QString& profile,
                                                                const QString& graphId) const
{
    return m_settings->find({kind, childId, profile, graphId});
}

void DeviceManager::removeDeviceSetting(const QString& kind, const QString& childId, const QString& profile,
                                        const QString& graphId)
{
    m_settings->retire({kind, childId, profile, graphId});
}
