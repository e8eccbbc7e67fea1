// HDR settings of a graph or a source.
#pragma once
#include <qvxsdk/QvxExport.h>
#include <qvxsdk/QvxFeature.h>

namespace QVXSDK::Graph::HDR {

// HDR10 static metadata in the units of the Dynamic Range and Mastering InfoFrame, but for the maximum
// luminance: like the minimum, it counts 0.0001 cd/m2.
struct QVXSDK_API QvxHDRMetadata {
    int mDisplayPrimariesX0 = 0;
    int mDisplayPrimariesY0 = 0;
    int mDisplayPrimariesX1 = 0;
    int mDisplayPrimariesY1 = 0;
    int mDisplayPrimariesX2 = 0;
    int mDisplayPrimariesY2 = 0;
    int mWhitePointX = 0;
    int mWhitePointY = 0;
    int mMaxMasteringLuminance = 0;
    int mMinMasteringLuminance = 0;
    int mMaxCLL = 0;
    int mMaxFALL = 0;
};

struct QVXSDK_API QvxHDRToneMapping {
    int mMaxLuminance = 3000; // nits

    static void getLuminanceRange(QvxSettingRange<int>& range);
};

struct QVXSDK_API QvxHDRProperty {
    QvxHDRMetadata mMetadata;
    QvxHDRToneMapping mToneMapping;
};

} // namespace QVXSDK::Graph::HDR
