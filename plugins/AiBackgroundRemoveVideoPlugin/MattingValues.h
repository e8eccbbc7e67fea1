// The values of background removal: how each is stored, shown, restored and given to the SDK.
#pragma once
#include "plugins/frame/EffectValues.h"
#include <QColor>
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessor.h>

namespace Matting {

using Processor = QVXSDK::Source::Processor::Video::QvxVideoChromaKeyBGRMProcessor;

inline constexpr char OnOff[] = "OnOff";
inline constexpr char Mode[] = "CurAdvanceModeIndex";
inline constexpr char ModeIsChosen[] = "ModeIsChosen"; // by the user, not by a capture of the background
inline constexpr char Denoise[] = "DenoiseOnOff";      // for the noise reduction plug-in
inline constexpr char Picture[] = "CapImagePath";
inline constexpr char Plate1[] = "CapImagePath01";
inline constexpr char Plate2[] = "CapImagePath02";

enum ModeIndex { Quality, Performance };

struct ColorKeys {
    const char *red, *green, *blue;
};
inline constexpr ColorKeys ShadowColor{"Shadow_R", "Shadow_G", "Shadow_B"};
inline constexpr ColorKeys ProtectedColor{"ProtectColor_R", "ProtectColor_G", "ProtectColor_B"};

// The values that one restore button resets.
enum class Group { None, Main, Shadow, Protection };

// New values by key.
using Changes = QList<std::pair<const char*, QVariant>>;

EffectTable table();
Processor processorOf(const EffectValues& values);

QColor colorOf(const EffectValues& values, const ColorKeys& keys);
Changes toChanges(const ColorKeys& keys, const QColor& color);
Changes defaultsOf(Group group);

} // namespace Matting
