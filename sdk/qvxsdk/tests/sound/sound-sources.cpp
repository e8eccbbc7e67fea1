// Microphone and desktop audio in a graph, and its delivery to the host.
#include "sound-graph.h"
#include "tests/harness/media.h"
#include <list>
#include <qvxsdk/Source/Event/QvxSourceEventMessage.h>

using namespace tests;
using namespace Source::Processor;
using Audio::QvxAudioVolumeProcessor;
using Source::Controller::QvxDesktopAudioSourceController;
using vc::harness::Folder;
using vc::harness::Sound;

namespace {

QvxAudioProcessorParam volume(int percent, bool mute = false)
{
    QvxAudioVolumeProcessor processor;
    processor.volume = percent;
    processor.mute = mute;
    QvxAudioProcessorParam param;
    EXPECT_EQ(param.enableProcessor(processor), QVXSDK::SUCCESS);
    return param;
}

template <class Controller>
void changeVolume(HearingGraph& hears)
{
    const Controller& source = hears.controller<Controller>();
    EXPECT_NEAR(hears.waitForLevel(tone), tone, 0.1);
    ASSERT_EQ(source.setAudioProcessorParam(volume(50)), SUCCESS);
    EXPECT_NEAR(hears.waitForLevel(tone - 6.02), tone - 6.02, 0.1);
    ASSERT_EQ(source.setAudioProcessorParam(volume(1000)), SUCCESS); // as loud as it gets
    EXPECT_NEAR(hears.waitForLevel(tone), tone, 0.1);
    ASSERT_EQ(source.setAudioProcessorParam(volume(100, true)), SUCCESS);
    EXPECT_LT(hears.waitForLevel(-120), -100);
    ASSERT_EQ(source.setAudioProcessorParam({}), SUCCESS);
    EXPECT_NEAR(hears.waitForLevel(tone), tone, 0.1);
}

} // namespace

TEST(AudioSources, MicrophoneKeepsItsLevel)
{
    const Sound sound(Sound::around);
    const auto playing = sound.play("microphone-feed", hz, tone);
    HearingGraph hears(microphone());
    changeVolume<QvxAudioSourceController>(hears);
}

TEST(AudioSources, DesktopAudioKeepsItsLevel)
{
    const Sound sound(Sound::around);
    const auto playing = sound.play("speaker", hz, tone);
    HearingGraph hears(speaker());
    changeVolume<QvxDesktopAudioSourceController>(hears);

    // Monitoring on the captured speaker would feed back.
    const auto& source = hears.controller<QvxDesktopAudioSourceController>();
    EXPECT_EQ(source.setMonitorState(true), SUCCESS);
    std::this_thread::sleep_for(500ms);
    EXPECT_NEAR(hears.waitForLevel(tone), tone, 0.1);

    // With another default output the monitor is heard there, and falls silent again when that changes back.
    Sound(Sound::around).plugSpeaker("headset", "Headset");
    vc::harness::outputOf({"pactl", "set-default-sink", "headset"});
    EXPECT_TRUE(eventually([&] { return std::abs(sound.level("headset.monitor", hz) - tone) < 0.1; }));
    vc::harness::outputOf({"pactl", "set-default-sink", "speaker"});
    EXPECT_TRUE(eventually([&] { return sound.level("headset.monitor", hz) < -80; }));
    EXPECT_TRUE(eventually([&] { return std::abs(sound.level("speaker.monitor", hz) - tone) < 0.1; }));
    EXPECT_EQ(source.setMonitorState(false), SUCCESS);
    Sound(Sound::around).unplug("headset");
}

