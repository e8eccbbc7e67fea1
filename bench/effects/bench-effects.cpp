// Measures what one step of an effect's slider costs, on a running microphone with all effects switched on.
//
//   build/alone 60 --fresh with-camera with-display with-sound test_bench-effects
//
// "GUI thread" includes the repaint, in 60 Hz frame times; its limit is 0.25. "Applied" is the time until the
// SDK has the value; below 1, a drag cannot build up a backlog. The second table has the pages that change a
// camera; there a value that comes too early replaces the one that waits.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/tests/CameraStudio.h"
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
    {PluginId::NoiseGate, {"EnableNoiseGateSwitch"}, "VgThreshold"},
    {PluginId::DeEsser, {"EnableSwitch"}, "DeFrequency"},
    {PluginId::VoiceEffects, {"OnOffSwitch"}, "Pitch"},
    {PluginId::Reverb, {"OnOffSwitch"}, "RoomSize"},
    {PluginId::Compressor, {"OnOffSwitch"}, "Threshold"},
    {PluginId::Equalizer, {"EqIndexList", 1}, "EqValue4"},
};

double percentile(std::vector<double> values, std::size_t percent)
{
    std::ranges::sort(values);
    return values[values.size() * percent / 100];
}

// Moves the slider by one step and returns how long the GUI thread is busy with it.
double step(QSlider& control, int number)
{
    QTest::qWait(16);
    QElapsedTimer timer;
    timer.start();
    control.setValue(control.minimum() + number % (control.maximum() - control.minimum()));
    QCoreApplication::sendPostedEvents();
    return double(timer.nsecsElapsed()) / FrameNanoseconds;
}

void printHead()
{
    std::printf("%-20s %23s %23s\n", "frame times", "GUI thread: median, 95%", "applied: median, 95%");
}

void measure(const QString& name, QSlider& control)
{
    std::vector<double> gui, applied;
    for (int number = 0; number < Steps; ++number) {
        gui.push_back(step(control, number));
        QElapsedTimer timer;
        timer.start();
        SdkGraph::waitForAll();
        applied.push_back(gui.back() + double(timer.nsecsElapsed()) / FrameNanoseconds);
    }
    std::printf("%-20s %17.3f %.3f %17.3f %.3f\n", qPrintable(name), percentile(gui, 50), percentile(gui, 95),
                percentile(applied, 50), percentile(applied, 95));
}

TEST_F(PluginStudio, SliderStep)
{
    const auto tone = sound.play("microphone-feed", 440, -18);
    start();
    bindMicrophone(PluginId::Scenario);
    for (const Drag& drag : drags) {
        bindMicrophone(drag.pluginId);
        operate(drag.switchOn);
    }
    SdkGraph::waitForAll();

    printHead();
    for (const Drag& drag : drags) {
        const QString name = bindMicrophone(drag.pluginId).getName();
        measure(name, slider(drag.key));
    }
}

TEST_F(CameraStudio, SliderStep)
{
    film({"-f", "lavfi", "-i", "color=0x2f9e44:s=640x360"});
    const QString removal = bindCamera(PluginId::BackgroundRemoval).getName();
    operate({"btnCaptureImage"});
    uitest::require([&] { return uitest::find(page, "BackgroundRemovalLevelSlider").isVisible(); },
                    "the background");
    printHead();
    measure(removal, slider("BackgroundRemovalLevel"));
}

TEST_F(PluginStudio, CameraSliderStep)
{
    constexpr std::pair<const char*, const char*> sliders[] = {{PluginId::BasicControls, "Brightness"},
                                                               {PluginId::AdvancedControls, "GammaLevel"}};
    vc::harness::Cameras().plug("port=3,model=33,name=Camera");
    QString camera;
    uitest::require(
        [&] {
            for (const VideoDeviceInfo& device : DeviceManager::singleton()->getAllVideoDeviceList())
                if (device.strName == "Camera") camera = device.strId;
            return !camera.isEmpty();
        },
        "the camera");

    std::printf("%-12s %23s\n", "frame times", "GUI thread: median, 95%");
    for (const auto& [pluginId, key] : sliders) {
        const QString name = bind(pluginId, {}, camera, 0, "{scene}").getName();
        uitest::require([&] { return slider(key).isVisible(); }, "the slider");
        std::vector<double> gui;
        for (int number = 0; number < Steps; ++number) gui.push_back(step(slider(key), number));
        std::printf("%-12s %17.3f %.3f\n", qPrintable(name), percentile(gui, 50), percentile(gui, 95));
    }
}

} // namespace
