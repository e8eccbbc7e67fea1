#include "Doldraven/UiController/Settings/DeviceSettings/DeviceSettingHost.h"
#include "Doldraven/Interface/PluginIds.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Plugin/PluginFile.h"
#include "Doldraven/UiController/OnAirState.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "platform/paths/paths.h"
#include <QDir>
#include <QWidget>

using namespace std::chrono_literals;

namespace {

const QMap<QString, QString> pluginOfModel{{"TK208", PluginId::HotButton},
                                           {"TK364G2", PluginId::ResolutionLock},
                                           {"TK456", PluginId::ResolutionLock}};

constexpr auto returnTime = 15s; // of a device that changes its mode; usually it takes 2 s

DeviceManager& devices()
{
    return *DeviceManager::singleton();
}

// The first one in order of arrival. Any recorder with a hot button can take the place of a TK208.
std::optional<VideoDeviceInfo> findDevice(const QString& model)
{
    for (const VideoDeviceInfo& device : devices().getAllVideoDeviceList()) {
        const DeviceInfoController* info = device.pInfo.get();
        if (info && (model == "TK208" ? info->bSupportHotButton : info->strProductName == model))
            return device;
    }
    return {};
}

DeviceWorker workerOf(const std::shared_ptr<DeviceController>& device)
{
    if (!device || !device->vendorController()) return {};
    return [weak = std::weak_ptr(device)](auto job) {
        if (const auto device = weak.lock())
            device->post([job](DeviceController& device) { job(*device.vendorController()); });
    };
}

} // namespace

DeviceSettingHost::DeviceSettingHost(QObject* parent) : QObject(parent)
{
    connect(&devices(), &DeviceManager::deviceChange, this, &DeviceSettingHost::updateAll);
    connect(&devices(), &DeviceManager::isThereDevice, this, &DeviceSettingHost::updateAll);
    connect(&OnAirState::instance(), &OnAirState::changed, this, &DeviceSettingHost::updateLock);
    // The user is told of a device that stays away. One that never left shows its mode again.
    m_returnTime.setSingleShot(true);
    m_returnTime.callOnTimeout(this, [this] {
        CSceneManager::singleton()->checkDeviceIsOccupied();
        updateAll();
        for (const Plugin& plugin : std::as_const(m_plugins)) plugin.object->slotUpdateUi();
    });
}

void DeviceSettingHost::updateAll()
{
    for (Plugin& plugin : m_plugins) updateDevice(plugin);
    if (std::ranges::none_of(
            m_plugins, [](const Plugin& plugin) { return devices().isDeviceExpectedBack(plugin.deviceId); }))
        m_returnTime.stop();
    emit devicesChanged();
}

bool DeviceSettingHost::isPresent(const QString& model) const
{
    return devices().hasDeviceOfModel(model) || std::ranges::any_of(m_plugins, [&](const Plugin& plugin) {
               return plugin.model == model && devices().isDeviceExpectedBack(plugin.deviceId);
           });
}

QWidget* DeviceSettingHost::page(const QString& model)
{
    Plugin* const plugin = pluginFor(model);
    return plugin ? plugin->object->getMainUiWidget() : nullptr;
}

void DeviceSettingHost::select(const QString& model)
{
    Plugin* const plugin = pluginFor(model);
    if (!plugin) return;
    plugin->model = model;
    if (!updateDevice(*plugin)) plugin->object->slotUpdateUi();
}

void DeviceSettingHost::updateLock()
{
    for (const Plugin& plugin : std::as_const(m_plugins))
        if (plugin.object->getPluginGuid() == PluginId::ResolutionLock)
            plugin.object->getMainUiWidget()->setEnabled(!OnAirState::instance().isOnAir());
}

void DeviceSettingHost::load()
{
    const AutoLogger trace("DeviceSettingHost::load");
    const QDir folder(QString::fromStdString(vc::paths::program() / "deviceSetting"));
    for (const QFileInfo& file : folder.entryInfoList(QDir::Files, QDir::Name)) {
        auto* const plugin = loadPlugin<IDeviceSetting>(file);
        if (!plugin) continue;
        plugin->initSettingControllerPath("DeviceSetting", {});
        plugin->slotDeviceInfoGa(Ga4Library::getInstance());
        connect(plugin, &IDeviceSetting::onStateChanged, this,
                [this](const QString& deviceId, const QString& pluginId) {
                    if (pluginId == PluginId::ResolutionLock) expectBack(deviceId);
                });
        m_plugins << Plugin{plugin};
    }
    updateLock();
}

DeviceSettingHost::Plugin* DeviceSettingHost::pluginFor(const QString& model)
{
    if (!std::exchange(m_loaded, true)) load();
    const auto found = std::ranges::find_if(m_plugins, [&](const Plugin& plugin) {
        return plugin.object->getPluginGuid() == pluginOfModel.value(model);
    });
    return found == m_plugins.end() ? nullptr : &*found;
}

bool DeviceSettingHost::updateDevice(Plugin& plugin)
{
    const std::optional<VideoDeviceInfo> found = findDevice(plugin.model);
    const DeviceControllerPtr device = found ? devices().getDeviceController(found->strId) : nullptr;
    // By owner, since a device that has returned can have the address of its predecessor.
    const bool isSame = !plugin.device.owner_before(device) && !device.owner_before(plugin.device);
    if (isSame && (!found || found->strId == plugin.deviceId)) return false;
    plugin.device = device;
    if (found) std::tie(plugin.deviceId, plugin.info) = std::tie(found->strId, found->pInfo);
    plugin.object->slotDeviceChanged(workerOf(device), plugin.info, {}, plugin.deviceId, -1);
    return true;
}

// The device leaves the bus to change its mode.
void DeviceSettingHost::expectBack(const QString& deviceId)
{
    const std::optional<VideoDeviceInfo> device = devices().findVideoDevice(deviceId);
    if (!device) return;
    devices().relinkVideoAfterAudio(deviceId);
    devices().expectDeviceBack(deviceId, device->strName);
    m_returnTime.start(returnTime);
}