TEST(AudioSources, MicrophonesOfEveryFormatAreCaptured)
{
    const Sound sound(Sound::around);
    // The server plays a mono tone on all loudspeakers but the one for low frequencies.
    const double both = tone, mixed = tone + 20 * std::log10(.999 + .499 + .353);
    const struct {
        std::string rate, channels;
        int captured; // channels; the application takes two at most
        double level;
    } formats[] = {{"44100", "1", 1, both}, {"44100", "2", 2, both},  {"96000", "4", 2, both},
                   {"48000", "8", 2, both}, {"48000", "6", 6, mixed}, {"48000", "2", 1, both}};
    for (const auto& format : formats) {
        const std::string name = "mic" + format.rate + "x" + format.channels;
        SCOPED_TRACE(name);
        const auto load = [](std::vector<std::string> module) {
            module.insert(module.begin(), {"pactl", "load-module"});
            return vc::harness::outputOf(module);
        };
        load({"module-null-sink", "sink_name=" + name + "-feed", "norewinds=1", "format=float32le",
              "rate=" + format.rate, "channels=" + format.channels});
        load({"module-remap-source", "source_name=" + name, "master=" + name + "-feed.monitor", "remix=no",
              "source_properties=\"device.class=sound device.description=" + name + "\""});
        const auto playing = sound.play(name + "-feed", hz, tone);
        auto property = microphone(name);
        property.mChannels = format.captured;
        HearingGraph hears(property);
        EXPECT_NEAR(hears.waitForLevel(format.level), format.level, 0.1);
    }
}

// Also while an effect comes and goes.
TEST(AudioSources, MicrophoneIsRecorded)
{
    const Sound sound(Sound::around);
    const auto playing = sound.play("microphone-feed", hz, tone);
    HearingGraph hears(microphone());
    EXPECT_NEAR(hears.waitForLevel(tone), tone, 0.1);

    const Folder folder;
    const std::filesystem::path path = folder / "sound.mp4";
    int encoderId = -1, recordId = -1;
    ASSERT_EQ(hears.graph.createEncoder(encoderParam(), encoderId), SUCCESS);
    ASSERT_EQ(hears.graph.addRecord(file(path), encoderId, recordId), SUCCESS);
    for (int i = 0; i < 150; ++i) {
        ASSERT_EQ(hears.controller().setAudioProcessorParam(i % 2 ? volume(100) : QvxAudioProcessorParam()),
                  SUCCESS);
        std::this_thread::sleep_for(20ms);
    }
    ASSERT_EQ(hears.graph.removeRecord(recordId), SUCCESS);
    const vc::harness::Media media(path);
    EXPECT_GT(media.audio().duration, 2);
    EXPECT_LT(media.longestGap(media.audio()), 0.033);
    // The median of short windows: a busy machine loses a few samples, and the phase jump lowers the level of
    // every window that contains it.
    const std::vector<float> samples = media.samples();
    constexpr std::size_t window = rate / 10;
    std::vector<double> levels;
    for (std::size_t at = 0; at + window <= samples.size(); at += window)
        levels.push_back(vc::harness::toneLevel(std::span(samples).subspan(at, window), hz, rate));
    std::ranges::sort(levels);
    EXPECT_NEAR(levels.at(levels.size() / 2), tone, 0.1);
}

TEST(AudioSources, MicrophoneIsMeteredAndMonitored)
{
    const Sound sound(Sound::around);
    const auto playing = sound.play("microphone-feed", hz, tone);
    static std::atomic<double> left;
    left = 0;
    auto property = microphone();
    property.mLevel = {true, {50, [](const int&, const int&, const QvxList<double>& levels, void*) {
                                  if (levels.size() == 2) left = levels.at(0);
                              }}};
    HearingGraph hears(property);
    const auto& source = hears.controller();
    EXPECT_TRUE(eventually([] { return std::abs(left - (tone - 3.01)) < 0.1; })) << left;
    EXPECT_EQ(source.setLevelParam({}), SUCCESS);
    left = 0;
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(left, 0);

    EXPECT_LT(sound.level("speaker.monitor", hz), -80);
    EXPECT_EQ(source.setMonitorState(true), SUCCESS);
    double heard = 0;
    EXPECT_TRUE(eventually([&] {
        return std::abs((heard = sound.level("speaker.monitor", hz)) - tone) < 0.1;
    })) << heard;
    EXPECT_EQ(source.setMonitorState(false), SUCCESS);
    EXPECT_TRUE(eventually([&] { return sound.level("speaker.monitor", hz) < -80; }));
}

