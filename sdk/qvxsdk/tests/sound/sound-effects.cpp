// Effects that are switched on a live microphone: they are audible, and the switching is not.
#include "sound-graph.h"
#include <qvxsdk/Source/Processor/Audio/QvxAudioProcessorParam.h>

using namespace tests;
using namespace Source::Processor;
using namespace Source::Processor::Audio;
using vc::harness::Sound;

namespace {

int switches()
{
    const char* const given = std::getenv("VC_SWITCHES");
    return given ? std::atoi(given) : 20;
}

// Each sample of a sine is predicted by the two before it; the residual, relative to the tone, is a click.
std::vector<double> clicksIn(const std::vector<float>& samples)
{
    const double turn = 2 * std::cos(2 * std::numbers::pi * hz / rate), amplitude = std::pow(10, tone / 20);
    std::vector<double> clicks(samples.size());
    for (std::size_t i = 2; i < samples.size(); ++i)
        clicks[i] = std::abs(samples[i] - turn * samples[i - 1] + samples[i - 2]) / amplitude;
    return clicks;
}

double loudestClick(const std::vector<float>& samples)
{
    const std::vector<double> clicks = clicksIn(samples);
    return clicks.empty() ? 0 : std::ranges::max(clicks);
}

// Without the clicks that were captured: a busy machine loses samples on their way from the sound server.
double loudestAddedClick(const std::vector<float>& captured, const std::vector<float>& processed)
{
    constexpr std::size_t around = rate / 10;
    std::vector<double> clicks = clicksIn(processed);
    const std::vector<double> before = clicksIn(captured);
    for (std::size_t at = 0; at < before.size(); ++at) {
        if (before[at] < 1e-4) continue;
        const std::size_t end = std::min(at + around, clicks.size());
        for (std::size_t i = std::min(at - std::min(at, around), end); i < end; ++i) clicks[i] = 0;
    }
    return clicks.empty() ? 0 : std::ranges::max(clicks);
}

bool isChanged(const std::vector<float>& samples)
{
    return std::abs(vc::harness::toneLevel(samples, hz, rate) - tone) > 1 || loudestClick(samples) > 1e-4;
}

template <class Kind>
QvxAudioProcessorParam with(const std::function<void(Kind&)>& change = {})
{
    Kind processor;
    if (change) change(processor);
    QvxAudioProcessorParam param;
    EXPECT_EQ(param.enableProcessor(processor), SUCCESS);
    return param;
}

QvxAudioProcessorParam equalizer(float gain)
{
    return with<QvxAudioEqualizerProcessor>([&](auto& effect) {
        QvxList<QvxEqualizerFrequency> bands;
        for (const int frequency : {100, 440, 5000}) bands.pushBack({frequency, frequency / 2});
        effect.equalizer = QvxAudioEqualizer(bands);
        EXPECT_EQ(effect.equalizer.setGain(1, gain), QVXSDK::SUCCESS);
    });
}

std::wstring program(const char* file)
{
    const std::string path = std::getenv("VC_DIST") + std::string("/") + file;
    return {path.begin(), path.end()};
}

constexpr double anyClick = 10;

struct Row {
    const char* name;
    QvxAudioProcessorParam heard;    // changes the tone
    QvxAudioProcessorParam switched; // on and off, without a click
    double clickLimit = 0.001;       // above what its own output for a tone has
    bool keepsTone = false;          // it may take the tone for speech
};

std::vector<Row> effects()
{
    const auto volume = with<QvxAudioVolumeProcessor>([](auto& effect) { effect.volume = 50; });
    const auto amplify = with<QvxAudioAmplifyProcessor>([](auto& effect) { effect.amplify = 60; });
    const auto compressor = with<QvxCompressorAudioProcessor>([](auto& effect) { effect.threshold = -40; });
    const auto gate = with<QvxNoiseGateAudioProcessor>([](auto& effect) { effect.threshold = 0; });
    const auto monitor = with<QvxAudioDeEsserProcessor>([](auto& effect) { effect.monitor = true; });
    const auto reverb = with<QvxAudioReverbProcessor>([](auto& effect) { effect.dry = 0; });
    const auto pitch = with<QvxAudioPitchProcessor>([](auto& effect) { effect.semitone = 12; });
    const auto denoise = with<QvxAudioAINoiseSupprProcessor>(
        [](auto& effect) { effect.dfnPluginPath.setString(L"C:\\some\\plugin.dll"); });
    const auto dirac = with<QvxDiracAudioProcessor>([](auto& effect) {
        effect.darFile.setString(program("Quorvane_2.0.dar").c_str());
        effect.config.setString("Podcast");
    });
    const auto voice = with<QvxAudioEffectProcessor>([](auto& effect) {
        effect.resFolder.setString(program("voices").c_str());
        effect.configFile.setString(L"Robot.voice");
    });
    const auto echo = with<QvxAudioAECProcessor>();
    return {
        {"echo", echo, echo, anyClick},
        {"volume", volume, with<QvxAudioVolumeProcessor>()},
        {"amplify", amplify, with<QvxAudioAmplifyProcessor>()},
        {"equalizer", equalizer(-12), equalizer(0)},
        {"compressor", compressor,
         with<QvxCompressorAudioProcessor>([](auto& effect) { effect.threshold = 0; })},
        {"gate", gate, gate},
        {"deesser", monitor, with<QvxAudioDeEsserProcessor>()},
        {"reverb", reverb, reverb},
        {"pitch", pitch, pitch},
        {"denoise", denoise, denoise, 0.01, true},
        {"dirac", dirac, dirac, 0.002}, // its compressor sets in
        {"voice", voice, voice, anyClick},
    };
}

} // namespace

