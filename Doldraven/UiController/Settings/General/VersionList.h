// Lists the version of the application and the firmware versions of the attached devices that report one.
#pragma once
#include "Doldraven/Manager/Device/DeviceRecords.h"
#include <QWidget>

struct FirmwareVersion {
    QString product; // a box with several inputs has one entry for each: "TK690 1_2"
    QString version; // empty until it has been read

    bool operator==(const FirmwareVersion&) const = default;
};

// Nothing for devices whose firmware is not shown.
std::optional<FirmwareVersion> firmwareOf(const VideoDeviceInfo& device);
std::optional<FirmwareVersion> firmwareOf(const AudioDeviceInfo& device);

class VersionList : public QWidget {
    Q_OBJECT
public:
    explicit VersionList(QWidget* parent = nullptr);

    // Also reads the versions that are still missing.
    void refresh();
    // Only reads them, into the devices' records.
    static void readMissingVersions(QObject* context);

private:
    void showVersions();
};
