// A size in pixels; 0 x 0 where none is known.
#pragma once
#include <qvxsdk/QvxExport.h>

namespace QVXSDK {

struct QVXSDK_API QvxResolution {
    int mWidth = 0;
    int mHeight = 0;

    constexpr QvxResolution() = default;
    constexpr QvxResolution(int width, int height) : mWidth(width), mHeight(height) {}
    bool operator==(const QvxResolution&) const = default;
};

} // namespace QVXSDK
