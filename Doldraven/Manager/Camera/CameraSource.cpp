#include "Doldraven/Manager/Camera/CameraSource.h"
#include "Doldraven/Manager/Camera/CameraHub.h"
#include "Doldraven/Manager/Camera/FramingRules.h"
#include "Doldraven/Manager/Camera/SourceZoom.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/AutoLogger.h"
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessor.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>

using namespace QVXSDK;

void applyCopyBlurLevel(int level, Source::Processor::QvxVideoProcessorParam& param)
{
    Source::Processor::Video::QvxVideoBlurProcessor blur;
    blur.strength = float(std::min(level, 100)) / 100;
    // Disabling fails only for an effect that is off already, and enabling cannot fail after it.
    std::ignore = param.disableProcessor(Source::Processor::BLUR);
    if (level > 0) std::ignore = param.enableProcessor(blur);
}

namespace {

// What a fill mode shows where depends on the shape of the video.
void renewFillLayout(VideoSources& sources, const QString& id, QSize size)
{
    DeviceSettingController& stored = sources.settings().video(id);
    const QSize canvas = sources.layout().canvas();
    const bool isCopy = FillId::isCopy(id);
    const bool isBackground = isCopy && stored.getFillMode() == FILL_MODE_BLUR;
    QMargins crop;
    if (isBackground || stored.getFillMode() == FILL_MODE_FILL) {
        const int percent =
            isBackground ? stored.getBlurModePercentValue() : stored.getFillModePercentValue();
        crop = FramingRules::fillCrop(size, canvas, percent, stored.getRotateFlipMode());
    } else {
        if (OverlayRules::isQuarterTurn(stored.getRotateFlipMode())) size.transpose();
        const QRect rect = isCopy ? FramingRules::sideBand(size, canvas, FillId::isSecond(id))
                                  : FramingRules::centerColumn(size, canvas);
        if (!rect.isEmpty()) stored.setPosition(rect, canvas);
    }
    stored.setCropRange(crop.top(), crop.left(), crop.right(), crop.bottom());
}

} // namespace

void adaptLayout(VideoSources& sources, const QString& id, QSize before, QSize now)
{
    const bool newShape = !before.isEmpty() && before.width() * now.height() != before.height() * now.width();
    if (newShape && sources.settings().video(id).getFillMode() != FILL_MODE_OFF)
        renewFillLayout(sources, id, now);
    else
        sources.layout().resize(id, before, now);
}

CameraSource::CameraSource(VideoSources& sources, const QString& id)
    : m_sources(sources), m_id(id), m_camera(CameraHub::instance().camera(id))
{
    m_camera.join(*this, settings().getIsCopySource());
    settings().setSceneChildType(GRAPH_SOURCE_VIDEO_DEVICE);
    describeDevice();
    if (!m_sources.layout().storedRect(m_id)) placeFirstTime(m_camera.mode().resolution);
}

// The graph is about to be destroyed with all its sources, but a reference must go before its camera's graph.
CameraSource::~CameraSource()
{
    if (!m_joined) return;
    if (m_content == Content::Reference) release(m_content, m_sourceId);
    m_camera.leave(*this, false);
}

void CameraSource::remove(bool deleteSetting, bool notify)
{
    m_joined = false;
    release(m_content, m_sourceId);
    m_camera.leave(*this, deleteSetting);
    m_sources.forget(m_id, deleteSetting, notify);
}

CaptureMode CameraSource::storedMode() const
{
    return {settings().getLastFormat(), settings().getLastResolution(), settings().getLastFps()};
}

void CameraSource::storeMode(const CaptureMode& mode)
{
    DeviceSettingController& stored = settings();
    adaptLayout(m_sources, m_id, stored.getLastResolution(), mode.resolution);
    stored.setLastResolution(mode.resolution);
    stored.setLastFps(mode.fps);
    if (mode.format >= 0) stored.setLastFormat(mode.format);
}

// The mode is stored with every source, and the layout belongs to the scene; the groups hold the effects.
void CameraSource::inheritEffects(const CameraSource& from)
{
    const SettingsGroup source = from.settings().ownGroup();
    for (const QString& group : source.children())
        if (group != "FileMode") DeviceSettingController::copySettings(source, settings().ownGroup(), group);
}

// A name that the user has given stays.
void CameraSource::describeDevice()
{
    const auto device = DeviceManager::singleton()->findVideoDevice(m_id);
    if (!device) return;
    DeviceSettingController& stored = settings();
    const QString name = stored.getDeviceName();
    const QString productName = device->pInfo ? device->pInfo->strApDeviceName : QString();
    if (name.isEmpty() || name == device->strName)
        stored.setDeviceName(productName.isEmpty() ? device->strName : productName);
    stored.setDevicePath(device->strPath);
    if (device->pInfo) stored.setProductName(device->pInfo->strProductName);
}

