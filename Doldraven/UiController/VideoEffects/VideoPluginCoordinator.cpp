#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Device/DeviceController.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceLayout.h"
#include "Doldraven/Manager/Plugin/PluginHost.h"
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

VideoPluginCoordinator::VideoPluginCoordinator() : PluginCoordinator(&VideoPluginCoordinator::bind)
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
    setPlugins(plugins);
    for (const IPluginInterface* plugin : plugins) {
        connect(plugin, &IPluginInterface::onStateChanged, this,
                &VideoPluginCoordinator::onPlugInStateChanged, Qt::UniqueConnection);
        connect(plugin, &IPluginInterface::onValueChanged, this,
                &VideoPluginCoordinator::onPlugInPropertyValueChanged, Qt::UniqueConnection);
        connect(plugin, &IPluginInterface::onOtherSourceChanged, this,
                &VideoPluginCoordinator::onOtherSourceChanged, Qt::UniqueConnection);
        connect(plugin, &IPluginInterface::onFunctionEnabledChanged, this,
                &VideoPluginCoordinator::onFunctionEnabledChanged, Qt::UniqueConnection);
    }
}

QList<IPluginInterface*> VideoPluginCoordinator::plugins(int kind) const
{
    return pluginsOfKind(allPlugins(), kind);
}

IPluginInterface* VideoPluginCoordinator::find(const QString& id) const
{
    return findPlugin(allPlugins(), id);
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
    const Binding binding(*this, target);
    for (IPluginInterface* plugin : allPlugins())
        if (isAvailable(*plugin)) plugin->slotForceUpdateDeviceValue();
}

void VideoPluginCoordinator::forceDefaultDeNoise(const QString& graphId, const QString& deviceId)
{
    const AutoLogger trace("VideoPluginCoordinator::forceDefaultDeNoise");
    const auto target = EffectTarget::find(graphId, deviceId);
    IPluginInterface* const details = find(PluginId::VideoDetails);
    if (!details || !target || target->graphId != graphId) return;
    const Binding binding(*this, *target);
    if (details->isFunctionEnabled()) details->setOnOff(true);
}

bool VideoPluginCoordinator::isAutoFramingOn(const QString& graphId, const QString& deviceId)
{
    const auto target = EffectTarget::find(graphId, deviceId);
    IPluginInterface* const framing = find(PluginId::AutoFraming);
    if (!framing || !target) return false;
    std::optional<Binding> binding;
    if (!source() || source()->deviceId != target->deviceId) binding.emplace(*this, *target);
    const bool on = framing->isFunctionEnabled() && framing->getOnOff();
    // The camera may have stopped by itself. It replies later, to all plug-ins, so that is right the next
    // time.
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
    return ask(*plugin, *target, [](const IPluginInterface& asked) {
        return isAvailable(asked) ? std::optional(asked.getOnOff()) : std::nullopt;
    });
}

void VideoPluginCoordinator::request(const QString& graphId, const QString& deviceId, const Request& send,
                                     const RequestDone& done)
{
    const auto target = EffectTarget::find(graphId, deviceId);
    if (!target || target->sourceId < 0) return done(false);
    const auto accept = [&] {
        const Binding binding(*this, *target);
        return std::ranges::any_of(allPlugins(), [&](IPluginInterface* plugin) {
            return isAvailable(*plugin) && send(*plugin, sourceOf(*target));
        });
    };
    if (!accept()) done(false);
}

// A camera may tell what it supports only after its stored values were due.
void VideoPluginCoordinator::onFunctionEnabledChanged(const QString& dllId, bool enabled)
{
    IPluginInterface* const plugin = find(dllId);
    if (plugin && enabled) plugin->slotForceUpdateDeviceValue();
    emit pagesOutdated();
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
    } else if (dllId == PluginId::RtxBackground && source() && RtxBackground::needsReopening(*source(), on)) {
        CSceneManager::singleton()->onPluginNeedRebuild(source()->deviceId);
    }
}

// Noise reduction and background removal each have a switch for the camera's noise.
void VideoPluginCoordinator::onPlugInPropertyValueChanged(const QString& dllId, const QString& property,
                                                          const QVariant& value)
{
    IPluginInterface* const details = find(PluginId::VideoDetails);
    IPluginInterface* const removal = find(PluginId::BackgroundRemoval);
    if (!source() || source()->failed || !details || !removal || !removal->isFunctionEnabled()) return;
    if (dllId == PluginId::VideoDetails)
        removal->slotValueChanged(dllId, property, value);
    else if (dllId == PluginId::BackgroundRemoval && property.contains("Denoise", Qt::CaseInsensitive))
        details->slotStateChange(dllId, value.toBool());
}

void VideoPluginCoordinator::onOtherSourceChanged(const PluginSource& changed, const QString& dllId,
                                                  const QString& property, const QVariant& value)
{
    for (const CGraphManager* graph : CSceneManager::singleton()->getAllGraphList()) {
        if (changed.graph.lock() != graph->sdkGraph()) continue;
        const auto target = EffectTarget::find(graph->graphId(), changed.deviceId);
        if (!target) return;
        const Binding binding(*this, *target);
        return onPlugInPropertyValueChanged(dllId, property, value);
    }
}
