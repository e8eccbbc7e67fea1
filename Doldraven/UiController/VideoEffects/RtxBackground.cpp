#include "Doldraven/UiController/VideoEffects/RtxBackground.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Sources/PanelWidgets.h"
#include "Doldraven/UiController/VideoEffects/EffectTarget.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"

using PanelWidgets::framesPerSecond;

namespace {

constexpr QSize largest(1920, 1080);
constexpr QSize fastest(30, 1);

bool isTooLarge(QSize size)
{
    return size.width() > largest.width() || size.height() > largest.height();
}

} // namespace

bool RtxBackground::needsReopening(bool on, const CaptureMode& captured, const CaptureMode& configured,
                                   QSize rateNear30)
{
    const double rate = framesPerSecond(captured.fps), limit = framesPerSecond(fastest);
    if (on) return isTooLarge(captured.resolution) || framesPerSecond(rateNear30) < rate;
    return !isTooLarge(captured.resolution) && rate <= limit &&
           (isTooLarge(configured.resolution) || framesPerSecond(configured.fps) > limit);
}

bool RtxBackground::needsReopening(const EffectTarget& camera, bool on)
{
    const CGraphManager* const graph = CSceneManager::singleton()->getGraph(camera.graphId);
    if (!graph || camera.sourceId < 0) return false;
    const GraphVideoSourceInfo source = graph->videoSources().value(camera.deviceId);
    const CaptureMode captured{source.nVideoFormat, {source.nWidth, source.nHeight}, source.frameRate};
    const auto* const stored =
        DeviceManager::singleton()->getDeviceSetting("Video", camera.deviceId, {}, camera.graphId);
    QSize rateNear30 = captured.fps;
    // Its result only tells whether there is an exact match.
    std::ignore = DeviceManager::checkSupportCurrentFpsOrGetNearFPS(camera.deviceId, captured.format,
                                                                    captured.resolution, fastest, rateNear30);
    return needsReopening(on, captured,
                          {stored->getLastFormat(), stored->getLastResolution(), stored->getLastFps()},
                          rateNear30);
}
