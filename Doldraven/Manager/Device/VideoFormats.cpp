#include "Doldraven/Manager/Device/VideoFormats.h"
#include <algorithm>
#include <cmath>
#include <ranges>

using namespace QVXSDK;
using namespace QVXSDK::Device;

namespace VideoFormats {
namespace {

// In hundredths of a frame per second.
constexpr unsigned ladder[] = {300,  500,  700,  1000, 1500,  2000,  2397,  2400,  2500,  2997,
                               3000, 5000, 5994, 6000, 10000, 11988, 12000, 14400, 24000, 36000};

// NV12, YUY2, BGR, RGB, RGBA, BGRA, BGRx, UYVY, I420, YV12, NV21, P010, H.264, JPEG
constexpr int preferredFormats[] = {5, 1, 9, 8, 14, 15, 16, 2, 3, 4, 6, 7, 11, 10};

constexpr QSize fullHd(1920, 1080);

double value(QSize rate)
{
    return rate.height() > 0 ? double(rate.width()) / rate.height() : 0;
}

int whole(QSize rate)
{
    return int(value(rate));
}

qint64 area(QSize size)
{
    return qint64(size.width()) * size.height();
}

// From the rate of films on; below that, movements are jerky.
bool isSmooth(QSize rate)
{
    return value(rate) > 23.9;
}

QSize toSize(QvxFrameRate rate)
{
    return {int(rate.mNumerator), int(rate.mDenominator)};
}

// Every size and rate of a format. Later ones come first, so that they win among equals.
std::vector<Mode> modes(const Device& device, int format)
{
    std::vector<Mode> all;
    for (const QvxVideoDeviceCapability& capability : device.mCapabilities) {
        if (capability.mFormat != format) continue;
        const QSize size(capability.mResolution.mWidth, capability.mResolution.mHeight);
        for (const QvxVideoDeviceFrameRate& rate : capability.mFrameRates)
            all.push_back({size, toSize(rate.mMax)});
    }
    std::ranges::reverse(all);
    return all;
}

// The first mode with the highest score among those that `accept` lets through.
template <class Accept, class Score>
std::optional<Mode> bestMode(const Device& device, int format, Accept accept, Score score)
{
    std::optional<Mode> best;
    for (const Mode& mode : modes(device, format))
        if (accept(mode) && (!best || score(mode) > score(*best))) best = mode;
    return best;
}

} // namespace

void expandRanges(Device& device)
{
    for (QvxVideoDeviceCapability& capability : device.mCapabilities) {
        if (capability.mFrameRates.size() != 1) continue;
        const auto [lowest, highest] = capability.mFrameRates.at(0);
        if (lowest == highest) continue;
        const double low = value(toSize(lowest)) * 100, high = value(toSize(highest)) * 100;
        capability.mFrameRates.clear();
        for (const unsigned rung : ladder) {
            if (low > rung + 1 || high < rung) continue;
            // An end of the range that lies on the rung keeps the device's own fraction.
            const QvxFrameRate rate = low >= rung        ? lowest
                                      : high <= rung + 1 ? highest
                                                         : QvxFrameRate(rung, 100);
            capability.mFrameRates.pushBack({rate, rate});
        }
    }
}

int firstFormat(const Device& device, int minWidth, bool anyRate)
{
    const auto qualifies = [=](const Mode& mode) {
        return mode.resolution.width() >= minWidth && (anyRate || isSmooth(mode.fps));
    };
    for (const int format : preferredFormats)
        if (std::ranges::any_of(modes(device, format), qualifies)) return format;
    return 0;
}

bool hasFormat(const Device& device, int format)
{
    return std::ranges::count(device.mCapabilities, format, &QvxVideoDeviceCapability::mFormat) > 0;
}

QList<int> formats(const Device& device)
{
    QList<int> formats;
    for (const QvxVideoDeviceCapability& capability : device.mCapabilities)
        if (!formats.contains(capability.mFormat)) formats.append(capability.mFormat);
    std::ranges::stable_sort(formats, {}, [](int format) {
        return std::ranges::find(preferredFormats, format) - std::begin(preferredFormats);
    });
    return formats;
}

QList<QSize> resolutions(const Device& device, int format)
{
    QList<QSize> resolutions;
    for (const Mode& mode : modes(device, format))
        if (!resolutions.contains(mode.resolution)) resolutions.append(mode.resolution);
    std::ranges::stable_sort(resolutions, std::greater(), area);
    return resolutions;
}

QList<QSize> rates(const Device& device, int format, QSize resolution)
{
    constexpr double visible = 0.01;
    QList<QSize> rates;
    for (const Mode& mode : modes(device, format)) {
        const auto equals = [&](QSize rate) { return std::abs(value(rate) - value(mode.fps)) <= visible; };
        if (mode.resolution == resolution && whole(mode.fps) > 0 && std::ranges::none_of(rates, equals))
            rates.append(mode.fps);
    }
    std::ranges::stable_sort(rates, std::greater(), whole);
    return rates;
}

Mode defaultMode(const Device& device, int format)
{
    const auto score = [](const Mode& mode) {
        return std::tuple(mode.resolution == fullHd && whole(mode.fps) == 60, isSmooth(mode.fps),
                          area(mode.resolution), whole(mode.fps));
    };
    const auto any = [](const Mode&) { return true; };
    return bestMode(device, format, any, score).value_or(Mode());
}

std::optional<QSize> rateOrHighest(const Device& device, int format, QSize resolution, QSize wanted)
{
    const QList<QSize> offered = rates(device, format, resolution);
    if (offered.isEmpty()) return std::nullopt;
    if (offered.contains(wanted)) return wanted;
    const auto similar = std::ranges::find(offered, whole(wanted), whole);
    return similar == offered.end() ? offered.first() : *similar;
}

std::optional<QSize> nearestRate(const Device& device, int format, QSize resolution, QSize wanted)
{
    const auto best = bestMode(
        device, format, [=](const Mode& mode) { return mode.resolution == resolution; },
        [=](const Mode& mode) { return -std::abs(value(mode.fps) - value(wanted)); });
    return best ? std::optional(best->fps) : std::nullopt;
}

std::optional<QSize> resolutionOrLargest(const Device& device, int format, QSize current, QSize fps,
                                         std::optional<QSize> signal)
{
    const auto suitsSignal = [=](QSize size) {
        if (area(size) > area(*signal)) return false;
        // Only NV12 fits through the link above 1920x1080.
        return format == VIDEO_FORMAT_NV12 || area(size) <= area(fullHd);
    };
    const auto accept = [=](const Mode& mode) {
        return whole(mode.fps) == whole(fps) &&
               (mode.resolution == current || !signal || suitsSignal(mode.resolution));
    };
    const auto best = bestMode(device, format, accept, [=](const Mode& mode) {
        return std::pair(mode.resolution == current, area(mode.resolution));
    });
    return best ? std::optional(best->resolution) : std::nullopt;
}

} // namespace VideoFormats
