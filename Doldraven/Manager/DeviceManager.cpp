#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/SdkText.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/devices/sound.h"
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>

using namespace QVXSDK;
using namespace QVXSDK::Device;
using Manager::QvxDeviceManager;
using vc::devices::SoundServer;

namespace {

AudioDeviceInfo describe(const QvxDevice& device)
{
    return {.strId = toQString(device.mId),
            .strPath = toQString(device.mPath),
            .strName = toQString(device.mDisplayName),
            .strContainerId = toQString(device.mContainerId),
            .nType = device.mType,
            .nTransportType = device.mTransport,
            .bIsDefault = device.mIsDefault};
}

QList<AudioDeviceInfo> listAudioSources()
{
    QvxList<QvxAudioSourceDevice> devices;
    QvxDeviceManager::getAudioSourceDeviceList(devices);
    const QString defaultEndpoint =
        QString::fromStdString(SoundServer::instance().defaultInput().value_or(""));
    QList<AudioDeviceInfo> sources;
    for (const QvxDevice& device : devices) {
        AudioDeviceInfo source = describe(device);
        // A microphone's path is "interface&&endpoint".
        source.bIsDefault = source.strPath.endsWith("&&" + defaultEndpoint);
        // The application's own virtual microphone is not an input for it.
        if (!source.strName.contains("Vireocast")) sources.append(source);
    }
    return sources;
}

QList<AudioDeviceInfo> listAudioSinks()
{
    QvxList<QvxAudioSinkDevice> devices;
    QvxDeviceManager::getAudioSinkDeviceList(devices);
    QList<AudioDeviceInfo> sinks;
    for (const QvxDevice& device : devices) sinks.append(describe(device));
    return sinks;
}

} // namespace

DeviceManager* DeviceManager::singleton()
{
    static DeviceManager* const manager = new DeviceManager;
    return manager;
}

DeviceManager::DeviceManager()
{
    qRegisterMetaType<QvxDeviceType>("QVXSDK::Device::QvxDeviceType");
}

DeviceManager::~DeviceManager() = default;

// The callbacks are registered before the first listing, so that no change falls between the two.
void DeviceManager::init()
{
    if (std::exchange(m_initStarted, true)) return;
    m_worker.post([this] {
        const auto onEvent = [](QvxDeviceType type, QvxDeviceEvent event, const char* id, void* user) {
            auto* const self = static_cast<DeviceManager*>(user);
            QMetaObject::invokeMethod(
                self,
                [=, id = QString::fromUtf8(id)] { self->onHotplug(event == DEVICE_EVENT_ARRIVED, type, id); },
                Qt::QueuedConnection);
        };
        m_hotplugId = QvxDeviceManager::registerHotplugCallback(onEvent, this);
        SoundServer::instance().onDefaultChange([this] {
            QMetaObject::invokeMethod(
                this, [this] { refreshLists([this] { emit signalDeviceChanged(); }); }, Qt::QueuedConnection);
        });
    });
    refreshLists([this] {
        m_initFinished = true;
        emit signalDeviceChanged();
        emit finishInit();
    });
}

void DeviceManager::shutdown()
{
    if (std::exchange(m_stopped, true) || !m_initStarted) return;
    m_worker.post([this] {
        SoundServer::instance().onDefaultChange(nullptr);
        QvxDeviceManager::deregisterHotplugCallback(m_hotplugId);
    });
    m_worker.wait();
}

// Lists on the worker, then stores the result and calls `then` on the GUI thread.
void DeviceManager::refreshLists(std::function<void()> then)
{
    if (m_stopped) return;
    m_worker.post([] { return std::pair(listAudioSources(), listAudioSinks()); },
                  [this, then = std::move(then)](const auto& lists) {
                      if (m_stopped) return;
                      std::tie(m_audioSources, m_audioSinks) = lists;
                      then();
                  });
}

void DeviceManager::onHotplug(bool insert, QvxDeviceType type, const QString& id)
{
    refreshLists([=, this] {
        emit deviceChange(insert, type, id, false);
        emit deviceChange_AfterDeviceControllerInit(insert, type, id, false);
        emit signalDeviceChanged();
    });
}

DeviceManager::SettingKey DeviceManager::settingKey(const QString& kind, const QString& childId,
                                                    QString profile, QString graphId)
{
    auto* const global = GlobalSettingController::getInstance();
    if (profile.isEmpty()) profile = global->getCurrentProfile();
    if (graphId.isEmpty()) graphId = global->getCurrentSelectedGraphId(profile);
    return {kind, profile, graphId, childId};
}

DeviceSettingController* DeviceManager::getDeviceSetting(const QString& kind, const QString& childId,
                                                         const QString& profile, const QString& graphId)
{
    const SettingKey key = settingKey(kind, childId, profile, graphId);
    std::unique_ptr<DeviceSettingController>& settings = m_settings[key];
    if (!settings) settings = std::make_unique<DeviceSettingController>(key[0], key[1], key[2], key[3]);
    return settings.get();
}

DeviceSettingController* DeviceManager::checkDeviceSettingExist(const QString& kind, const QString& childId,
                                                                const QString& profile,
                                                                const QString& graphId) const
{
    const auto found = m_settings.find(settingKey(kind, childId, profile, graphId));
    return found == m_settings.end() ? nullptr : found->second.get();
}

void DeviceManager::removeDeviceSetting(const QString& kind, const QString& childId, const QString& profile,
                                        const QString& graphId)
{
    if (auto entry = m_settings.extract(settingKey(kind, childId, profile, graphId)))
        m_retiredSettings.push_back(std::move(entry.mapped()));
}
