// The values of the keystone correction.
#pragma once
#include "plugins/KeystoneCorrectionVideoPlugin/KeystoneGeometry.h"
#include "plugins/frame/EffectValues.h"
#include "ui/Texts.h"

namespace Keystone {

inline constexpr char Confirmed[] = "KeystoneCorrectionManualDone"; // false while the corners are edited
inline constexpr char Mode[] = "KeystoneCorrectionMode";
inline constexpr char Width[] = "KeystoneCorrectionWidthPersent";
inline constexpr char Height[] = "KeystoneCorrectionHeightPersent";
inline constexpr const char* Corners[] = {"KeystonePointLeftTop", "KeystonePointRightTop",
                                          "KeystonePointRightBottom", "KeystonePointLeftBottom"};
enum SizeMode { Automatic, Custom };

// A corner is stored as "x y", in fractions of the camera's own frame.
inline const EffectValue table[] = {
    {"OnOff", "OnOff", Texts::language() == "zh_CN"},
    {Confirmed, Confirmed, false},
    {.key = Mode, .property = Mode, .initial = int(Automatic), .unknown = int(Automatic)},
    {Width, Width, 100, 10, 100, {"LAB_WIDTH", "%", 5}},
    {Height, Height, 100, 10, 100, {"LAB_LENGTH", "%", 5}},
    {Corners[0], Corners[0], "0.15 0.05"},
    {Corners[1], Corners[1], "0.85 0.05"},
    {Corners[2], Corners[2], "0.85 0.95"},
    {Corners[3], Corners[3], "0.15 0.95"},
};

inline bool isEditing(const EffectValues& values)
{
    return values.isOn() && !values[Confirmed].toBool();
}

inline QSize sizeOf(const EffectValues& values)
{
    return values.integer(Mode) == Custom ? QSize(values.integer(Width), values.integer(Height))
                                          : QSize(100, 100);
}

inline Marks marksOf(const EffectValues& values)
{
    Marks marks;
    for (int i = 0; i < 4; ++i) {
        const QStringList parts = values[Corners[i]].toString().split(' ');
        marks[i] = {parts.value(0).toDouble(), parts.value(1).toDouble()};
    }
    return marks;
}

inline void setMarks(EffectValues& values, const Marks& marks)
{
    for (int i = 0; i < 4; ++i) values.set(Corners[i], QString("%1 %2").arg(marks[i].x()).arg(marks[i].y()));
}

} // namespace Keystone
