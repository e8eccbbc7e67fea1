// The volume scale and the choice of the default microphone, as plain functions.
#pragma once
#include "Doldraven/Manager/DeviceManager.h"
#include <QStringList>

namespace AudioRules {

constexpr float SilenceDb = -96;

// Piecewise linear: 100 % is 0 dB, 50 % is -20 dB, 0 % is SilenceDb.
float volumePercentToDb(int percent);

// The ids of the microphones to try, best first: the stored one, the system's default, then the others.
// The suite's own virtual devices are never chosen automatically, since they would feed the output back.
QStringList microphoneCandidates(const QList<AudioDeviceInfo>& devices, const QString& storedId);

} // namespace AudioRules
