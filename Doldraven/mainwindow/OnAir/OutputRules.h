// The rules of recording and streaming that need no widget, store or SDK.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include "Doldraven/Manager/Output/StorageState.h"
#include "Doldraven/Manager/Output/StreamTargetInfo.h"
#include "Doldraven/mainwindow/OnAir/OutputState.h"
#include <QDateTime>

// The worst that can be said of the SD cards of the devices in the scenes.
enum class CardState { Fine, Low, Slow, Full, WrongFormat, Missing };
CardState judgeCards(const DeviceRecordStatus& status, const QList<int>& remainingSeconds);
inline bool endsRecording(CardState card)
{
    return card >= CardState::Full;
}

// What the lights of the devices show.
struct Lights {
    int led;
    int pattern;

    bool operator==(const Lights&) const = default;
};
Lights lightsFor(bool recording, StreamLink stream, StorageState::Level disk, CardState card);

// "<folder>/20240102_030405_006.<extension>"
QString timestampedPath(const QString& folder, const QDateTime& time, const QString& extension);
// The path of the portrait twin's file: "_vertical" before the extension.
QString makeVerticalFilePath(const QString& path);

StreamQuality streamQuality(const StreamTargetInfo& target);
// Appends "/" to a URL that names only the host.
QString normalizedServerUrl(const QString& url);
// Whether the target belongs to the portrait output of dual-stream mode.
bool isPortraitTarget(const StreamTargetInfo& target);
