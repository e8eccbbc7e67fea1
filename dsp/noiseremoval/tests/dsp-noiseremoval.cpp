#include "dsp/common/tests/speech.h"
#include "dsp/noiseremoval/ladspahost.h"
#include "dsp/noiseremoval/noiseremoval.h"
#include "dsp/noiseremoval/rtxengine.h"
#include <dlfcn.h>
#include <gtest/gtest.h>

using measure::Sound;

// ---- the flat interface, and RNNoise behind it

TEST(NoiseRemoval, RemovesNoiseAtAnyRateAndInBothFormats)
{
    for (const int rate : {48000, 44100, 22050, 16000, 96000}) {
        NoiseEngine* const handle = CreateNoiseRemoval(2, rate / 100, rate, 2);
        Sound floats = measure::pinkNoise(-30, 2.0 * rate / measure::rate);
        std::vector<int16_t> shorts;
        for (const float sample : floats) shorts.push_back(vc::dsp::shortFromFloat(sample));
        const size_t block = size_t(rate / 100);
        for (size_t at = 0; at + block <= floats.size(); at += block) {
            EXPECT_TRUE(NoiseSuppressProcessFloat(handle, 2, &floats[at], 0, int(block)));
            EXPECT_TRUE(NoiseSuppressProcess(handle, 2, &shorts[at], 1, int(block)));
        }
        Sound converted;
        for (const int16_t sample : shorts) converted.push_back(vc::dsp::floatFromShort(sample));
        for (const Sound& sound : {floats, converted})
            EXPECT_LT(measure::level(std::span(sound).subspan(size_t(rate), size_t(rate) / 2)), -45) << rate;
        DisposeNoiseRemoval(2, handle);
    }
}

TEST(NoiseRemoval, SurvivesNaN)
{
    NoiseEngine* const handle = CreateNoiseRemoval(2, 480, 48000, 2);
    Sound sound = measure::tone(300, -6, 2);
    sound[5000] = NAN;
    sound[9000] = INFINITY;
    EXPECT_TRUE(NoiseSuppressProcessFloat(handle, 2, sound.data(), 0, int(sound.size())));
    EXPECT_TRUE(std::all_of(sound.begin(), sound.end(), [](float s) { return std::isfinite(s); }));
    EXPECT_GT(measure::level(std::span(sound).subspan(12000, 4800)), -40) << "it still hears";
    DisposeNoiseRemoval(2, handle);
}

TEST(NoiseRemoval, RejectsInvalidArguments)
{
    EXPECT_EQ(CreateNoiseRemoval(4, 480, 48000, 1), nullptr);
    EXPECT_EQ(CreateNoiseRemoval(2, 480, 0, 1), nullptr);
    DisposeNoiseRemoval(5, nullptr);
    NoiseEngine* const rnnoise = CreateNoiseRemoval(2, 480, 48000, 2);
    float sample = 1;
    float* both[] = {&sample, &sample};
    EXPECT_FALSE(NoiseSuppressProcessFloat(rnnoise, 5, &sample, 0, 1)) << "the type of another engine";
    EXPECT_FALSE(NoiseSuppressProcessFloat(rnnoise, 2, &sample, 2, 1)) << "no third channel";
    EXPECT_FALSE(NoiseSuppressProcessFloat(nullptr, 2, &sample, 0, 1));
    EXPECT_FALSE(SetDfnPluginPath(rnnoise, L"/usr/lib/ladspa/amp.so"));
    EXPECT_FALSE(SetNoiseSuppressVolume(rnnoise, 2, 1.0));
    DisposeNoiseRemoval(2, rnnoise);

    NoiseEngine* const plugin = CreateNoiseRemoval(5, 480, 48000, 2);
    EXPECT_FALSE(NoiseSuppressProcessFloat2dArray(plugin, 5, both, 1)) << "nothing is loaded";
    EXPECT_FALSE(SetDfnPluginPath(plugin, L"/nowhere.so"));
    EXPECT_TRUE(SetDfnPluginPath(plugin, L"/usr/lib/ladspa/amp.so"));
    EXPECT_FALSE(SetDfnPluginPath(plugin, L"/usr/lib/ladspa/amp.so"));
    EXPECT_FALSE(NoiseSuppressProcessFloat(plugin, 5, &sample, 0, 1)) << "one channel of two";
    EXPECT_TRUE(NoiseSuppressProcessFloat2dArray(plugin, 5, both, 1));
    EXPECT_EQ(sample, 1);
    DisposeNoiseRemoval(5, plugin);
}

// ---- the host of LADSPA plug-ins, with those of the LADSPA kit

