// Decodes the read-only controls of an extension unit. Each function expects as many bytes as is given
// beside it.
#pragma once
#include "qvxsdk/Device/UVC/XUControl.h"

namespace QVXSDK::Device::UVC {

using vc::link::View;
using vc::products::Product;

std::size_t deviceStateSize(const Product& product);
void parseDeviceState(View bytes, const Product& product, Controller::QvxDeviceStateInfo& state);

// Stops at the first unknown code and returns OPERATION_FAILED.
inline constexpr std::size_t videoInfoSize = 3;
QvxResult parseVideoInfo(View bytes, QvxVideoFormat& format, QvxResolution& resolution,
                         QvxFrameRate& frameRate);

inline constexpr std::size_t statusSize = 14;
void parseStatus(View bytes, Controller::QvxJX318Status& status);

// Two 12-bit numbers in three bytes.
Controller::QvxJX318Status::Pair unpackPair(View bytes);
void packPair(int first, int second, vc::link::Buffer bytes);

Selector versionControl(const Product& product);
std::size_t versionSize(const Product& product);
void parseVersions(View bytes, const Product& product, Controller::Versions& versions);

} // namespace QVXSDK::Device::UVC
