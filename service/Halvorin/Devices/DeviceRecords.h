// Builds the JSON records about a TK690, with the texts that a phone shows.
#pragma once
#include <QJsonArray>
#include <QJsonObject>
#include <array>
#include <qvxsdk/Device/Controller/QvxDeviceValues.h>

namespace DeviceRecords {

// Each output is a USB video device of its own. The first two also stand for the inputs A and B.
struct Output {
    const char* name;
    const char* usbIds; // as they appear in the device's path
};
inline constexpr std::array<Output, 4> outputs{{{"C1-1", "vid_3a9f&pid_6d10"},
                                                {"C1-2", "vid_3a9f&pid_6d11"},
                                                {"C2-1", "vid_3a9f&pid_6d12"},
                                                {"C2-2", "vid_3a9f&pid_6d13"}}};

using InputState = QVXSDK::Device::Controller::QvxDeviceStateInfo;

struct Reading {
    int sourceMode = -1;
    std::array<InputState, 2> inputs{};
    std::array<bool, outputs.size()> present{true, true, true, true};
};

// One record for each output.
QJsonArray buildState(const Reading& reading);
QJsonObject modeRecord(const QString& deviceId, int mode, bool succeeded);
QJsonObject notFound(const QString& deviceId);

} // namespace DeviceRecords
