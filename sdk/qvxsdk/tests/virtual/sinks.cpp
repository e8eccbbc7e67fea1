// Tests what a graph's virtual sinks hand to the readers of the two channels.
#include "apo/microphone/ring.h"
#include "devices.h"
#include "platform/channel/stream.h"
#include "sound-graph.h"

using namespace tests;

namespace {

bool cameraShows(std::uint32_t colour, QvxResolution size)
{
    vc::SharedMemoryReader reader;
    vc::SharedMemoryPayload frame;
    return waitFor([&] {
        return reader.open("Local\\camera") &&
               reader.read(frame, 1s) == vc::SharedMemoryReader::Result::Payload &&
               QvxResolution(reader.video()->width, reader.video()->height) == size &&
               std::memcmp(frame.bytes.data(), &colour, sizeof colour) == 0;
    });
}

// Waits until the left channel has the tone at this level.
bool microphoneHas(double level)
{
    vc::microphone::RingReader reader("Mikrofön");
    reader.start();
    return waitFor([&] {
        std::vector<float> samples;
        for (vc::microphone::Block block;
             samples.size() < rate / 10 && waitFor([&] { return reader.read(block); });)
            for (size_t i = 0; i < block.size(); i += 2) samples.push_back(float(block[i]) / 32768);
        return std::abs(vc::harness::toneLevel(samples, hz, rate) - level) < 0.2;
    });
}

} // namespace

TEST_F(VirtualDevices, TheCameraMovesFromGraphToGraph)
{
    QvxGraphFeature upright = makeFeature({180, 320}, 30);
    upright.mVideo.mValue.mMixer.mValue.mBackground.mColor = {255, 0, 0, 255};
    QvxGraph first(makeFeature({320, 180}, 30)), second(upright);
    int id = -1;
    ASSERT_EQ(first.createGraph(), SUCCESS);
    ASSERT_EQ(first.addVirtualVideoSink("camera", id), SUCCESS); // before it runs
    ASSERT_EQ(first.runGraph(), SUCCESS);
    ASSERT_EQ(second.createGraph(), SUCCESS);
    ASSERT_EQ(second.runGraph(), SUCCESS);
    for (int round = 0; round < 5; ++round) {
        ASSERT_TRUE(cameraShows(blue, {320, 180}));
        ASSERT_EQ(first.removeVirtualVideoSink(id), SUCCESS);
        ASSERT_EQ(second.addVirtualVideoSink("camera", id), SUCCESS);
        ASSERT_TRUE(cameraShows(red, {180, 320}));
        ASSERT_EQ(second.removeVirtualVideoSink(id), SUCCESS);
        ASSERT_EQ(first.addVirtualVideoSink("camera", id), SUCCESS);
    }
    EXPECT_EQ(first.destroyGraph(), SUCCESS);
    EXPECT_FALSE(vc::SharedMemoryReader().open("Local\\camera"));
    EXPECT_EQ(first.removeVirtualVideoSink(id), INVALID_PARAMETER);
}

TEST_F(VirtualDevices, TheMicrophoneCarriesTheMixAtItsOwnRate)
{
    const auto voice = vc::harness::Sound(vc::harness::Sound::around).play("microphone-feed", hz, tone);
    for (const int mixerRate : {48000, 44100}) {
        QvxGraphFeature feature = makeFeature({320, 180}, 30);
        feature.mAudio.mValue.mMixer.mValue.mSampleRate = mixerRate;
        QvxGraph graph(feature);
        int sourceId = -1, sinkId = -1;
        ASSERT_EQ(graph.createGraph(), SUCCESS);
        ASSERT_EQ(graph.runGraph(), SUCCESS);
        ASSERT_EQ(graph.addSource(microphone(), sourceId), SUCCESS);
        ASSERT_EQ(graph.addVirtualAudioSink("microphone", sinkId), SUCCESS);
        EXPECT_TRUE(microphoneHas(tone)) << mixerRate;
        EXPECT_EQ(graph.removeVirtualVideoSink(sinkId), INVALID_PARAMETER);
        EXPECT_EQ(graph.removeVirtualAudioSink(sinkId), SUCCESS);
    }
}

TEST_F(VirtualDevices, SinksAreRefusedWithTheReason)
{
    QvxGraphFeature hdr = makeFeature();
    hdr.mVideo.mValue.mGraphicsAPI = GRAPHICS_API_D3D11;
    hdr.mVideo.mValue.mHDR.mEnabled = true;
    QvxGraph graph(makeFeature()), hdrGraph(hdr);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(hdrGraph.createGraph(), SUCCESS);
    int id = -1;
    EXPECT_EQ(hdrGraph.addVirtualVideoSink("camera", id), NOT_SUPPORTED);
    EXPECT_EQ(graph.addVirtualVideoSink("unknown", id), INVALID_PARAMETER);
    EXPECT_EQ(graph.addVirtualAudioSink("unknown", id), DEVICE_NOT_FOUND);

    const GstPtr<GstPluginFeature> element(
        gst_registry_lookup_feature(gst_registry_get(), "d3d11sharedsink"));
    gst_registry_remove_feature(gst_registry_get(), element.get());
    EXPECT_EQ(graph.addVirtualVideoSink("camera", id), CREATE_FAILED);
    gst_registry_add_feature(gst_registry_get(), element.get());
    EXPECT_EQ(id, -1);
}
