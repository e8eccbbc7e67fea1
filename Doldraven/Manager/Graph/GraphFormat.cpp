#include "Doldraven/Manager/Graph/GraphFormat.h"
#include <algorithm>
#include <cmath>
#include <qvxsdk/Graph/QvxGraph.h>

using namespace QVXSDK;
using namespace QVXSDK::Graph;

namespace {

constexpr int SampleRate = 48000;

// The preferred API when the SDK offers it, else Direct3D 11's.
QvxGraphicsAPI chooseGraphicsApi(bool preferVulkan)
{
    const auto offered = QvxGraphicsAPIInfo::getSupportedGraphicsAPI();
    const auto has = [&](QvxGraphicsAPI api) { return std::ranges::count(offered, api) > 0; };
    const bool vulkan = !has(GRAPHICS_API_D3D11) || (preferVulkan && has(GRAPHICS_API_VULKAN));
    return vulkan ? GRAPHICS_API_VULKAN : GRAPHICS_API_D3D11;
}

} // namespace

QvxFrameRate toFrameRate(float fps)
{
    return {static_cast<std::uint32_t>(std::lround(std::max(fps, 0.0f) * 100)), 100};
}

QvxGraphFeature graphFeature(const GraphFormat& format)
{
    QvxGraphFeature feature;
    feature.mAudio.mEnabled = true;
    feature.mAudio.mValue.mMixer = {true, {.mSampleRate = SampleRate, .mChannels = format.channels}};
    if (!format.video) return feature;

    feature.mVideo.mEnabled = true;
    QvxVideoGraphFeature& video = feature.mVideo.mValue;
    video.mGraphicsAPI = chooseGraphicsApi(format.preferVulkan);
    video.mMixer.mEnabled = format.videoMixer;
    video.mMixer.mValue.mResolution = {format.size.width(), format.size.height()};
    video.mMixer.mValue.mFrameRate = toFrameRate(format.fps);
    video.mMixer.mValue.mBackground.mType = BACKGROUND_TRANSPARENT;
    video.mPreview.mEnabled = format.thumbnailWindow != 0;
    video.mPreview.mValue.mWindowId = format.thumbnailWindow;
    video.mPreview.mValue.mVsync = format.vsync && video.mGraphicsAPI == GRAPHICS_API_D3D11;
    // Without metadata: nobody knows the display that the sources were made for, and players use sensible
    // defaults.
    video.mHDR.mEnabled = format.hdr;
    return feature;
}
