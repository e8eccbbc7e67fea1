// A camera's own recording: its frames before the effects, with the sound of the same device.
#include "qvxsdk/tests/sound/sound-graph.h"
#include "source-graph.h"
#include "tests/harness/media.h"
#include "tests/harness/process.h"
#include "tests/harness/sound.h"

using namespace tests;
using vc::harness::Media;
using vc::harness::Sound;

namespace {

Encoder::QvxEncoderParam encoding(int channels = 2)
{
    Encoder::QvxEncoderParam param = encoderParam();
    param.mVideoProfile.mResultion = small;
    param.mVideoProfile.mFrameRate = {60, 1};
    param.mAudioProfile.mChannel = channels;
    return param;
}

// What the source ends in, after its effects.
GstPtr<GstElement> sinkOf(RunningGraph& shown)
{
    GstElement* const pipeline = GraphImpl::of(&shown.graph)->findSource(shown.id)->getPipeline();
    const GstPtr<GstIterator> sinks(
        gst_bin_iterate_all_by_element_factory_name(GST_BIN(pipeline), "proxysink"));
    GValue sink = G_VALUE_INIT;
    EXPECT_EQ(gst_iterator_next(sinks.get(), &sink), GST_ITERATOR_OK);
    GstPtr<GstElement> element(GST_ELEMENT(g_value_dup_object(&sink)));
    g_value_unset(&sink);
    return element;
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

    Sound sound{Sound::around};
    vc::harness::Cameras cameras;
    vc::harness::Folder folder;
};

} // namespace

TEST_F(OwnRecording, HasEveryFrameWhileEffectsAreSlow)
{
    RunningGraph shown(cameraSource(devices().at(0)));
    ASSERT_TRUE(shown.moves());
    const GstPtr<GstElement> output = sinkOf(shown);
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
