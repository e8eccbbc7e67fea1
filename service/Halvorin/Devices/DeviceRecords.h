// Builds the JSON records about a TK690, with the texts that a phone shows.
#pragma once
#include "platform/products/products.h"
#include "platform/products/special.h"
#include <QJsonArray>
#include <QJsonObject>
#include <array>
#include <qvxsdk/Device/Controller/QvxDeviceValues.h>

namespace DeviceRecords {

// Each output is a USB video device of its own. The first two also stand for the inputs A and B.
struct Output {
    Output(const char* name, std::string_view part)
        : name(name), usbIds(QByteArray::fromStdString(vc::products::keyOf(vc::products::TK690, part)))
    {
    }

    const char* name;
    QByteArray usbIds; // as they appear in the device's path
};
inline const std::array<Output, 4> outputs{
    {{"C1-1", "1_1"}, {"C1-2", "1_2"}, {"C2-1", "2_1"}, {"C2-2", "2_2"}}};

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
