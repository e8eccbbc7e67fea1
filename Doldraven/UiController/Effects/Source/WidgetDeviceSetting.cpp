#include "Doldraven/UiController/Effects/Source/WidgetDeviceSetting.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Camera/FramingRules.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/OverlayRules.h"
#include "Doldraven/UiController/Effects/Source/SourcePage.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/AutoLogger.h"
#include "ui/Texts.h"

namespace {

CSceneManager& scenes()
{
    return *CSceneManager::singleton();
}

} // namespace

WidgetDeviceSetting::WidgetDeviceSetting(QObject* parent) : IPluginInterface(parent)
{
    const auto refresh = [this] {
        if (m_page && m_page->isVisible()) slotUpdateUi();
    };
    // Queued, because a scene announces its sources in the middle of a change.
    const auto refreshAfter = [&](const auto* sender, auto signal) {
        connect(sender, signal, this, refresh, Qt::QueuedConnection);
    };
    refreshAfter(&scenes(), &CSceneManager::needUpdateVideoFormatTable);
    refreshAfter(&scenes(), &CSceneManager::deviceRecordingChanged);
    refreshAfter(&scenes(), &CSceneManager::updateVideoDeviceList);
    refreshAfter(DeviceManager::singleton(), &DeviceManager::signalDeviceChanged);
}

QString WidgetDeviceSetting::getName() const
{
    return uiText("LAB_CAMERA_FOR_RECOGNITION");
}

QWidget* WidgetDeviceSetting::getMainUiWidget()
{
    if (m_page) return m_page;
    m_page = new SourcePage;
    connect(m_page, &SourcePage::shown, this, &WidgetDeviceSetting::slotUpdateUi);
    connect(m_page, &SourcePage::modeChosen, this, &WidgetDeviceSetting::chooseMode);
    connect(m_page, &SourcePage::deviceChosen, this, &WidgetDeviceSetting::chooseDevice);
    return m_page;
}

void WidgetDeviceSetting::slotDeviceChanged(const PluginGraph&, const QString&, const QString& deviceId, int)
{
    m_deviceId = withoutFillModeSuffix(deviceId);
}

// Opening the device again would end its recording.
bool WidgetDeviceSetting::isLocked() const
{
    VrrRecordStatus status;
    QMap<QString, int> remainTimes;
    scenes().checkOutputGraphVrrDeviceStatus(status, remainTimes, m_deviceId);
    return status.bIsRecording || scenes().getDeviceRecordState(m_deviceId).recording;
}

void WidgetDeviceSetting::slotUpdateUi()
{
    const AutoLogger trace("WidgetDeviceSetting::slotUpdateUi");
    if (!m_page) return;
    const auto source = m_scene.find(m_deviceId);
    if (!source) return m_page->showContent({});

    QStringList inScene;
    for (const OrderedSourceInfo& other : m_scene.sources()) inScene << other.strDeviceId;
    const DeviceManager* const devices = DeviceManager::singleton();
    const DeviceInfoPtr info = devices->getDeviceInfoController(m_deviceId, true);
    m_page->showContent({.devices = SourceChoices::devices(devices->getAllVideoDeviceList(), inScene,
                                                           {m_deviceId, source->strName}),
                         .currentDevice = m_deviceId,
                         .offer = scenes().captureOffer(m_deviceId),
                         .hasFormats = !info || !info->bSupportPcFree,
                         .isLocked = isLocked(),
                         .isUnplugged = !devices->findVideoDevice(m_deviceId)});
}

void WidgetDeviceSetting::chooseMode(const CaptureMode& wanted)
{
    const AutoLogger trace("WidgetDeviceSetting::chooseMode");
    const CaptureRules::Offer offer = scenes().captureOffer(m_deviceId, &wanted);
    CaptureMode mode = offer.chosen;
    if (!isLocked() && !offer.rates.isEmpty() && mode != scenes().captureOffer(m_deviceId).chosen) {
        if (offer.isFormatFixed) mode.format = -1;
        scenes().setCaptureMode(m_deviceId, mode);
    }
    slotUpdateUi();
}

void WidgetDeviceSetting::chooseDevice(const QString& deviceId)
{
    const AutoLogger trace("WidgetDeviceSetting::chooseDevice");
    // The dialog may point the page at the new source before this function returns.
    const SceneEditor scene = m_scene;
    const QString oldId = m_deviceId;
    if (!scene.find(oldId) || deviceId == oldId || isLocked()) return slotUpdateUi();

    const auto* const global = GlobalSettingController::getInstance();
    const QSize size = scenes().captureOffer(deviceId).chosen.resolution;
    const int flip = FramingRules::firstFlip(size, global->getIsPortraitMode(global->getCurrentProfile()));
    const QSize shown = OverlayRules::isQuarterTurn(flip) ? size.transposed() : size;
    if (m_exchange.scene != scene || m_exchange.chosenId != oldId) {
        exchangeAudio();
        m_exchange = {scene, oldId, scenes().pairedAudio(scene.graphId(), oldId), oldId};
    }
    const bool replaced = scene.replace(oldId, deviceId, shown, [&](CGraphManager& graph) {
        scene.settings(deviceId).setRotateFlipMode(flip);
        if (!graph.addDeviceToGraph(deviceId)) return false;
        // Selected before the old source goes, so that the dialog always has one.
        if (withoutFillModeSuffix(scenes().getCurrentVideoDeviceId()) == oldId) scene.select(deviceId);
        return graph.removeDeviceFromGraph(oldId, true, true);
    });
    if (replaced) {
        m_deviceId = m_exchange.chosenId = deviceId;
        const DeviceInfoPtr info = DeviceManager::singleton()->getDeviceInfoController(deviceId, true);
        if (info && info->bDefaultNoiseReduce)
            VideoPluginCoordinator::singleton()->forceDefaultDeNoise(scene.graphId(), deviceId);
    }
    slotUpdateUi();
}

void WidgetDeviceSetting::exchangeAudio()
{
    const Exchange exchange = std::exchange(m_exchange, {});
    scenes().releasePairedAudio(exchange.scene.graphId(), exchange.firstId, exchange.firstAudioId,
                                exchange.chosenId);
}
