#include "service/Halvorin/Devices/DeviceRecords.h"

namespace DeviceRecords {
namespace {

// Codes begin at 1.
QString nameOf(int code, const QStringList& names, const QString& otherwise)
{
    return names.value(code - 1, otherwise);
}

QJsonObject portRecord(const QString& usb, const QString& hdmi, const InputState& input)
{
    QJsonObject port{{"usb", usb},      {"hdmi", hdmi},     {"status", "no_signal"}, {"resolution", ""},
                     {"framerate", ""}, {"colorDepth", ""}, {"dynamicRange", ""},    {"sampleRate", ""}};
    if (input.width == 0 || input.height == 0) return port;
    port["status"] = "active";
    port["resolution"] =
        QString("%1x%2%3").arg(input.width).arg(input.height).arg(input.progressive ? 'p' : 'i');
    port["framerate"] = QString::number(input.frameRate / 100.0, 'f', 2).remove(".00") + " Hz(FPS)";
    port["colorDepth"] =
        nameOf(input.colorDepth, {"6 bit", "8 bit", "10 bit", "12 bit", "16 bit"}, "Unknown");
    port["dynamicRange"] = nameOf(input.dynamicRange, {"SDR", "HDR"}, "SDR");
    port["sampleRate"] = nameOf(input.audioSampleRate, {"32 kHz", "44.1 kHz", "48 kHz"}, "N/A");
    return port;
}

} // namespace

QJsonArray buildState(const Reading& reading)
{
    QJsonArray ports;
    for (std::size_t i = 0; i < outputs.size(); ++i) {
        const int input = reading.sourceMode == 2 ? int(i % 2) : reading.sourceMode;
        if (!reading.present[i])
            ports.append(portRecord(outputs[i].name, "N/A", {}));
        else if (input == 0 || input == 1)
            ports.append(
                portRecord(outputs[i].name, input == 0 ? "HDMI-A" : "HDMI-B", reading.inputs[input]));
        else
            ports.append(portRecord(outputs[i].name, "", {}));
    }
    return ports;
}

QJsonObject modeRecord(const QString& deviceId, int mode, bool succeeded)
{
    QJsonObject record =
        succeeded ? QJsonObject{{"id", deviceId}, {"error", 0}, {"message", "success"}} : notFound(deviceId);
    record["mode"] = mode;
    return record;
}

QJsonObject notFound(const QString& deviceId)
{
    return {{"id", deviceId}, {"error", -1}, {"message", "Device not found"}};
}

} // namespace DeviceRecords
