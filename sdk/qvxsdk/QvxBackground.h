// A colour, and the background of the mix where no source covers it.
#pragma once
#include <qvxsdk/QvxString.h>

namespace QVXSDK {

struct QVXSDK_API QvxColor { // each part 0 to 255
    int mRed = 0;
    int mGreen = 0;
    int mBlue = 0;
    int mAlpha = 255;

    constexpr QvxColor() = default;
    constexpr QvxColor(int red, int green, int blue, int alpha)
        : mRed(red), mGreen(green), mBlue(blue), mAlpha(alpha)
    {
    }
    bool operator==(const QvxColor&) const = default;
};

enum QvxBackgroundType : int {
    BACKGROUND_COLOR = 0,
    BACKGROUND_IMAGE = 1,
    BACKGROUND_TRANSPARENT = 2,
};

struct QVXSDK_API QvxBackground {
    QvxBackgroundType mType = BACKGROUND_COLOR;
    QvxColor mColor;
    QvxWString mImagePath;

    // Compares only what the type shows: the path of an image, the colour of a colour.
    bool operator==(const QvxBackground& other) const;
};

} // namespace QVXSDK
