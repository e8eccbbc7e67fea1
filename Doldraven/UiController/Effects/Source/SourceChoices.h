// Plain functions that compile the lists of the video source page. The modes of a device are chosen in
// CaptureRules.
#pragma once
#include "Doldraven/Manager/Device/DeviceRecords.h"
#include <QSize>
#include <QStringList>

struct DeviceChoice {
    QString deviceId;
    QString label;

    bool operator==(const DeviceChoice&) const = default;
};

namespace SourceChoices {

// The devices that may take the place of `current`, which is always listed, also when it is unplugged. The
// maker's come first, then the others by name. `inScene` are the ids of the devices that the scene shows.
QList<DeviceChoice> devices(const QList<VideoDeviceInfo>& attached, const QStringList& inScene,
                            const DeviceChoice& current);

QString formatLabel(int format); // of a QvxVideoFormat
QString resolutionLabel(QSize resolution);
// "29.97 FPS" for 30000/1001
QString rateLabel(QSize rate);

} // namespace SourceChoices
