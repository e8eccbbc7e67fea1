// The stored settings of one graph and its sources in one profile.
#pragma once
#include "Doldraven/Util/Settings/DeviceSettingController.h"

struct GraphSettings {
    QString profile; // empty for the current one
    QString graphId;

    DeviceSettingController& graph() const { return get({}, {}); }
    DeviceSettingController& video(const QString& deviceId) const { return get("Video", deviceId); }
    DeviceSettingController& audio(const QString& deviceId) const { return get("Audio", deviceId); }

private:
    DeviceSettingController& get(const QString& kind, const QString& childId) const;
};