class LiveAudioEffect : public testing::TestWithParam<Row> {};

TEST_P(LiveAudioEffect, IsAudibleAndSwitchesWithoutClicks)
{
    const Row& effect = GetParam();
    const Sound sound(Sound::around);
    const auto playing = sound.play("microphone-feed", hz, tone);
    const auto echo = sound.play("speaker", hz, tone);
    HearingGraph hears(microphone());
    ASSERT_NEAR(hears.waitForLevel(tone), tone, 0.1);
    const auto& source = hears.controller();
    if (!effect.keepsTone) {
        ASSERT_EQ(source.setAudioProcessorParam(effect.heard), SUCCESS);
        EXPECT_TRUE(eventually([&] { return isChanged(hears.listen(300ms)); }));
        ASSERT_EQ(source.setAudioProcessorParam({}), SUCCESS);
        EXPECT_NEAR(hears.waitForLevel(tone), tone, 0.1);
    }

    const Ear before(hears.elementOfSource("qvxaudiorate"), "src"),
        after(hears.elementOfSource("level"), "sink");
    for (int i = 0; i < switches(); ++i) {
        ASSERT_EQ(source.setAudioProcessorParam(effect.switched), SUCCESS);
        std::this_thread::sleep_for(20ms);
        ASSERT_EQ(source.setAudioProcessorParam({}), SUCCESS);
        std::this_thread::sleep_for(20ms);
    }
    const std::vector<float> captured = before.samples(), processed = after.samples();
    EXPECT_LT(longestSilenceMs(processed), longestSilenceMs(captured) + 33); // two frames
    EXPECT_LT(loudestAddedClick(captured, processed), effect.clickLimit);
    EXPECT_NEAR(hears.waitForLevel(tone), tone, 0.1);
}

INSTANTIATE_TEST_SUITE_P(All, LiveAudioEffect, testing::ValuesIn(effects()),
                         [](const auto& row) { return row.param.name; });

TEST(AudioEffects, NoiseSuppressionSilencesAFan)
{
    const Sound sound(Sound::around);
    const auto fan = sound.play("microphone-feed", 0, tone);
    HearingGraph hears(microphone());
    EXPECT_TRUE(eventually([&] { return hears.level(0) > tone - 3; }));
    ASSERT_EQ(hears.controller().setAudioProcessorParam(with<QvxAudioAINoiseSupprProcessor>()), SUCCESS);
    EXPECT_TRUE(eventually([&] { return hears.level(0) < tone - 10; }));
}

// The speaker plays the voice, which must not be taken for its own echo.
TEST(AudioEffects, EchoCancellingSparesAVoiceThatIsMonitored)
{
    const Sound sound(Sound::around);
    const auto voice = sound.play("microphone-feed", hz, tone);
    HearingGraph hears(microphone());
    const auto& source = hears.controller();
    ASSERT_EQ(source.setMonitorState(true), SUCCESS);
    ASSERT_NEAR(hears.waitForLevel(tone), tone, 0.1);
    ASSERT_EQ(source.setAudioProcessorParam(with<QvxAudioAECProcessor>()), SUCCESS);
    // The median: a busy machine loses a few samples, which lowers some levels.
    std::vector<double> levels(15);
    for (double& level : levels) level = hears.level();
    std::ranges::sort(levels);
    EXPECT_NEAR(levels.at(levels.size() / 2), tone, 0.5);
}

// An effect without an element is skipped and its neighbours work. All at once run in the right order.
TEST(AudioEffects, WorkTogetherAndWithoutOnesThatAreMissing)
{
    GstRegistry* const registry = gst_registry_get();
    GstPluginFeature* const missing = gst_registry_lookup_feature(registry, "qvxaudioaec");
    gst_registry_remove_feature(registry, missing);
    const Sound sound(Sound::around);
    const auto playing = sound.play("microphone-feed", hz, tone);
    auto property = microphone();
    QvxAudioVolumeProcessor volume;
    volume.isDBMode = true;
    volume.db = -10;
    EXPECT_EQ(property.mProcessorParam.enableProcessor(volume), QVXSDK::SUCCESS);
    HearingGraph hears(property);
    EXPECT_NEAR(hears.waitForLevel(tone - 10), tone - 10, 0.1);

    const auto& source = hears.controller();
    QvxAudioProcessorParam param;
    ASSERT_EQ(source.getAudioProcessorParam(param), SUCCESS);
    QvxAudioAmplifyProcessor amplify;
    amplify.amplify = 40;
    EXPECT_EQ(param.enableProcessor(amplify), QVXSDK::SUCCESS);
    EXPECT_EQ(param.enableProcessor(QvxAudioAECProcessor()), QVXSDK::SUCCESS);
    ASSERT_EQ(source.setAudioProcessorParam(param), SUCCESS);
    EXPECT_NEAR(hears.waitForLevel(tone - 6), tone - 6, 0.1);
    QvxAudioProcessorParam now;
    ASSERT_EQ(source.getAudioProcessorParam(now), SUCCESS);
    EXPECT_TRUE(now.isProcessorEnabled(AEC));
    EXPECT_EQ(param.disableProcessor(VOLUME), QVXSDK::SUCCESS);
    ASSERT_EQ(source.setAudioProcessorParam(param), SUCCESS);
    EXPECT_NEAR(hears.waitForLevel(tone + 4), tone + 4, 0.1);
    gst_registry_add_feature(registry, missing);
}
