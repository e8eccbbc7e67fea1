// The cost of a settings write against QSettings (aim: below 1/1000), and of a disabled trace against an
// enabled one (aim: below 1/100).
//
//   build/alone 60 --fresh bench-platform
#include "platform/log/log.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"
#include <QSettings>
#include <algorithm>
#include <chrono>
#include <cstdio>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

template <class Work>
static double milliseconds(Work work)
{
    const auto begin = Clock::now();
    work();
    return std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
}

// The sorted durations of calls made for half a second, which spans several saves.
template <class Work>
static std::vector<double> durations(Work work)
{
    std::vector<double> times;
    for (const auto begin = Clock::now(); Clock::now() - begin < 500ms;)
        times.push_back(milliseconds([&] { work(int(times.size())); }));
    std::ranges::sort(times);
    return times;
}

static void measureSettings()
{
    constexpr int keys = 20'000;
    QSettings theirs((vc::paths::config() / "BenchQt.conf").c_str(), QSettings::IniFormat);
    auto& ours = vc::settings::store("Bench");
    for (int i = 0; i < keys; ++i) {
        const std::string key =
            "Profile" + std::to_string(i / 500) + "/Source/" + std::to_string(i % 500) + "/Gain";
        theirs.setValue(key.c_str(), i);
        ours.set(key, i);
    }
    theirs.sync();
    ours.flush();

    const auto theirTimes = durations([&](int value) {
        theirs.setValue("Profile7/Source/7/Gain", value);
        theirs.sync();
    });
    const auto ourTimes = durations([&](int value) { ours.set("Profile7/Source/7/Gain", value); });
    const double their = theirTimes[theirTimes.size() / 2], our = ourTimes[ourTimes.size() / 2];
    std::printf("one key of %d: QSettings %.2f ms, here %.5f ms (1/%.0f), slowest of %zu: %.3f ms\n", keys,
                their, our, their / our, ourTimes.size(), ourTimes.back());
}

static double nanosecondsPerTrace(int count)
{
    const double total = milliseconds([count] {
        for (int i = 0; i < count; ++i) {
            VC_TRACE("Main::loop");
        }
    });
    return total * 1e6 / count;
}

int main()
{
    measureSettings();
    if (!vc::log::start({})) return 1;
    const double on = nanosecondsPerTrace(20'000);
    vc::log::setLeastTrace(4);
    const double off = nanosecondsPerTrace(20'000'000);
    std::printf("a trace: %.0f ns on, %.2f ns off (1/%.0f)\n", on, off, on / off);
}
