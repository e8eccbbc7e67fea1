// A simulated camera or capture card that is attached for as long as the object exists. Create it after the
// RunningApp, which starts the SDK. The test program must be declared `WITH camera`, and finds the bus empty.
#pragma once
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "tests/harness/camera.h"

namespace journey {

class PluggedDevice {
public:
    explicit PluggedDevice(const std::string& description, const std::string& port = "2")
        : m_port(port), m_description("port=" + port + ",serial=S" + port + "," + description)
    {
        plug();
    }
    ~PluggedDevice() { unplug(); }
    Q_DISABLE_COPY_MOVE(PluggedDevice)

    void plug()
    {
        const QStringList before = listed();
        m_bus.plug(m_description);
        require([&] { return listed().size() > before.size(); }, "the device");
        for (const QString& other : listed())
            if (!before.contains(other)) id = other;
    }
    void unplug()
    {
        if (!listed().contains(id)) return;
        m_bus.unplug(m_port);
        EXPECT_TRUE(uitest::waitFor([&] { return !listed().contains(id); }));
    }

    // A command of tests/harness/camera-command.cpp for this device.
    std::string command(const std::string& name, const std::string& arguments = "")
    {
        return m_bus.command(name + " " + m_port + " " + arguments);
    }
    vc::harness::Cameras::State state() { return m_bus.state(m_port); }

    QString id;

private:
    struct EmptyBus : testing::Environment {
        void SetUp() override { vc::harness::Cameras().unplug("2"); }
    };
    inline static const auto* const emptyBus = testing::AddGlobalTestEnvironment(new EmptyBus);

    static QStringList listed()
    {
        QStringList ids;
        for (const VideoDeviceInfo& device : DeviceManager::singleton()->getAllVideoDeviceList())
            ids << device.strId;
        return ids;
    }

    const std::string m_port;
    const std::string m_description;
    vc::harness::Cameras m_bus;
};

} // namespace journey
