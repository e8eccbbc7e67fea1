// Chooses a format, size and frame rate among those that a video device offers. Plain functions.
//
//     QvxVideoSourceDevice device;
//     if (DeviceManager::getVideoSourceDeviceExpandedFps(id, device) == SUCCESS)
//         mode = VideoFormats::defaultMode(device, VideoFormats::firstFormat(device, 1280, false));
//
// A frame rate is a QSize of numerator and denominator; its whole rate is their integer quotient. A format
// is a QvxVideoFormat.
#pragma once
#include <QList>
#include <QSize>
#include <optional>
#include <qvxsdk/Device/QvxDevice.h>

namespace VideoFormats {

using Device = QVXSDK::Device::QvxVideoSourceDevice;

struct Mode {
    QSize resolution{0, 0};
    QSize fps{1, 1};
};

// Replaces each continuous range of frame rates by the usual rates within it.
void expandRanges(Device& device);

// The preferred format that is offered at least `minWidth` wide and, unless `anyRate`, at 24 fps or more.
// Returns 0 if there is none.
int firstFormat(const Device& device, int minWidth, bool anyRate);
bool hasFormat(const Device& device, int format);
QList<int> formats(const Device& device);                   // the most preferred first
QList<QSize> resolutions(const Device& device, int format); // the largest first

// The functions below expect expanded ranges.

// 1920x1080 at 60 fps if it is offered, else the largest resolution that has 24 fps or more, at its highest
// rate. If none has, the largest.
Mode defaultMode(const Device& device, int format);
// The highest first. Of two rates that nobody could tell apart only one is listed.
QList<QSize> rates(const Device& device, int format, QSize resolution);
// `wanted` if it is listed, else the rate with the same whole rate, else the highest one.
std::optional<QSize> rateOrHighest(const Device& device, int format, QSize resolution, QSize wanted);
// The offered rate closest to `wanted`.
std::optional<QSize> nearestRate(const Device& device, int format, QSize resolution, QSize wanted);
// `current` if it is offered at the whole rate of `fps`, else the largest resolution that is. `signal` is the
// size of the input for a device that cannot scale it freely.
std::optional<QSize> resolutionOrLargest(const Device& device, int format, QSize current, QSize fps,
                                         std::optional<QSize> signal = {});

} // namespace VideoFormats