TEST(LadspaHost, ReportsLoadErrors)
{
    LadspaHost host(48000, 1);
    Sound sound(24001, 0.5f);
    const auto run = [&](size_t count) {
        const std::span<float> mono(sound.data(), count);
        return host.run({&mono, 1});
    };
    EXPECT_EQ(host.load(""), LadspaHost::noFile);
    EXPECT_EQ(host.load("/nowhere.so"), LadspaHost::noFile);
    EXPECT_EQ(host.load("/etc/passwd"), LadspaHost::noPlugin);
    EXPECT_EQ(host.load("/usr/lib/ladspa/sine.so"), LadspaHost::noPlugin) << "it has no input";
    EXPECT_EQ(host.setActive(true), LadspaHost::noChange);
    EXPECT_EQ(host.load("/usr/lib/ladspa/filter.so"), LadspaHost::success);
    EXPECT_EQ(host.load("/usr/lib/ladspa/filter.so"), LadspaHost::noChange);
    EXPECT_EQ(run(480), LadspaHost::noChange) << "not active";
    EXPECT_EQ(host.setActive(true), LadspaHost::success);
    EXPECT_EQ(host.setActive(true), LadspaHost::noChange);
    EXPECT_EQ(run(24001), LadspaHost::tooLong);
    EXPECT_EQ(sound[0], 0.5f);
    EXPECT_EQ(run(24000), LadspaHost::success);
    EXPECT_NEAR(sound[0], 0.03, 0.02) << "a low-pass filter at 440 Hz";
    EXPECT_NEAR(sound[23999], 0.5, 0.01);
}

TEST(LadspaHost, ControlsStartAtTheirDefaults)
{
    constexpr int both = LADSPA_HINT_BOUNDED_BELOW | LADSPA_HINT_BOUNDED_ABOVE;
    const std::pair<LADSPA_PortRangeHint, float> cases[] = {
        {{both | LADSPA_HINT_DEFAULT_MINIMUM, -100, 0}, -100},
        {{both | LADSPA_HINT_DEFAULT_LOW, -100, 0}, -75},
        {{both | LADSPA_HINT_DEFAULT_MIDDLE, 0, 1}, 0.5f},
        {{both | LADSPA_HINT_DEFAULT_HIGH, 0, 1}, 0.75f},
        {{both | LADSPA_HINT_DEFAULT_MAXIMUM, 0, 8}, 8},
        {{LADSPA_HINT_BOUNDED_BELOW | LADSPA_HINT_DEFAULT_MAXIMUM, 3, 8}, 0},
        {{LADSPA_HINT_DEFAULT_1, 0, 0}, 1},
        {{LADSPA_HINT_DEFAULT_100, 0, 0}, 100},
        {{LADSPA_HINT_DEFAULT_440, 0, 0}, 440},
        {{both, 1, 2}, 0}};
    for (const auto& [hint, value] : cases) EXPECT_EQ(defaultOf(hint), value) << hint.HintDescriptor;
}

// ---- NVIDIA's engine with a library that stands in for NVIDIA's

struct Kit {
    explicit Kit(const char* folder) { setenv("NVAFX_SDK_DIR", folder, 1); }
    ~Kit() { unsetenv("NVAFX_SDK_DIR"); }
};
static const char* const stub = getenv("VC_NVIDIA_STUB");
static const std::string rtx3080[] = {"Intel UHD Graphics", "NVIDIA GeForce RTX 3080"};

TEST(RtxEngine, NeedsACardAndTheSdk)
{
    struct Machine {
        std::string card;
        const char* kit;
        bool rtx, series20, sdk;
    };
    const Machine machines[] = {{"NVIDIA GeForce RTX 2060", stub, true, true, true},
                                {"NVIDIA GeForce RTX 3080", stub, true, false, true},
                                {"NVIDIA GeForce GTX 1660", stub, false, false, false},
                                {"NVIDIA GeForce RTX 3080", "", true, false, false},
                                {"NVIDIA GeForce RTX 3080", "/nowhere", true, false, false}};
    for (const Machine& machine : machines) {
        const Kit kit(machine.kit);
        RtxEngine engine(48000, {&machine.card, 1});
        EXPECT_EQ(engine.rtxCard(), machine.rtx) << machine.card;
        EXPECT_EQ(engine.series20(), machine.series20) << machine.card;
        EXPECT_EQ(engine.sdkFound(), machine.sdk) << machine.card << machine.kit;
        EXPECT_EQ(engine.running(), machine.sdk) << machine.card << machine.kit;
        Sound sound(480, 0.5f);
        const std::span<float> mono = sound;
        EXPECT_EQ(engine.process({&mono, 1}, 0), machine.sdk);
        EXPECT_EQ(sound[7], machine.sdk ? 0 : 0.5f) << "refused sound stays";
    }
}

TEST(RtxEngine, RestartsAnEffectThatOutputsNaN)
{
    const Kit kit(stub);
    {
        RtxEngine engine(48000, rtx3080);
        EXPECT_FALSE(engine.setIntensity(1.5f));
        EXPECT_TRUE(engine.setIntensity(0.25f));
        Sound left(1440, 1), right(1440, 1);
        left[500] = 42;
        const std::span<float> both[] = {left, right};
        EXPECT_TRUE(engine.process(both, 0));
        EXPECT_EQ(left[479], 0.75f);
        EXPECT_EQ(left[500], 0);
        EXPECT_EQ(left[1000], 0.75f) << "and it remembers the intensity";
        EXPECT_EQ(right[500], 0.75f);
    }
    void* const library = dlopen((std::string(stub) + "/libNVAudioEffects.so").c_str(), RTLD_NOW);
    EXPECT_EQ(*static_cast<int*>(dlsym(library, "liveEffects")), 0);
    dlclose(library);
}
