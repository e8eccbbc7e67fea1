// Screens and windows that can be captured.
#pragma once
#include <cstdint>
#include <qvxsdk/QvxList.h>
#include <qvxsdk/QvxResolution.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/QvxString.h>

namespace QVXSDK::Source {

struct QVXSDK_API QvxScreenInfo {
    int mIndex = -1; // position in the list of getScreens
    QvxWString mName;
    QvxResolution mResolution;

    static QvxResult getScreens(QvxList<QvxScreenInfo>& screens);
};

struct QVXSDK_API QvxWindowInfo {
    std::uint64_t mHandle = static_cast<std::uint64_t>(-1);
    QvxWString mProcessName; // base name of the program that owns the window
    QvxWString mTitle;
    int mWidth = 0;
    int mHeight = 0;

    static QvxResult getWindows(QvxList<QvxWindowInfo>& windows);
};

} // namespace QVXSDK::Source
