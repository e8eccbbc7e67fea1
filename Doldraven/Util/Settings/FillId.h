// The ids of the copies that fill the canvas around a camera: its device id plus a suffix.
#pragma once
#include <QString>

namespace FillId {

inline QString first(const QString& deviceId) // the blurred background or the left band
{
    return deviceId + QStringLiteral("_FillMode1");
}

inline QString second(const QString& deviceId) // the right band
{
    return deviceId + QStringLiteral("_FillMode2");
}

inline bool isCopy(const QString& id)
{
    return id.contains("_FillMode");
}

inline bool isFirst(const QString& id)
{
    return id.contains("_FillMode1");
}

inline bool isSecond(const QString& id)
{
    return id.contains("_FillMode2");
}

} // namespace FillId

// The id of a copy without its suffix; any other id unchanged.
inline QString withoutFillModeSuffix(QString id)
{
    return id.remove("_FillMode2").remove("_FillMode1").remove("_FillMode");
}
