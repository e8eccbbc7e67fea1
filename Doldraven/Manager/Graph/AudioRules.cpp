#include "Doldraven/Manager/Graph/AudioRules.h"
#include <algorithm>

namespace AudioRules {
namespace {

bool isExcluded(const QString& name)
{
    return name.contains("Brindlemoor") || name.contains("Doldraven") || name.contains("Vireocast") ||
           name.contains("Not To Use", Qt::CaseInsensitive);
}

} // namespace

float volumePercentToDb(int percent)
{
    struct Point {
        float percent, db;
    };
    static constexpr Point curve[] = {{0, -150}, {2.5, -60}, {7.5, -50}, {15, -40},
                                      {30, -30}, {50, -20},  {75, -9},   {100, 0}};
    const Point* upper = curve + 1;
    while (upper->percent < float(percent) && upper + 1 != std::end(curve)) ++upper;
    const Point* const lower = upper - 1;
    const float share = (float(percent) - lower->percent) / (upper->percent - lower->percent);
    return std::max(SilenceDb, lower->db + share * (upper->db - lower->db));
}

QStringList microphoneCandidates(const QList<AudioDeviceInfo>& devices, const QString& storedId)
{
    QStringList stored, systemDefault, others;
    for (const AudioDeviceInfo& device : devices) {
        if (device.strId == storedId)
            stored.append(device.strId);
        else if (!isExcluded(device.strName))
            (device.bIsDefault ? systemDefault : others).append(device.strId);
    }
    return stored + systemDefault + others;
}

} // namespace AudioRules
