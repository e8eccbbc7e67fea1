// What one step of an effect's slider costs, on a running microphone with all effects switched on.
//
//   build/alone 60 --fresh with-display with-sound test_bench-effects
#include "bench/effects/slider-steps.h"
#include "plugins/tests/PluginStudio.h"

namespace {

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

    SliderSteps::printHead();
    for (const Drag& drag : drags) {
        const QString name = bindMicrophone(drag.pluginId).getName();
        SliderSteps::measure(name, slider(drag.key));
    }
}

} // namespace
