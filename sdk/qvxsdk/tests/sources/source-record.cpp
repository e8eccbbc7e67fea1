// A camera's own recording: its frames before the effects, with the sound of the same device.
#include "qvxsdk/tests/sound/sound-graph.h"
#include "source-graph.h"
#include "tests/harness/media.h"
#include "tests/harness/process.h"
#include "tests/harness/sound.h"
#include "tests/harness/tone.h"

using namespace tests;
using vc::harness::Media;
using vc::harness::Sound;

namespace {

constexpr double leftHz = 440, rightHz = 1250, leftDb = -12, rightDb = -20;
constexpr int silence = -60;

// The application's default format, in a small size.
Encoder::QvxEncoderParam encoding(int channels = 2)
{
    Encoder::QvxEncoderParam param = encoderParam();
    param.mVideoProfile.mResultion = small;
    param.mVideoProfile.mFrameRate = {60, 1};
    param.mAudioProfile.mChannel = channels;
    param.mAudioProfile.mBitrate = 192000;
    return param;
}

class OwnRecording : public testing::Test {
protected:
    Media record(RunningGraph& shown, int channels)
    {
        const auto path = folder / "own.mp4";
        EXPECT_EQ(shown.controller().startSourceRecord(encoding(channels), file(path), true), SUCCESS);
        std::this_thread::sleep_for(2s);
        EXPECT_EQ(shown.controller().stopSourceRecord(), SUCCESS);
        return Media(path);
    }

    // Plays another tone on each side until the process ends.
    vc::harness::Process playBothSides(const std::string& sink)
    {
        const auto tone = [](double hz, double db) {
            return std::to_string(std::pow(10, db / 20)) + "*sin(" + std::to_string(hz) + "*2*PI*t)";
        };
        const vc::harness::Options options{.environment = {{"LD_PRELOAD", ""}}};
        const std::string path = folder / "sides.wav";
        vc::harness::outputOf(
            {"ffmpeg", "-v", "error", "-f", "lavfi", "-i",
             "aevalsrc='" + tone(leftHz, leftDb) + "|" + tone(rightHz, rightDb) + "':c=stereo:s=48000:d=60",
             path},
            options);
        return vc::harness::Process({"paplay", "--device=" + sink, path}, options);
    }

    // The median of tenths of a second, since a busy machine drops samples.
    static double level(const Media& media, int channel, double hz)
    {
        const std::vector<float> samples = media.samples(0, channel);
        const std::size_t step = media.audio().rate / 10;
        std::vector<double> levels;
        for (std::size_t at = 0; at + step <= samples.size(); at += step)
            levels.push_back(
                vc::harness::toneLevel(std::span(samples).subspan(at, step), hz, media.audio().rate));
        const auto middle = levels.begin() + std::ptrdiff_t(levels.size() / 2);
        std::nth_element(levels.begin(), middle, levels.end());
        return levels.empty() ? -120 : *middle;
    }

    // What is played into the sink is recorded at its level and on its side.
    void expectSidesApart(const Device::QvxVideoSourceDevice& camera, const std::string& sink)
    {
        const auto player = playBothSides(sink);
        RunningGraph shown(cameraSource(camera));
        ASSERT_TRUE(shown.moves());
        for (const int channels : {2, 6}) {
            SCOPED_TRACE(channels);
            const Media media = record(shown, channels);
            ASSERT_EQ(media.audio().channels, unsigned(channels));
            EXPECT_NEAR(level(media, 0, leftHz), leftDb, 0.5);
            EXPECT_NEAR(level(media, 1, rightHz), rightDb, 0.5);
            EXPECT_LT(level(media, 0, rightHz), silence);
            EXPECT_LT(level(media, 1, leftHz), silence);
            for (int channel = 2; channel < channels; ++channel)
                EXPECT_LT(level(media, channel, 0), silence) << channel;
        }
    }

    Sound sound{Sound::around};
    vc::harness::Cameras cameras;
    vc::harness::Folder folder;
};

} // namespace

TEST_F(OwnRecording, KeepsTheSidesOfItsMicrophoneApart)
{
    sound.plugMicrophone("line-in", "Line in", cameras.microphone("2"));
    expectSidesApart(devices().at(0), "line-in-feed");
    sound.unplug("line-in");
}

// It has eight channels, of which the sound server offers two.
TEST_F(OwnRecording, KeepsTheLevelOfAPciCard)
{
    cameras.plug("port=7,model=22,name=Card,formats=YUY2:640x480@60");
    std::ignore = microphone("Card"); // waits for it
    ASSERT_TRUE(within(patience, [] { return devices().size() == 2; }));
    const auto isCard = [](const auto& device) {
        return std::string_view(device.mDisplayName.getString()) == "Card";
    };
    const auto list = devices();
    expectSidesApart(*std::find_if(list.begin(), list.end(), isCard), "port7-feed");
    cameras.unplug("7");
}

TEST_F(OwnRecording, HasEveryFrameWhileEffectsAreSlow)
{
    RunningGraph shown(cameraSource(devices().at(0)));
    ASSERT_TRUE(shown.moves());
    const GstPtr<GstElement> output = findElement(shown, "proxysink");
    const GstPtr<GstPad> pad(gst_element_get_static_pad(output.get(), "sink"));
    const auto processed = std::make_shared<std::atomic<int>>(0);
    const gulong slow =
        DataFlow::addProbe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, [processed](GstPad*, GstPadProbeInfo*) {
            std::this_thread::sleep_for(100ms);
            ++*processed;
            return GST_PAD_PROBE_OK;
        });
    const Media media = record(shown, 2);
    gst_pad_remove_probe(pad.get(), slow);
    const std::vector<unsigned> numbers = numbersIn(folder / "own.mp4", small.mWidth);
    const int frames = int(std::set(numbers.begin(), numbers.end()).size());
    std::printf("%d frames in the recording, %d processed\n", frames, processed->load());
    EXPECT_GT(frames, 2 * *processed);
}

// The card's endpoint with the bitstream can be opened once, so the recording shares it with the graph.
TEST_F(OwnRecording, KeepsTheLevelOfSurroundSound)
{
    sound.plugMicrophone("bitstream", "Not To Use (Card)", cameras.microphone("2"));
    Sound::encodeAc3(folder / "tone.ac3", leftHz, 60);
    const auto player = sound.playAc3("bitstream-feed", folder / "tone.ac3");
    RunningGraph shown(cameraSource(devices().at(0)));
    for (const bool isShared : {false, true}) {
        SCOPED_TRACE(isShared);
        int id = -1;
        if (isShared) {
            ASSERT_EQ(shown.graph.addSource(microphone("Not To Use (Card)"), id), SUCCESS);
        }
        ASSERT_TRUE(shown.moves());
        const Media media = record(shown, 2);
        EXPECT_NEAR(level(media, 0, leftHz), leftDb, 0.5);
        EXPECT_LT(level(media, 1, leftHz), silence);
    }
    sound.unplug("bitstream");
}
