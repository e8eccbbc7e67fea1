// Turns the texts that the user typed into the fields that the support service expects.
#pragma once
#include "Doldraven/Manager/Device/DeviceRecords.h"
#include "platform/fetch/fetch.h"

struct ProblemReport {
    QString name;
    QString email;
    QString description;
    bool isSuggestion = false;
    bool withSystemInfo = false;
};

// "device", "device_param", "driver_ver", "fw_ver" and "p_serial": one entry for each of the maker's devices,
// joined by semicolons.
QMap<QString, QString> deviceFields(const QList<VideoDeviceInfo>& video, const QList<AudioDeviceInfo>& audio);

// The whole form, with the zip file in it unless that is empty. Any thread may call.
std::vector<vc::fetch::Field> reportFields(const ProblemReport& report, const QByteArray& zip);
