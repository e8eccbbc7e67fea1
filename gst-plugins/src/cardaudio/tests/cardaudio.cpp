// The audio sources of capture cards, fed through a real sound server.
#include "../bursts.h"
#include "platform/gst/ptr.h"
#include "tests/harness/sound.h"
#include "tests/harness/tone.h"
#include <gst/app/gstappsink.h>
#include <gtest/gtest.h>

using vc::cardaudio::BurstReader;
using vc::harness::Folder;
using vc::harness::Sound;
using Bytes = BurstReader::Bytes;

namespace {

constexpr std::size_t frameBytes = 1792; // at 448 kbit/s

class Capture {
public:
    explicit Capture(const std::string& line)
    {
        gst_init(nullptr, nullptr);
        m_pipeline.reset(gst_parse_launch((line + " ! appsink name=sink sync=false").c_str(), nullptr));
        m_sink.reset(gst_bin_get_by_name(GST_BIN(m_pipeline.get()), "sink"));
        setState(GST_STATE_PLAYING);
    }
    ~Capture() { setState(GST_STATE_NULL); }

    void setState(GstState state) { gst_element_set_state(m_pipeline.get(), state); }

    // Empty when nothing arrives.
    std::string pull(GstClockTime timeout = 10 * GST_SECOND)
    {
        const GstPtr<GstSample> sample(gst_app_sink_try_pull_sample(GST_APP_SINK(m_sink.get()), timeout));
        const BufferMap map(sample ? gst_sample_get_buffer(sample.get()) : nullptr, GST_MAP_READ);
        return map ? std::string(map.data<char>(), map.size()) : "";
    }

    bool fails()
    {
        const GstPtr<GstBus> bus(gst_element_get_bus(m_pipeline.get()));
        return GstPtr<GstMessage>(
                   gst_bus_timed_pop_filtered(bus.get(), 10 * GST_SECOND, GST_MESSAGE_ERROR)) != nullptr;
    }

private:
    GstPtr<GstElement> m_pipeline, m_sink;
};

class CardAudio : public testing::Test {
protected:
    static void SetUpTestSuite() { Sound(Sound::around).plugMicrophone("card", "Card"); }

    static bool isCaptured()
    {
        return vc::harness::eventually([] {
            return vc::harness::outputOf({"pactl", "list", "source-outputs"}, {{{"LD_PRELOAD", ""}}})
                       .find("Audio capture") != std::string::npos;
        });
    }

    Sound sound{Sound::around};
    Folder folder;
};

TEST(Bursts, AreFoundHoweverTheStreamIsCut)
{
    const Bytes stream{0,    0x72, 0xF8, 0,                                      // padding, half a sync word
                       0x72, 0xF8, 0x1F, 0x4E, 1, 0, 32, 0, 2,    1,    4,    3, // AC-3
                       0x72, 0xF8, 0x1F, 0x4E, 3, 0, 32, 0, 0x72, 0xF8, 0x1F, 0x4E, // a pause burst
                       0x72, 0xF8, 0x1F, 0x4E, 1, 0, 0,  0,                         // empty
                       0x72, 0xF8, 0x1F, 0x4E, 1, 0, 24, 0, 6,    5,    9,    9};   // an odd length
    for (std::size_t size = 1; size <= stream.size(); ++size) {
        BurstReader reader;
        std::vector<Bytes> frames;
        for (std::size_t at = 0; at < stream.size(); at += size)
            for (const Bytes& frame :
                 reader.read(std::span(stream).subspan(at, std::min(size, stream.size() - at))))
                frames.push_back(frame);
        EXPECT_EQ(frames, (std::vector<Bytes>{{1, 2, 3, 4}, {5, 6}})) << "in pieces of " << size;
    }
}

TEST_F(CardAudio, EveryAc3FrameArrivesUnchanged)
{
    Sound::encodeAc3(folder / "tone.ac3", 440, 62 * 0.032);
    const std::string sent = vc::harness::contents(folder / "tone.ac3");
    ASSERT_EQ(sent.size(), 62 * frameBytes);
    Capture capture("qvxwdmaudiosrc device-path=card do-timestamp=true");
    ASSERT_TRUE(isCaptured());
    const auto player = sound.playAc3("card-feed", folder / "tone.ac3");
    for (std::size_t frame = 0; frame < 62; ++frame)
        ASSERT_TRUE(capture.pull() == sent.substr(frame * frameBytes, frameBytes)) << "frame " << frame;
}

TEST_F(CardAudio, WhatArrivesDuringAPauseIsDropped)
{
    Sound::encodeAc3(folder / "old.ac3", 440, 0.3);
    Sound::encodeAc3(folder / "new.ac3", 1000, 0.3);
    Capture capture("qvxwdmaudiosrc device-path=card");
    ASSERT_TRUE(isCaptured());
    capture.setState(GST_STATE_PAUSED);
    sound.playAc3("card-feed", folder / "old.ac3").wait();
    sound.level("card"); // lets the last of it pass the server
    capture.setState(GST_STATE_PLAYING);
    const auto player = sound.playAc3("card-feed", folder / "new.ac3");
    EXPECT_TRUE(capture.pull() == vc::harness::contents(folder / "new.ac3").substr(0, frameBytes));
}

TEST_F(CardAudio, PcmHasTheFormatThatDownstreamAsksFor)
{
    const auto tone = sound.play("card-feed", 1000, -12);
    for (const auto& [rate, channels] : {std::pair{48000, 2}, {44100, 8}}) {
        Capture capture("qvxdsaudiosrc device-path=\"interface&&card\" ! audio/x-raw,rate=" +
                        std::to_string(rate) + ",channels=" + std::to_string(channels));
        const auto hearsTone = [&] {
            std::vector<float> left;
            for (std::string bytes;
                 left.size() < std::size_t(rate / 10) && !(bytes = capture.pull()).empty();)
                for (std::size_t at = 0; at < bytes.size(); at += 2 * std::size_t(channels))
                    left.push_back(*reinterpret_cast<const std::int16_t*>(&bytes[at]) / 32768.0f);
            return std::abs(vc::harness::toneLevel(left, 1000, rate) + 12) < 0.5;
        };
        EXPECT_TRUE(vc::harness::eventually(hearsTone)) << rate << " Hz, " << channels << " channels";
    }
}

TEST_F(CardAudio, MissingAndUnpluggedDevicesAreErrors)
{
    EXPECT_TRUE(Capture("qvxdsaudiosrc").fails());
    EXPECT_TRUE(Capture("qvxwdmaudiosrc device-path=CARD").fails());

    const GstPtr<GstElement> probe(
        GST_ELEMENT(gst_object_ref_sink(gst_element_factory_make("qvxwdmaudiosrc", nullptr))));
    const auto isAvailable = [&] {
        gboolean available = FALSE;
        g_object_get(probe.get(), "check-available", &available, nullptr);
        return available;
    };
    EXPECT_FALSE(isAvailable());

    // The server would otherwise move the stream to the default microphone.
    sound.plugMicrophone("loose", "Loose Card");
    Capture capture("qvxdsaudiosrc device-path=loose");
    EXPECT_FALSE(capture.pull().empty());
    g_object_set(probe.get(), "device-path", "loose", nullptr);
    EXPECT_TRUE(isAvailable());
    sound.unplug("loose");
    EXPECT_TRUE(capture.fails());
    EXPECT_FALSE(isAvailable());
}

} // namespace
