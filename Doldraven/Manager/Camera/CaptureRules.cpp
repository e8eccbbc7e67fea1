#include "Doldraven/Manager/Camera/CaptureRules.h"

using namespace QVXSDK;

namespace CaptureRules {
namespace {

constexpr QSize Hd{1280, PairedInputLines}, FullHd{1920, 1080}, UltraHd{3840, 2160};

int preferredFormat(const VideoFormats::Device& device)
{
    for (const int minWidth : {1920, 1280, 720})
        if (const int format = VideoFormats::firstFormat(device, minWidth, false)) return format;
    return VideoFormats::firstFormat(device, 0, true);
}

CaptureMode defaultMode(const VideoFormats::Device& device, int format)
{
    const VideoFormats::Mode mode = VideoFormats::defaultMode(device, format);
    return {format, mode.resolution, mode.fps};
}

CaptureMode followSignal(const DeviceInfoController& info, InputSignal signal, CaptureMode mode)
{
    if (!info.bFixResolutionBySource || signal.size.isEmpty()) return mode;
    if (info.bFixResolutionBySourceTK208) {
        if (signal.size == UltraHd && signal.rate >= 5000) signal.size = FullHd;
    } else {
        const bool large = signal.size.width() > FullHd.width() || signal.size.height() > FullHd.height();
        const bool largeAndFast = large && signal.rate > 6000;
        // This model scales every other signal by itself.
        if (info.strProductName == "TK341G2" && mode.format == VIDEO_FORMAT_YUY2 && !largeAndFast)
            return mode;
        if (largeAndFast || signal.rate > 14400) mode.format = VIDEO_FORMAT_NV12;
    }
    const bool scaledDown = signal.size == UltraHd && mode.resolution == FullHd;
    if (!scaledDown) mode.resolution = signal.size;
    return mode;
}

} // namespace

CaptureMode choose(const VideoFormats::Device& device, const DeviceInfoController& info,
                   const Request& request)
{
    const bool hdr = request.hdrGraph && info.bSupportHdrRecord;
    CaptureMode mode = request.stored;
    if (mode.format <= 0) mode.format = info.nDefaultFormat;
    if (hdr) mode.format = VIDEO_FORMAT_P010;

    const bool isNew = mode.format <= 0 || mode.resolution.isEmpty();
    if (isNew) mode = defaultMode(device, mode.format > 0 ? mode.format : preferredFormat(device));
    mode = followSignal(info, request.signal, mode);
    if (request.partnerIsLarge && (isNew || request.yieldToPartner)) mode.resolution = Hd;

    if (const auto fps = VideoFormats::rateOrHighest(device, mode.format, mode.resolution, mode.fps))
        return {mode.format, mode.resolution, *fps};
    if (hdr && mode.format == VIDEO_FORMAT_P010) {
        const auto size = VideoFormats::resolutionOrLargest(device, mode.format, mode.resolution, mode.fps);
        if (const auto fps = size ? VideoFormats::rateOrHighest(device, mode.format, *size, mode.fps) : size)
            return {mode.format, *size, *fps};
    }
    return defaultMode(device, preferredFormat(device));
}

bool arePairedInputs(const DeviceInfoController& one, const DeviceInfoController& other)
{
    const auto isLeftAndRight = [](const auto& left, const auto& right) {
        return left.strDirection == "Left" && right.strDirection == "Right";
    };
    return one.bAutoVideoFormat && other.bAutoVideoFormat &&
           (isLeftAndRight(one, other) || isLeftAndRight(other, one));
}

int bufferingMs(const CaptureMode& mode)
{
    const auto pixels = [](QSize size) { return size.width() * size.height(); };
    if (mode.format != VIDEO_FORMAT_JPEG || pixels(mode.resolution) < pixels(FullHd)) return 0;
    return pixels(mode.resolution) == pixels(FullHd) ? 10 : 20;
}

} // namespace CaptureRules