TEST(AudioSources, HostGetsAudioInItsRequestedFormat)
{
    const Sound sound(Sound::around);
    const auto playing = sound.play("microphone-feed", hz, tone);
    HearingGraph hears(microphone());
    const auto& source = hears.controller();
    struct Heard {
        std::mutex lock;
        std::vector<float> samples;
        const QvxAudioSourceController* stops = nullptr;
    } heard;
    const auto hear = [](QvxAudioFormat format, int sampleRate, int channels, const std::uint8_t* bytes,
                         std::uint64_t length, std::uint64_t, void* user) {
        auto& self = *static_cast<Heard*>(user);
        EXPECT_EQ(format, AUDIO_FORMAT_S16LE);
        EXPECT_EQ(sampleRate, 16000);
        EXPECT_EQ(channels, 1);
        std::lock_guard guard(self.lock);
        for (std::uint64_t i = 0; i + 1 < length; i += 2) {
            std::int16_t sample;
            std::memcpy(&sample, bytes + i, 2);
            self.samples.push_back(float(sample) / 32768);
        }
        if (self.stops) std::exchange(self.stops, nullptr)->stopAudioCapturing();
    };
    EXPECT_EQ(source.startAudioCapturing(AUDIO_FORMAT_S16LE, 16000, 1, nullptr, nullptr), INVALID_PARAMETER);
    EXPECT_EQ(source.startAudioCapturing(AUDIO_FORMAT_S16LE, 16000, 3, hear, &heard), INVALID_PARAMETER);
    ASSERT_EQ(source.startAudioCapturing(AUDIO_FORMAT_S16LE, 16000, 1, hear, &heard), SUCCESS);
    EXPECT_EQ(source.startAudioCapturing(AUDIO_FORMAT_S16LE, 16000, 1, hear, &heard), WRONG_STATE);
    const auto count = [&] {
        std::lock_guard guard(heard.lock);
        return heard.samples.size();
    };
    // Half a second of it, from which a busy machine has lost nothing.
    ASSERT_TRUE(eventually([&] {
        std::lock_guard guard(heard.lock);
        const std::span<const float> all(heard.samples);
        return all.size() > 12000 && std::abs(vc::harness::toneLevel(all.last(8000), hz, 16000) - tone) < 0.1;
    }));
    source.stopAudioCapturing();
    source.stopAudioCapturing();
    const std::size_t before = count();

    heard.stops = &source; // from inside a call
    ASSERT_EQ(source.startAudioCapturing(AUDIO_FORMAT_S16LE, 16000, 1, hear, &heard), SUCCESS);
    EXPECT_TRUE(eventually([&] { return count() > before; }));
    const std::size_t last = count();
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(count(), last);
}

TEST(AudioSources, StationaryNoiseIsReported)
{
    const Sound sound(Sound::around);
    const auto playing = sound.play("microphone-feed", hz, -30);
    static std::atomic<int> told;
    told = 0;
    auto property = microphone();
    property.mEventCallback = [](int, Source::QvxSourceEvent event,
                                 const Source::Event::QvxSourceEventMessage*,
                                 void*) { told += event == Source::Event::SOURCE_EVENT_NOISE_DETECTED; };
    property.mNoiseDetector = {true, {-50, 0.6f}};
    HearingGraph hears(property);
    EXPECT_TRUE(eventually([] { return told > 0; }));
    EXPECT_EQ(hears.controller().setNoiseDetectorParam({}), SUCCESS);
}

