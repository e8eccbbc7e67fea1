// The rules of recording and streaming that need no widget, store or SDK.
#pragma once
#include "Doldraven/Manager/Output/StorageState.h"
#include "Doldraven/Manager/Output/StreamTargetInfo.h"
#include "Doldraven/mainwindow/OnAir/OutputState.h"
#include <QDateTime>

// "<folder>/20240102_030405_006.<extension>"
QString timestampedPath(const QString& folder, const QDateTime& time, const QString& extension);
// The path of the portrait twin's file: "_vertical" before the extension.
QString makeVerticalFilePath(const QString& path);

StreamQuality streamQuality(const StreamTargetInfo& target);
// Appends "/" to a URL that names only the host.
QString normalizedServerUrl(const QString& url);
// Whether the target belongs to the portrait output of dual-stream mode.
bool isPortraitTarget(const StreamTargetInfo& target);
