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

// HDR needs the 10-bit format.
bool recordsHdr(const VideoFormats::Device& device, const DeviceInfoController& info, bool hdrGraph)
{
    return hdrGraph && info.bSupportHdrRecord && VideoFormats::hasFormat(device, VIDEO_FORMAT_P010);
}

// The signal as the computer sees it: the recorder scales a fast 4K one down.
InputSignal passedOn(const DeviceInfoController& info, InputSignal signal)
{
    if (info.bFixResolutionBySourceTK208 && signal.size == UltraHd && signal.rate >= 5000)
        signal.size = FullHd;
    return signal;
}

bool isLargeAndFast(const InputSignal& signal)
{
    const bool large = signal.size.width() > FullHd.width() || signal.size.height() > FullHd.height();
    return large && signal.rate > 6000;
}

// Other formats would not fit through the link.
bool needsNv12(const DeviceInfoController& info, const InputSignal& signal)
{
    return !info.bFixResolutionBySourceTK208 && (isLargeAndFast(signal) || signal.rate > 14400);
}

bool scales(const DeviceInfoController& info, int format)
{
    return info.flag("ScalesYuy2") && format == VIDEO_FORMAT_YUY2;
}

bool isScaledDown(const InputSignal& signal, QSize resolution)
{
    return signal.size == UltraHd && resolution == FullHd;
}

bool suitsSignal(const DeviceInfoController& info, const InputSignal& signal, int format, QSize resolution)
{
    if (!info.bFixResolutionBySourceTK208 && format == VIDEO_FORMAT_YUY2 && resolution == UltraHd)
        return false;
    if (signal.size.isEmpty() || resolution == signal.size || isScaledDown(signal, resolution)) return true;
    const auto area = [](QSize size) { return size.width() * size.height(); };
    return scales(info, format) && area(resolution) <= area(signal.size);
}

// The first wish that is in the list, else the first entry.
template <class T>
T choiceFrom(const QList<T>& list, std::initializer_list<T> wishes)
{
    const auto wish = std::ranges::find_if(wishes, [&](const T& value) { return list.contains(value); });
    return wish == wishes.end() ? list.value(0) : *wish;
}

CaptureMode followSignal(const DeviceInfoController& info, InputSignal signal, CaptureMode mode)
{
    if (!info.bFixResolutionBySource || signal.size.isEmpty()) return mode;
    if (scales(info, mode.format) && !isLargeAndFast(signal)) return mode;
    signal = passedOn(info, signal);
    if (needsNv12(info, signal)) mode.format = VIDEO_FORMAT_NV12;
    if (!isScaledDown(signal, mode.resolution)) mode.resolution = signal.size;
    return mode;
}

} // namespace

CaptureMode choose(const VideoFormats::Device& device, const DeviceInfoController& info,
                   const Request& request)
{
    const bool hdr = recordsHdr(device, info, request.hdrGraph);
    CaptureMode mode = request.stored;
    if (mode.format <= 0) mode.format = info.nDefaultFormat;
    if (hdr) mode.format = VIDEO_FORMAT_P010;

    const bool isNew = mode.format <= 0 || mode.resolution.isEmpty();
    if (isNew) mode = defaultMode(device, mode.format > 0 ? mode.format : preferredFormat(device));
    if (isNew || followsSignal(info, request.superSpeed)) mode = followSignal(info, request.signal, mode);
    if (request.partnerIsLarge && (isNew || request.yieldToPartner)) mode.resolution = Hd;

    if (const auto fps = VideoFormats::rateOrHighest(device, mode.format, mode.resolution, mode.fps))
        return {mode.format, mode.resolution, *fps};
    if (hdr && mode.format == VIDEO_FORMAT_P010) {
        std::optional<QSize> limit;
        if (info.bFixResolutionBySource && !request.signal.size.isEmpty()) limit = request.signal.size;
        const auto size =
            VideoFormats::resolutionOrLargest(device, mode.format, mode.resolution, mode.fps, limit);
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

bool followsSignal(const DeviceInfoController& info, bool superSpeed)
{
    return info.bFixResolutionBySource && (info.bFixResolutionBySourceTK208 || superSpeed);
}

Offer offer(const VideoFormats::Device& device, const DeviceInfoController& info, const Request& current,
            const CaptureMode& wanted)
{
    const bool follows = followsSignal(info, current.superSpeed);
    const InputSignal signal = follows ? passedOn(info, current.signal) : InputSignal();
    const CaptureMode& inUse = current.stored;
    Offer offer{.formats = VideoFormats::formats(device)};
    CaptureMode& chosen = offer.chosen;

    offer.formats.removeIf([&](int format) {
        return needsNv12(info, signal) && format != VIDEO_FORMAT_NV12 && format != inUse.format;
    });
    if (offer.formats.isEmpty()) return offer;
    offer.isFormatFixed =
        recordsHdr(device, info, current.hdrGraph) && offer.formats.contains(VIDEO_FORMAT_P010);
    chosen.format =
        offer.isFormatFixed
            ? int(VIDEO_FORMAT_P010)
            : choiceFrom(offer.formats, {wanted.format, info.nDefaultFormat, preferredFormat(device)});

    offer.resolutions = VideoFormats::resolutions(device, chosen.format);
    offer.resolutions.removeIf([&](QSize resolution) {
        const bool isInUse = chosen.format == inUse.format && resolution == inUse.resolution;
        return follows && !isInUse && !suitsSignal(info, signal, chosen.format, resolution);
    });
    chosen.resolution =
        choiceFrom(offer.resolutions, {wanted.resolution, signal.size,
                                       VideoFormats::defaultMode(device, chosen.format).resolution});

    offer.rates = VideoFormats::rates(device, chosen.format, chosen.resolution);
    chosen.fps = VideoFormats::rateOrHighest(device, chosen.format, chosen.resolution, wanted.fps)
                     .value_or(QSize(-1, -1));
    return offer;
}

int bufferingMs(const CaptureMode& mode)
{
    const auto pixels = [](QSize size) { return size.width() * size.height(); };
    if (mode.format != VIDEO_FORMAT_JPEG || pixels(mode.resolution) < pixels(FullHd)) return 0;
    return pixels(mode.resolution) == pixels(FullHd) ? 10 : 20;
}

} // namespace CaptureRules
