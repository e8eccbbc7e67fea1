// Each effect as a listener gets it: tones go into the microphone, the panel is operated, and the recording
// is measured. A new effect adds a row to `cases`.
#include "plugins/tests/PluginStudio.h"
#include "tests/harness/tone.h"

namespace {

struct Tone {
    double hz; // 0 measures all frequencies together
    double db; // peak
    double tolerance = 1;
};
constexpr double OrLess = -1; // as a tolerance

struct Case {
    const char* name;
    const char* pluginId;
    std::vector<PanelStep> steps;
    std::vector<Tone> played;
    std::vector<Tone> recorded = {};
    // If set, the tones end during the recording and must take this long to fade away.
    double tailSeconds = 0;
};

// Four tones with these gains in dB. They stay below the thresholds of the scenarios' compressors.
std::vector<Tone> chord(double bass = 0, double middle = 0, double presence = 0, double treble = 0)
{
    constexpr double Db = -44;
    return {{120, Db + bass}, {800, Db + middle}, {3000, Db + presence}, {9000, Db + treble}};
}

const Case cases[] = {
    {"NoiseSuppression",
     PluginId::NoiseSuppression,
     {{"NoiseRemovalEnableSwitch"}},
     {{0, -30}},
     {{0, -50, OrLess}}},
    {"Gain", PluginId::VoiceEffects, {{"OnOffSwitch"}, {"AmplifySlider", 60}}, {{440, -18}}, {{440, -12}}},
    {"Pitch",
     PluginId::VoiceEffects,
     {{"OnOffSwitch"}, {"PitchSlider", 12}},
     {{440, -18}},
     {{880, -18}, {440, -45, OrLess}}},
    {"Gate",
     PluginId::NoiseGate,
     {{"EnableNoiseGateSwitch"}, {"VgReleaseSlider", 10}, {"VgRangeSlider", -20}, {"VgThresholdSlider", -6}},
     {{440, -24}},
     {{440, -44}}},
    // 20 dB above the threshold become 2 dB.
    {"Compressor",
     PluginId::Compressor,
     {{"OnOffSwitch"}, {"ThresholdSlider", -32}, {"OutputSlider", 4}},
     {{440, -12}},
     {{440, -26}}},
    {"DeEsser",
     PluginId::DeEsser,
     {{"EnableSwitch"}, {"DeThresholdSlider", -50}, {"DeRangeSlider", -10}},
     {{440, -18}, {9000, -18}},
     {{440, -18}, {9000, -28}}},
    {.name = "ReverbTail",
     .pluginId = PluginId::Reverb,
     .steps = {{"OnOffSwitch"}, {"RoomSizeSlider", 90}},
     .played = {{440, -18}},
     .tailSeconds = 0.4},
    {"EqualizerBand",
     PluginId::Equalizer,
     {{"EqValue5Slider", 90}},
     {{120, -30}, {947, -30}, {7500, -30}},
     {{120, -30}, {947, -21}, {7500, -30}}},
    // The scenarios of dsp/dirac/Quorvane_2.0.dar. A microphone starts with Chat.
    {"ScenarioNone", PluginId::Scenario, {{"DiracIndexTile0"}}, chord(), chord()},
    {"ScenarioChat",
     PluginId::Scenario,
     {{"DiracIndexTile0"}, {"DiracIndexTile1"}},
     chord(),
     chord(2.3, 6.8, 12, 6.3)},
    {"ScenarioPodcast", PluginId::Scenario, {{"DiracIndexTile2"}}, chord(), chord(9.2, 4.7, 4.1, -4.5)},
    {"ScenarioSinging", PluginId::Scenario, {{"DiracIndexTile3"}}, chord(), chord(-1.3, 0.5, 1.8, 2.1)},
    {"ScenarioInstrument", PluginId::Scenario, {{"DiracIndexTile4"}}, chord(), chord(-0.2, -5.1, -0.5, 3.1)},
};

void PrintTo(const Case& effect, std::ostream* out)
{
    *out << effect.name;
}

constexpr int Rate = 48000;
constexpr double Stretch = 0.05; // seconds

// The level of a frequency in each stretch.
std::vector<double> levels(std::span<const float> samples, double hz)
{
    constexpr std::size_t Length = Stretch * Rate;
    std::vector<double> result;
    for (; samples.size() >= Length; samples = samples.subspan(Length))
        result.push_back(vc::harness::toneLevel(samples.first(Length), hz, Rate));
    return result;
}

// Leaves out dropouts on a busy machine, and the moments in which an effect settles after them.
double steadyLevel(std::vector<double> levels)
{
    std::erase_if(levels, [](double db) { return db < -110; });
    std::ranges::sort(levels);
    return levels.empty() ? -120 : levels[levels.size() / 2];
}

class AudioEffect : public PluginStudio, public testing::WithParamInterface<Case> {
protected:
    // Counts the microphone's meter readings instead of wall time.
    void passAudio(double seconds) const
    {
        constexpr double ReadingInterval = 0.1;
        const QSignalSpy readings(SourceEvents::singleton(), &SourceEvents::audioLevels);
        const QString microphone = defaultAudio(GRAPH_SOURCE_AUDIO_DEVICE).strDeviceId;
        const auto isMicrophone = [&](const QVariantList& reading) { return reading[1] == microphone; };
        uitest::require(
            [&] { return std::ranges::count_if(readings, isMicrophone) >= seconds / ReadingInterval; },
            "audio");
    }
};

TEST_P(AudioEffect, IsRecorded)
{
    const Case& effect = GetParam();
    std::vector<std::unique_ptr<vc::harness::Sound::Tone>> playing;
    double power = 0;
    for (const Tone& tone : effect.played) {
        playing.push_back(sound.play("microphone-feed", tone.hz, tone.db));
        power += std::pow(10, tone.db / 10);
    }
    start();
    loadScene("{scene}");
    scenes->setCurrentGraph("{scene}");
    ASSERT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, 10 * std::log10(power)));

    bindMicrophone(effect.pluginId);
    for (const PanelStep& step : effect.steps) operate(step);
    SdkGraph::waitForAll();
    passAudio(1); // pitch and reverb fade in, and a compressor starts fully compressed
    const QString path = folder.filePath("effect.mp4");
    ASSERT_NO_FATAL_FAILURE(startRecording(path));
    passAudio(0.6);
    if (effect.tailSeconds > 0) {
        playing.clear();
        passAudio(3 * effect.tailSeconds);
    }
    stopRecording();

    const vc::harness::Media media(path.toStdString());
    ASSERT_EQ(media.audio().rate, Rate);
    const std::vector<float> samples = media.samples();
    for (const Tone& tone : effect.recorded) {
        const double level = steadyLevel(levels(samples, tone.hz));
        if (tone.tolerance == OrLess)
            EXPECT_LT(level, tone.db) << tone.hz << " Hz";
        else
            EXPECT_NEAR(level, tone.db, tone.tolerance) << tone.hz << " Hz";
    }
    if (effect.tailSeconds > 0) {
        const std::vector<double> all = levels(samples, effect.played.front().hz);
        const double loudest = std::ranges::max(all);
        const auto isFading = [&](double db) { return db < loudest - 10 && db > loudest - 50; };
        EXPECT_GE(double(std::ranges::count_if(all, isFading)) * Stretch, effect.tailSeconds);
    }
}

// Each step of adding an effect that was forgotten shows here or in its case.
TEST(AudioEffects, AreAllLoadedAndHaveACase)
{
    PluginHost host;
    host.load(pluginFolder(), nullptr);
    qsizetype loaded = 0;
    for (int kind = IPluginInterface::Video; kind <= IPluginInterface::FunctionButton; ++kind)
        loaded += host.plugins(kind).size();
    EXPECT_EQ(loaded, QDir(pluginFolder()).entryList(QDir::Files).size()) << "two plug-ins have one id";
    for (const IPluginInterface* plugin : host.plugins(IPluginInterface::Audio))
        EXPECT_TRUE(std::ranges::any_of(
            cases, [&](const Case& effect) { return effect.pluginId == plugin->getPluginGuid(); }))
            << plugin->getName().toStdString() << " needs a row in `cases`";
}

INSTANTIATE_TEST_SUITE_P(All, AudioEffect, testing::ValuesIn(cases), testing::PrintToStringParamName());

} // namespace
