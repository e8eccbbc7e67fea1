// Plugs and unplugs simulated cameras and capture devices at random, from a thread of its own, while the
// event loop runs. With VC_LONG=1 it makes 1,000 changes and also asserts that the event loop never stalls.
#pragma once
#include "Doldraven/Manager/DeviceManager.h"
#include "tests/harness/camera.h"
#include "tests/ui/UiTest.h"
#include <QElapsedTimer>
#include <filesystem>
#include <fstream>
#include <random>
#include <thread>

namespace storm {

using namespace std::chrono_literals;

// The ids of the listed video devices, by serial number.
inline QMap<QString, QString> listedDevices()
{
    QMap<QString, QString> ids;
    for (const VideoDeviceInfo& device : DeviceManager::singleton()->getAllVideoDeviceList())
        ids.insert(device.strSerialNumber, device.strId);
    return ids;
}

inline auto openDescriptors()
{
    return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd"));
}

// How long this thread has been ready to run while other programs had the processors.
inline qint64 msWithoutProcessor()
{
    qint64 running = 0, waiting = 0;
    std::ifstream("/proc/thread-self/schedstat") >> running >> waiting;
    return waiting / 1'000'000;
}

// Uses the ports 11 to 15, each with the serial number "S" and its port, and leaves them empty.
inline void run()
{
    const bool longForm = qEnvironmentVariableIsSet("VC_LONG");
    // Two webcams, a recorder, a card with an extension unit and one with the capture chip.
    const std::string models[] = {"", "", "11", "16", "18"};
    const auto port = [](int index) { return std::to_string(11 + index); };
    const QStringList before = listedDevices().keys();
    const auto descriptorsBefore = openDescriptors();
    bool plugged[std::size(models)] = {};
    std::atomic<bool> done = false;
    std::jthread hands([&] {
        vc::harness::Cameras cameras;
        std::mt19937 random(14);
        for (int change = 0; change < (longForm ? 1000 : 60); ++change) {
            const int index = random() % std::size(models);
            if ((plugged[index] = !plugged[index]))
                cameras.plug("port=" + port(index) + ",serial=S" + port(index) + ",model=" + models[index] +
                             ",formats=YUY2:640x360@30");
            else
                cameras.unplug(port(index));
            // Mostly in bursts, and now and then long enough for a recorder to be listed and polled.
            std::this_thread::sleep_for(random() % 40 == 0 ? 2500ms : 1ms * int(random() % 60));
        }
        done = true;
    });

    qint64 longestGap = 0, waited = msWithoutProcessor();
    QElapsedTimer sinceTick;
    QTimer tick;
    tick.callOnTimeout([&] {
        const qint64 gap = sinceTick.restart(), before = std::exchange(waited, msWithoutProcessor());
        longestGap = std::max(longestGap, gap - (waited - before));
    });
    sinceTick.start();
    tick.start(5);
    const QSignalSpy announced(DeviceManager::singleton(),
                               &DeviceManager::deviceChange_AfterDeviceControllerInit);
    ASSERT_TRUE(uitest::waitFor([&] { return done.load(); }, 30min));

    QStringList expected = before;
    for (std::size_t index = 0; index < std::size(models); ++index)
        if (plugged[index]) expected << "S" + QString::fromStdString(port(index));
    expected.sort();
    const auto cardsWithAudio = [] {
        return std::ranges::count_if(DeviceManager::singleton()->getAudioDeviceList(), [](const auto& audio) {
            return audio.strSerialNumber.startsWith("S1") && !audio.strVideoDeviceId.isEmpty();
        });
    };
    EXPECT_TRUE(uitest::waitFor(
        [&] {
            return listedDevices().keys() == expected &&
                   cardsWithAudio() == plugged[2] + plugged[3] + plugged[4];
        },
        60s))
        << qPrintable(listedDevices().keys().join(' ')) << " with " << cardsWithAudio() << " audio inputs";

    tick.stop(); // the commands below block this thread
    for (std::size_t index = 0; index < std::size(models); ++index)
        if (plugged[index]) vc::harness::Cameras().unplug(port(index));
    EXPECT_TRUE(uitest::waitFor(
        [&] {
            return listedDevices().keys() == before &&
                   std::ranges::none_of(
                       DeviceManager::singleton()->getAudioDeviceList(),
                       [](const auto& audio) { return audio.strSerialNumber.startsWith("S1"); });
        },
        60s));
    // A few belong to connections and threads that are created on first use.
    EXPECT_TRUE(uitest::waitFor([&] { return openDescriptors() <= descriptorsBefore + 8; }));
    std::cout << announced.size() << " announcements, longest gap in the event loop " << longestGap << " ms, "
              << openDescriptors() - descriptorsBefore << " more descriptors\n";
#ifndef __SANITIZE_THREAD__ // it slows everything down
    if (longForm) {
        EXPECT_LE(longestGap, 100);
    }
#endif
}

} // namespace storm
