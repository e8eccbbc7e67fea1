#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceLayout.h"
#include "Doldraven/Manager/Plugin/PluginHost.h"
#include "Doldraven/Manager/Scene/SceneEditor.h"
#include "Doldraven/UiController/VideoEffects/RtxBackground.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/AutoLogger.h"
#include <QJsonObject>

namespace {

PluginSource sourceOf(const EffectTarget& target)
{
    const CGraphManager* const graph = CSceneManager::singleton()->getGraph(target.graphId);
    const auto device = DeviceManager::singleton()->findVideoDevice(target.deviceId);
    const auto [root, sub] = DeviceSettingController::pluginPath(
        GlobalSettingController::getInstance()->getCurrentProfile(), target.graphId);
    return {graph ? graph->sdkGraph() : nullptr,
            target.sourceId,
            target.deviceId,
            device ? device->strPath : QString(),
            root,
            sub};
}

} // namespace

VideoPluginCoordinator* VideoPluginCoordinator::singleton()
{
    static VideoPluginCoordinator* const coordinator = new VideoPluginCoordinator;
    return coordinator;
}

VideoPluginCoordinator::VideoPluginCoordinator()
{
    const CSceneManager* const scenes = CSceneManager::singleton();
    connect(scenes, &CSceneManager::videoSourceAdded, this, &VideoPluginCoordinator::onCameraOpened);
    // What a plug-in offers can depend on the signal of a capture card.
    connect(scenes, &CSceneManager::updatePluginSourceState, this,
            [this](const QString& graphId, const QString& deviceId) {
                if (const auto target = EffectTarget::find(graphId, deviceId)) applyStoredEffects(*target);
            });
}

void VideoPluginCoordinator::updatePlugin(const QList<IPluginInterface*>& plugins)
{
    m_plugins = plugins;
    for (const IPluginInterface* plugin : plugins) {
        connect(plugin, &IPluginInterface::onStateChanged, this,
                &VideoPluginCoordinator::onPlugInStateChanged, Qt::UniqueConnection);
        connect(plugin, &IPluginInterface::onValueChanged, this,
                &VideoPluginCoordinator::onPlugInPropertyValueChanged, Qt::UniqueConnection);
        connect(plugin, &IPluginInterface::onFunctionEnabledChanged, this,
                &VideoPluginCoordinator::onFunctionEnabledChanged, Qt::UniqueConnection);
    }
}

QList<IPluginInterface*> VideoPluginCoordinator::plugins(int kind) const
{
    return pluginsOfKind(m_plugins, kind);
}

IPluginInterface* VideoPluginCoordinator::find(const QString& id) const
{
    return findPlugin(m_plugins, id);
}

void VideoPluginCoordinator::bind(IPluginInterface& plugin, const EffectTarget& target)
{
    const PluginSource source = sourceOf(target);
    plugin.slotDeviceChanged(source.graph, source.devicePath, source.deviceId, source.sourceId);
    plugin.initSettingControllerPath(source.root, source.sub);
    plugin.setLockRtxRmvBg(GlobalSettingController::getInstance()->getIsEnableHdrRecord());
    plugin.slotDeviceInfoChanged(DeviceManager::singleton()->getDeviceInfoController(target.deviceId, true));
    DeviceController::StateInfo state;
    const DeviceControllerPtr device = DeviceManager::singleton()->getDeviceController(target.deviceId);
    if (device && device->getDeviceSourceStateInfo(state))
        plugin.slotSourceInfoChange(target.deviceId, state);
    plugin.setSourceResolution(target.size.width(), target.size.height());
}

void VideoPluginCoordinator::handOver(const EffectTarget& target)
{
    m_target = target;
    for (IPluginInterface* plugin : std::as_const(m_plugins)) bind(*plugin, target);
}

bool VideoPluginCoordinator::isBackgroundRemovalAllowed()
{
    return !CSceneManager::singleton()->isMainGraphHdr();
}

bool VideoPluginCoordinator::isAvailable(const IPluginInterface& plugin)
{
    const bool removesBackground = plugin.getPluginType() == IPluginInterface::BackgroundRemoval;
    return plugin.isFunctionEnabled() && (!removesBackground || isBackgroundRemovalAllowed());
}

void VideoPluginCoordinator::onCameraOpened(int sourceId, const QString& graphId, const QString& deviceId,
                                            QSize size)
{
    applyStoredEffects({graphId, deviceId, sourceId, false, size});
}

void VideoPluginCoordinator::applyStoredEffects(const EffectTarget& target)
{
    const AutoLogger trace("VideoPluginCoordinator::applyStoredEffects");
    handOver(target);
    for (IPluginInterface* plugin : std::as_const(m_plugins))
        if (isAvailable(*plugin)) plugin->slotForceUpdateDeviceValue();
    emit pluginsBorrowed();
}

