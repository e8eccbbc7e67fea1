// What one step of an effect's slider costs, on a running microphone with all effects switched on.
//
//   build/alone 60 --fresh with-display with-sound test_bench-effects
//
// "GUI thread" includes the repaint, in 60 Hz frame times; its limit is 0.25. "Applied" is the time until the
// SDK has the value; below 1, a drag cannot build up a backlog.
#include "plugins/tests/PluginStudio.h"
#include <QElapsedTimer>

namespace {

constexpr int Steps = 100;
constexpr double FrameNanoseconds = 1e9 / 60;

struct Drag {
    const char* pluginId;
    PanelStep switchOn;
    const char* key;
};

constexpr Drag drags[] = {
    {gateId, {"EnableNoiseGateSwitch"}, "VgThreshold"},
    {deEsserId, {"EnableSwitch"}, "DeFrequency"},
    {voiceId, {"OnOffSwitch"}, "Pitch"},
    {reverbId, {"OnOffSwitch"}, "RoomSize"},
    {compressorId, {"OnOffSwitch"}, "Threshold"},
    {equalizerId, {"EqIndexList", 1}, "EqValue4"},
};

double percentile(std::vector<double> values, std::size_t percent)
{
    std::ranges::sort(values);
    return values[values.size() * percent / 100];
}

TEST_F(PluginStudio, SliderStep)
{
    const auto tone = sound.play("microphone-feed", 440, -18);
    start();
    bindMicrophone(diracId);
    for (const Drag& drag : drags) {
        bindMicrophone(drag.pluginId);
        operate(drag.switchOn);
    }
    SdkGraph::waitForAll();

    std::printf("%-12s %23s %23s\n", "frame times", "GUI thread: median, 95%", "applied: median, 95%");
    for (const Drag& drag : drags) {
        const QString name = bindMicrophone(drag.pluginId).getName();
        QSlider& control = slider(drag.key);
        std::vector<double> gui, applied;
        for (int step = 0; step < Steps; ++step) {
            QTest::qWait(16);
            QElapsedTimer timer;
            timer.start();
            control.setValue(control.minimum() + step % (control.maximum() - control.minimum()));
            QCoreApplication::sendPostedEvents();
            gui.push_back(double(timer.nsecsElapsed()) / FrameNanoseconds);
            SdkGraph::waitForAll();
            applied.push_back(double(timer.nsecsElapsed()) / FrameNanoseconds);
        }
        std::printf("%-12s %17.3f %.3f %17.3f %.3f\n", qPrintable(name), percentile(gui, 50),
                    percentile(gui, 95), percentile(applied, 50), percentile(applied, 95));
    }
}

} // namespace
