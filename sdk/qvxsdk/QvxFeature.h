// Two small templates that many records share.
#pragma once
#include <qvxsdk/QvxExport.h>

namespace QVXSDK {

// An optional feature: its settings apply only while it is enabled.
template <class T>
struct QVXSDK_API QvxFeature {
    bool mEnabled = false;
    T mValue{};
};

// The range that the SDK publishes for one numeric setting.
template <class T>
struct QVXSDK_API QvxSettingRange {
    T mMin{};
    T mMax{};
    T mDefaultValue{};
    T mStep{};
};

} // namespace QVXSDK