void VideoPluginCoordinator::forceDefaultDeNoise(const QString& graphId, const QString& deviceId)
{
    const AutoLogger trace("VideoPluginCoordinator::forceDefaultDeNoise");
    const auto target = EffectTarget::find(graphId, deviceId);
    IPluginInterface* const details = find(PluginId::VideoDetails);
    if (!details || !target || target->graphId != graphId) return;
    handOver(*target);
    if (details->isFunctionEnabled()) details->setOnOff(true);
    emit pluginsBorrowed();
}

bool VideoPluginCoordinator::isAutoFramingOn(const QString& graphId, const QString& deviceId)
{
    const auto target = EffectTarget::find(graphId, deviceId);
    IPluginInterface* const framing = find(PluginId::AutoFraming);
    if (!framing || !target) return false;
    if (framing->getCurrentDeviceId() != target->deviceId) handOver(*target);
    const bool on = framing->isFunctionEnabled() && framing->getOnOff();
    // The camera may have stopped by itself. It answers later, so that is right the next time.
    if (on) framing->slotUpdateUi();
    return on;
}

void VideoPluginCoordinator::onEffectOnOff(const QString& effectId, const QString& graphId,
                                           const QString& deviceId, bool on, const RequestDone& done)
{
    request(
        graphId, deviceId,
        [&](IPluginInterface& plugin, const PluginSource& source) {
            return plugin.setEffectOnOff(effectId, source, on, done);
        },
        done);
}

void VideoPluginCoordinator::onEffectUpdateSetting(const QString& effectId, const QString& graphId,
                                                   const QString& deviceId, const QJsonObject& settings,
                                                   const RequestDone& done)
{
    request(
        graphId, deviceId,
        [&](IPluginInterface& plugin, const PluginSource& source) {
            return plugin.updateEffectSetting(effectId, source, settings, done);
        },
        done);
}

std::optional<bool> VideoPluginCoordinator::isEffectOn(const QString& effectId, const QString& graphId,
                                                       const QString& deviceId)
{
    const auto target = EffectTarget::find(graphId, deviceId);
    IPluginInterface* const plugin = find(effectId);
    if (!plugin || !target) return std::nullopt;
    handOver(*target);
    const auto on = isAvailable(*plugin) ? std::optional(plugin->getOnOff()) : std::nullopt;
    emit pluginsBorrowed();
    return on;
}

void VideoPluginCoordinator::request(const QString& graphId, const QString& deviceId, const Request& send,
                                     const RequestDone& done)
{
    const auto target = EffectTarget::find(graphId, deviceId);
    if (!target || target->sourceId < 0) return done(false);
    // A plug-in that changes a value reports it to others, which then need the same source.
    handOver(*target);
    const bool accepted = std::ranges::any_of(m_plugins, [&](IPluginInterface* plugin) {
        return isAvailable(*plugin) && send(*plugin, sourceOf(*target));
    });
    emit pluginsBorrowed();
    if (!accepted) done(false);
}

// A camera may tell what it supports only after its stored values were due.
void VideoPluginCoordinator::onFunctionEnabledChanged(const QString& dllId, bool enabled)
{
    IPluginInterface* const plugin = find(dllId);
    if (plugin && enabled) plugin->slotForceUpdateDeviceValue();
    emit pluginsBorrowed();
}

void VideoPluginCoordinator::onPlugInStateChanged(const QString& dllId, bool on)
{
    const SceneEditor scene = SceneEditor::current();
    const auto selected = scene.selectedSource();
    if (dllId == PluginId::AutoFraming) {
        if (IPluginInterface* const advanced = find(PluginId::AdvancedControls))
            advanced->slotConflictProperty("AutoFraming", on);
        // The zoom returns to the whole picture while the camera frames by itself.
        if (selected) scene.zoom(selected->strDeviceId, scene.zoomOf(selected->strDeviceId));
    } else if (dllId == PluginId::Crop && !on && selected) {
        OrderedSourceInfo source = *selected;
        SourceLayout::setCrop(source.overlayInfo, {});
        scene.graph()->setVideoOverlayInfo(source.nSourceId, source.overlayInfo, source.strDeviceId, true);
    } else if (dllId == PluginId::RtxBackground && m_target && RtxBackground::needsReopening(*m_target, on)) {
        CSceneManager::singleton()->onPluginNeedRebuild(m_target->deviceId);
    }
}

// Noise reduction and background removal each have a switch for the camera's noise.
void VideoPluginCoordinator::onPlugInPropertyValueChanged(const QString& dllId, const QString& property,
                                                          const QVariant& value)
{
    IPluginInterface* const details = find(PluginId::VideoDetails);
    IPluginInterface* const removal = find(PluginId::BackgroundRemoval);
    if (!m_target || m_target->failed || !details || !removal || !removal->isFunctionEnabled()) return;
    if (dllId == PluginId::VideoDetails)
        removal->slotValueChanged(dllId, property, value);
    else if (dllId == PluginId::BackgroundRemoval && property.contains("Denoise", Qt::CaseInsensitive))
        details->slotStateChange(dllId, value.toBool());
}
