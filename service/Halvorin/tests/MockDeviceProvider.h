// A stand-in for the SDK's provider: one TK690 in memory, whose outputs now and then lose their signal.
#pragma once
#include "service/Halvorin/Devices/DeviceRecords.h"
#include "service/Halvorin/Devices/IDeviceProvider.h"
#include <QRandomGenerator>
#include <QTimer>

class MockDeviceProvider : public IDeviceProvider {
public:
    MockDeviceProvider()
    {
        m_timer.callOnTimeout([this] { generateTick(); });
    }

    void getDeviceList(Reply<QJsonArray> reply) override
    {
        reply({QJsonObject{{"id", "MOCK-TK690"}, {"type", "TK690"}, {"name", "Mock TK690"}}});
    }
    void getDeviceState(const QString& id, Reply<QJsonObject> reply) override { reply(buildMockState(id)); }
    void getMode(DeviceMode which, const QString& id, Reply<QJsonObject> reply) override
    {
        reply(DeviceRecords::modeRecord(id, m_modes[{which, id}], true));
    }
    void setMode(DeviceMode which, const QString& id, int mode, Reply<bool> reply) override
    {
        m_modes[{which, id}] = mode;
        reply(true);
    }
    void getOccupyApp(Reply<QJsonArray> reply) override
    {
        QJsonArray records;
        for (const auto& output : DeviceRecords::outputs)
            records.append(QJsonObject{{"usb", output.name}, {"occupy", "N/A"}});
        reply(records);
    }
    void startMonitoring(const QString& id) override
    {
        if (!m_monitored.contains(id)) m_monitored << id;
        if (!m_timer.isActive()) m_timer.start(2000);
    }
    void stopMonitoring(const QString& id) override
    {
        m_monitored.removeAll(id);
        if (m_monitored.isEmpty()) m_timer.stop();
    }

    QStringList monitored() const { return m_monitored; }
    void generateTick()
    {
        for (const QString& id : monitored()) emit deviceStateUpdated(id, buildMockState(id));
    }

private:
    QJsonObject buildMockState(const QString& id)
    {
        const int mode = m_modes[{DeviceMode::Source, id}];
        QJsonArray ports;
        for (const auto& output : DeviceRecords::outputs) {
            const bool active = QRandomGenerator::global()->bounded(100) > 10;
            const bool inputA = mode == 0 || (mode != 1 && ports.size() % 2 == 0);
            const auto ifActive = [&](const char* text) { return active ? text : ""; };
            ports.append(QJsonObject{{"id", id},
                                     {"usb", output.name},
                                     {"status", active ? "active" : "no_signal"},
                                     {"hdmi", active ? (inputA ? "HDMI-A" : "HDMI-B") : "N/A"},
                                     {"resolution", ifActive("1920x1080")},
                                     {"framerate", ifActive("60")},
                                     {"colorDepth", ifActive("8bit")},
                                     {"dynamicRange", ifActive("SDR")},
                                     {"sampleRate", ifActive("48kHz")}});
        }
        return {{"id", id},       {"sourceMode", mode}, {"locked", false},
                {"state", ports}, {"error", 0},         {"message", "success"}};
    }

    QTimer m_timer;
    QStringList m_monitored;
    std::map<std::pair<DeviceMode, QString>, int> m_modes;
};