// The sound server moves the streams on the default input to a new default, unless they forbid it.
TEST(AudioSources, AMicrophoneStaysWhenTheDefaultInputChanges)
{
    Sound sound(Sound::around);
    sound.plugMicrophone("private", "Private Microphone");
    const auto chosen = sound.play("microphone-feed", hz, tone), other = sound.play("private-feed", hz, 0);
    HearingGraph hears(microphone());
    EXPECT_NEAR(hears.waitForLevel(tone), tone, 0.1);
    const auto capturedEndpoints = [] {
        return vc::harness::outputOf({"pactl", "list", "short", "source-outputs"});
    };
    const std::string before = capturedEndpoints();
    vc::harness::outputOf({"pactl", "set-default-source", "private"});
    EXPECT_EQ(capturedEndpoints(), before);
    EXPECT_NEAR(hears.waitForLevel(tone), tone, 0.1);
    vc::harness::outputOf({"pactl", "set-default-source", "microphone"});
    sound.unplug("private");
}

// The second graph receives it too and keeps running when the microphone is unplugged. The host is notified.
TEST(AudioSources, GraphsGoOnWithoutAMicrophone)
{
    Sound sound(Sound::around);
    sound.plugMicrophone("second", "Second Microphone");
    const auto playing = sound.play("second-feed", hz, tone);
    static std::atomic<int> errors;
    errors = 0;
    auto property = microphone("Second Microphone");
    property.mEventCallback = [](int, Source::QvxSourceEvent event,
                                 const Source::Event::QvxSourceEventMessage*,
                                 void*) { errors += event == Source::Event::SOURCE_EVENT_ERROR; };
    HearingGraph owner(property);
    HearingGraph second(reference(owner.graph, owner.id));
    EXPECT_NEAR(owner.waitForLevel(tone), tone, 0.1);
    EXPECT_NEAR(second.waitForLevel(tone), tone, 0.1);

    // The sound server would move the stream to the other microphone, which nobody chose.
    const auto first = sound.play("microphone-feed", hz, tone);
    sound.unplug("second");
    EXPECT_TRUE(eventually([] { return errors == 1; })) << errors;
    EXPECT_LT(owner.waitForLevel(-120), -100);
    EXPECT_LT(second.waitForLevel(-120), -100);
    EXPECT_EQ(owner.graph.removeSource(owner.id), SUCCESS);
    EXPECT_EQ(owner.graph.addSource(microphone(), owner.id), SUCCESS);
    EXPECT_NEAR(owner.waitForLevel(tone), tone, 0.1);
}

// As in the application, a scene mixes only while it is on air. What its speaker has yet to play by then must
// not be lost.
TEST(AudioSources, ALateSpeakerIsHeardThroughoutSceneSwitches)
{
    Sound sound(Sound::around);
    sound.plugLateSpeaker("headphones", "Headphones");
    const auto playing = sound.play("headphones", hz, tone);
    QvxGraph scenes[] = {QvxGraph(makeFeature({320, 180}, 30)), QvxGraph(makeFeature({320, 180}, 30))};
    for (QvxGraph& scene : scenes) {
        int id = -1;
        ASSERT_EQ(scene.createGraph(), SUCCESS);
        ASSERT_EQ(scene.runGraph(), SUCCESS);
        ASSERT_EQ(scene.addSource(speaker("Headphones"), id), SUCCESS);
    }
    HearingGraph program(graphSource(scenes[0]));
    EXPECT_NEAR(program.waitForLevel(tone), tone, 0.1);
    std::vector<int> holes; // in ms, of each switch
    for (const int next : {1, 0, 1, 0, 1}) {
        const Ear ear(GraphImpl::of(&program.graph)->getAudioTee(), "sink");
        EXPECT_EQ(program.graph.removeSource(program.id), SUCCESS);
        EXPECT_EQ(program.graph.addSource(graphSource(scenes[next]), program.id), SUCCESS);
        EXPECT_TRUE(eventually([&] { return ear.samples().size() > rate * 3 / 5; }));
        holes.push_back(int(longestSilenceMs(ear.samples())));
    }
    // The median: a busy machine loses a few samples.
    std::ranges::sort(holes);
    EXPECT_LT(holes[2], 20) << "ms";
    sound.unplug("headphones");
}

// --- AC-3 --------------------------------------------------------------------------------------------------