void CameraSource::placeFirstTime(QSize size)
{
    DeviceSettingController& stored = settings();
    const auto* const global = GlobalSettingController::getInstance();
    if (stored.getRotateFlipMode() == Graph::FLIP_METHOD_NONE)
        stored.setRotateFlipMode(
            FramingRules::firstFlip(size, global->getIsPortraitMode(global->getCurrentProfile())));
    const bool turned = OverlayRules::isQuarterTurn(stored.getRotateFlipMode());
    SourceLayout& layout = m_sources.layout();
    layout.store(m_id, layout.initialOverlay(m_id, turned ? size.transposed() : size));
}

CameraSource::Content CameraSource::wantedContent() const
{
    if (m_camera.state() == Camera::Open)
        return m_camera.mainSource() == this ? Content::Device : Content::Reference;
    // The placeholder stays during a new attempt, so a failure does not make it blink.
    return m_camera.state() == Camera::Failed || m_content == Content::Placeholder ? Content::Placeholder
                                                                                   : Content::Blank;
}

void CameraSource::refresh()
{
    DeviceSettingController& stored = settings();
    Content content = wantedContent();
    const bool isCopy = m_camera.mainSource() != this;
    if (m_camera.mainSource()) stored.setIsCopySource(isCopy);
    const bool appears = content != m_content && m_camera.state() == Camera::Open;
    if (appears) storeOpenedMode();

    const CaptureMode mode = m_camera.mode();
    QSize size = mode.resolution.isEmpty() ? stored.getLastResolution() : mode.resolution;
    if (size.isEmpty()) size = m_sources.layout().canvas();
    if (content != m_content) {
        const SourceLayout::Overlay overlay = m_sources.layout().initialOverlay(m_id, size);
        int sourceId = show(content, overlay);
        if (sourceId < 0) sourceId = show(content = Content::Placeholder, overlay);
        release(std::exchange(m_content, content), std::exchange(m_sourceId, sourceId));
        if (content == Content::Reference) m_referencedGraph = m_camera.graph();
    }
    m_sources.put({.nSourceId = m_sourceId,
                   .strDeviceName = stored.getDeviceName(),
                   .nWidth = size.width(),
                   .nHeight = size.height(),
                   .strDeviceId = m_id,
                   .bBuildFail = content == Content::Placeholder,
                   .nSourceType = GRAPH_SOURCE_VIDEO_DEVICE,
                   .strDevicePath = stored.getDevicePath(),
                   .bIsCopySource = isCopy,
                   .bOpening = content == Content::Blank,
                   .nVideoFormat = mode.format,
                   .frameRate = mode.fps});
    // The zoom may be older than the camera's present setting.
    if (appears && stored.getZoomSize() > 100) SourceZoom(m_sources).yieldToAutoFraming(m_id);
}

// Copies store the mode too, so that whichever takes over opens the device the same way.
void CameraSource::storeOpenedMode()
{
    const OpenedCamera& opened = m_camera.opened();
    describeDevice();
    CaptureMode mode = opened.mode;
    if (opened.hdrPassThrough) mode.format = -1; // the SDR format must come back when HDR is switched off
    storeMode(mode);
    if (opened.recorder.quality >= 0) settings().setLastVideoQuality(opened.recorder.quality);
}

int CameraSource::show(Content content, const SourceLayout::Overlay& overlay)
{
    if (content == Content::Device) {
        const int sourceId = m_camera.opened().sourceId;
        return m_sources.layout().apply(sourceId, overlay) ? sourceId : -1;
    }
    if (content == Content::Reference) {
        Source::QvxReferenceSourceProperty property;
        property.mGraph = &m_camera.graph()->api();
        property.mSourceId = m_camera.opened().sourceId;
        if (FillId::isCopy(m_id) && settings().getFillMode() == FILL_MODE_BLUR)
            applyCopyBlurLevel(settings().getBlurModeLevelValue(), property.mProcessorParam);
        return m_sources.open(&property, overlay);
    }
    return content == Content::Blank ? m_sources.openBlank(overlay) : m_sources.openPlaceholder(overlay);
}

// Takes the SDK source out of the picture at once. The Camera closes the device itself.
void CameraSource::release(Content content, int sourceId)
{
    if (sourceId < 0) return;
    if (std::optional<SourceLayout::Overlay> overlay = m_sources.layout().read(sourceId)) {
        overlay->mAlpha = 0;
        m_sources.layout().apply(sourceId, *overlay);
    }
    if (content == Content::Device) return;
    graph()->post([sourceId, keptAlive = std::exchange(m_referencedGraph, nullptr)](Graph::QvxGraph& api) {
        if (const QvxResult result = api.removeSource(sourceId); result != SUCCESS)
            UI_LOG(Error) << "removeSource fail, result =" << result;
    });
}
