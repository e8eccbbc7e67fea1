// The common fixture of the tests of recordings and streams: a small running graph and parameters for its
// outputs.
#pragma once
#include "platform/gst/ptr.h"
#include "platform/text/text.h"
#include "platform/tsan.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Sink/RecordSink.h"
#include "qvxsdk/tests/graph/test-source.h"
#include "tests/harness/media.h"
#include "tests/harness/rtmp.h"
#include <gtest/gtest.h>
#include <thread>

namespace tests {

using namespace std::chrono_literals;
using vc::harness::eventually;
using vc::harness::Folder;
using vc::harness::Media;
using vc::harness::near;

inline constexpr unsigned fps = 30;

// Runs after the SDK has stopped, and makes the leak tracer list what is still alive.
inline const int atExit = std::atexit([] { gst_deinit(); });

// Returns the seconds that have really passed, which are more on a busy machine.
inline double sleepFor(std::chrono::milliseconds time)
{
    const auto start = std::chrono::steady_clock::now();
    std::this_thread::sleep_for(time);
    return (std::chrono::steady_clock::now() - start) / 1.s;
}

inline QvxGraphFeature feature()
{
    return makeFeature({320, 180}, fps);
}

inline Sink::QvxRTMPStreamParam stream(const vc::harness::RtmpServer& server, const char* key)
{
    const std::string url = server.url(); // ends in a slash
    Sink::QvxRTMPStreamParam param;
    param.mServer.setString(url.substr(0, url.size() - 1).c_str());
    param.mPath.setString(key);
    return param;
}

// A frame or a packet of sound, as an encoder sends it.
inline void send(Sink::RecordSink& sink, Encoder::Stream stream, GstClockTime time, GstClockTime duration)
{
    const GstPtr<GstCaps> caps(gst_caps_from_string(
        stream == Encoder::Video
            ? "video/x-h264, stream-format=avc, alignment=au, width=320, height=180, framerate=1/1, "
              "codec_data=(buffer)014d400cffe10000"
            : "audio/mpeg, mpegversion=4, stream-format=raw, rate=48000, channels=2, "
              "codec_data=(buffer)1190"));
    const GstPtr<GstBuffer> buffer(gst_buffer_new_allocate(nullptr, 100, nullptr));
    GST_BUFFER_DURATION(buffer.get()) = duration;
    const GstPtr<GstSample> sample(gst_sample_new(buffer.get(), caps.get(), nullptr, nullptr));
    sink.getOutput()->push(stream, sample.get(), GstClockTimeDiff(time));
}

class Outputs : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_EQ(graph.createGraph(), SUCCESS);
        ASSERT_EQ(graph.runGraph(), SUCCESS);
    }

    int encoder(const Encoder::QvxEncoderParam& param = encoderParam())
    {
        int id = -1;
        EXPECT_EQ(graph.createEncoder(param, id), SUCCESS);
        return id;
    }
    int record(const std::filesystem::path& path, int encoderId, int format = Sink::RECORD_FORMAT_MP4)
    {
        int id = -1;
        EXPECT_EQ(graph.addRecord(file(path, format), encoderId, id), SUCCESS);
        EXPECT_EQ(graph.setRecordCallback(id, onEvent, this), SUCCESS);
        return id;
    }
    void remove(int recordId) { EXPECT_EQ(graph.removeRecord(recordId), SUCCESS); }

    static void onEvent(int, QvxRecordEvent event, void* user)
    {
        auto* const self = static_cast<Outputs*>(user);
        std::lock_guard lock(self->eventsLock);
        self->events.push_back(event);
    }
    bool received(QvxRecordEvent event)
    {
        std::lock_guard lock(eventsLock);
        return std::find(events.begin(), events.end(), event) != events.end();
    }

    Folder folder;
    std::mutex eventsLock;
    std::vector<QvxRecordEvent> events;
    QvxGraph graph{feature()}; // last: it reports events until it is destroyed
};

// Changes or drops the buffers that enter one of the graph's tees.
class Tamper {
public:
    using Change = std::function<bool(GstBuffer*&)>; // returns false to drop the buffer

    Tamper(GstElement* tee, Change change)
        : mChange(std::move(change)), mPad(gst_element_get_static_pad(tee, "sink"))
    {
        const auto probe = [](GstPad*, GstPadProbeInfo* info, gpointer data) {
            const vc::tsan::Acquired<Tamper> self(data);
            auto* buffer = GST_PAD_PROBE_INFO_BUFFER(info);
            const bool keep = self->mChange(buffer);
            GST_PAD_PROBE_INFO_DATA(info) = buffer;
            return keep ? GST_PAD_PROBE_OK : GST_PAD_PROBE_DROP;
        };
        const auto onRemoved = [](gpointer self) { static_cast<Tamper*>(self)->mRemoved = true; };
        mProbe = gst_pad_add_probe(mPad.get(), GST_PAD_PROBE_TYPE_BUFFER, probe, vc::tsan::release(this),
                                   onRemoved);
    }
    ~Tamper()
    {
        gst_pad_remove_probe(mPad.get(), mProbe);
        EXPECT_TRUE(eventually([this] { return mRemoved.load(); })); // the probe may still be running
        vc::tsan::acquire(this);
    }

private:
    const Change mChange;
    const GstPtr<GstPad> mPad;
    std::atomic<bool> mRemoved = false;
    gulong mProbe;
};

inline bool lose(GstBuffer*&)
{
    return false;
}

// Replaces the frame with noise, which no encoder can compress.
inline bool noise(GstBuffer*& buffer)
{
    buffer = gst_buffer_make_writable(buffer);
    const BufferMap map(buffer, GST_MAP_WRITE);
    std::generate_n(map.data<guint32>(), map.size() / 4, g_random_int);
    return true;
}

} // namespace tests