TEST(AudioSources, Ac3OfACardIsDecoded)
{
    Sound sound(Sound::around);
    sound.plugMicrophone("card", "Not To Use (Card)");
    const auto property = microphone("Not To Use (Card)");
    ASSERT_EQ(property.mFormat, AUDIO_FORMAT_AC3);
    bool available = false;
    EXPECT_EQ(Device::Manager::QvxDeviceManager::isDeviceAvailable(
                  property.mDevice.mId.getString(), Device::DEVICE_TYPE_AUDIO_SOURCE, available),
              SUCCESS);
    EXPECT_TRUE(available);

    const Folder folder;
    Sound::encodeAc3(folder / "tone.ac3", 440, 20);
    HearingGraph hears(property);
    const auto player = sound.playAc3("card-feed", folder / "tone.ac3");
    EXPECT_NEAR(hears.waitForLevel(-12), -12, 0.1);
    EXPECT_EQ(hears.controller().setAudioProcessorParam(volume(50)), SUCCESS);
    EXPECT_NEAR(hears.waitForLevel(-18.02), -18.02, 0.1);

    auto nameless = property;
    nameless.mDevice.mPath.setString("card&&card");
    int id = -1;
    EXPECT_EQ(hears.graph.addSource(nameless, id), INVALID_DEVICE_PATH);
}

TEST(AudioSources, Ac3ChannelsStayApart)
{
    // Which of front left and right, centre, low frequencies, rear left and right have each channel's tone:
    // 1 at its level, 7 at seven tenths.
    const struct {
        const char* layout;
        std::vector<std::string> places;
    } signals[] = {{"5.0(side)", {"100000", "010000", "001000", "000010", "000001"}},
                   {"stereo", {"100000", "010000"}},
                   {"4.0", {"100000", "010000", "001000", "000077"}},
                   {"mono", {"110000"}}};
    const auto frequency = [](std::size_t channel) { return 300. * double(channel + 1); };

    Sound sound(Sound::around);
    sound.plugMicrophone("card", "Not To Use (Card)");
    HearingGraph hears(microphone("Not To Use (Card)"));
    const auto listen = [&](std::size_t tones) {
        std::list<Ear> ears;
        for (std::size_t i = 0; i < 6; ++i)
            ears.emplace_back(hears.elementOfSource("proxysink"), "sink", 6, i);
        EXPECT_TRUE(eventually([&] { return ears.back().samples().size() >= rate / 5; }));
        std::vector<std::string> places(tones);
        for (const Ear& ear : ears) {
            const auto samples = ear.samples();
            for (std::size_t i = 0; i < tones; ++i) {
                const double level = vc::harness::toneLevel(samples, frequency(i), rate) - tone;
                places[i] += level < -40                 ? '0'
                             : std::abs(level) < 0.5     ? '1'
                             : std::abs(level + 3) < 0.5 ? '7'
                                                         : '?';
            }
        }
        return places;
    };
    const Folder folder;
    std::optional<vc::harness::Process> player;
    for (const auto& [layout, places] : signals) { // which the source takes without a restart
        SCOPED_TRACE(layout);
        std::string tones;
        for (std::size_t i = 0; i < places.size(); ++i)
            tones += (i ? "|0.2512*sin(" : "0.2512*sin(") + std::to_string(frequency(i)) + "*2*PI*t)";
        const std::string file = folder / (std::string(layout) + ".ac3");
        vc::harness::outputOf({"ffmpeg", "-v", "error", "-f", "lavfi", "-i",
                               "aevalsrc='" + tones + "':c=" + layout + ":s=48000:d=60", "-b:a", "448k",
                               "-dialnorm", "-31", file},
                              {.environment = {{"LD_PRELOAD", ""}}});
        player.reset();
        player.emplace(sound.playAc3("card-feed", file));
        std::vector<std::string> heard;
        eventually([&] { return (heard = listen(places.size())) == places; });
        EXPECT_EQ(heard, places);
    }
}
