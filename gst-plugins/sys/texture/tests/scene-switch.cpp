// Scene switches on simulated time, so that a busy machine changes nothing. Two compositors show one camera.
// The consumer of their frames sets the clock to the moment at which the next frame can be mixed, and
// delivers what the camera has sent by then.
#include "platform/gst/ptr.h"
#include <algorithm>
#include <future>
#include <gst/check/gstharness.h>
#include <gtest/gtest.h>
#include <utility>
#include <vector>

namespace {

constexpr int outputRate = 60, slotCount = 30, switchAfter = 10;
constexpr GstClockTime slotDuration = GST_SECOND / outputRate;
constexpr gint64 everyFrame = 0, noFrames = -1; // of "frame-interval"

GstClockTime startOf(int index, int rate)
{
    return gst_util_uint64_scale_int(GST_SECOND, index, rate);
}

struct Camera {
    int rate;
    GstClockTime delay; // from the end of a frame to its arrival
    GstClockTime phase; // the start of its first frame

    GstClockTime arrivalOf(int frame) const { return phase + startOf(frame + 1, rate) + delay; }
    int nearestTo(int slot) const
    {
        const GstClockTime latest = startOf(slot, outputRate) + slotDuration / 2;
        return int(gst_util_uint64_scale(latest - phase, guint64(rate), GST_SECOND));
    }
};

class Studio {
public:
    // The switch comes after this part of the time between two frames of the output.
    Studio(const Camera& camera, double moment) : camera_(camera), moment_(moment)
    {
        const std::string caps = "video/x-raw(memory:D3D11Memory),format=BGRA,width=16,height=16,framerate=";
        for (GstHarness*& scene : scenes_) {
            const GstPtr<GstElement> mixer(gst_element_factory_make("qvxlivecompositor", nullptr));
            g_object_set(mixer.get(), "frame-interval", noFrames, nullptr);
            scene = gst_harness_new_with_element(mixer.get(), "sink_%u", "src");
            gst_harness_set_upstream_latency(scene, startOf(1, camera.rate) + camera.delay);
            gst_harness_set_sink_caps_str(scene, (caps + std::to_string(outputRate) + "/1").c_str());
            gst_harness_set_src_caps_str(scene, (caps + std::to_string(camera.rate) + "/1").c_str());
            const auto take = [](GstPad*, GstPadProbeInfo* info, gpointer studio) {
                static_cast<Studio*>(studio)->take(GST_PAD_PROBE_INFO_BUFFER(info));
                return GST_PAD_PROBE_DROP;
            };
            gst_pad_add_probe(scene->sinkpad, GST_PAD_PROBE_TYPE_BUFFER, take, this, nullptr);
        }
        advanceTo(camera.arrivalOf(camera.rate));
        show(scenes_[0]);
    }
    ~Studio()
    {
        for (GstHarness* scene : scenes_) gst_harness_teardown(scene);
    }

    using Shown = std::pair<int /* slot */, int /* frame */>;
    std::vector<Shown> watch() { return done_.get_future().get(); }

private:
    void advanceTo(GstClockTime time)
    {
        now_ = time;
        for (GstHarness* scene : scenes_) gst_harness_set_time(scene, now_);
        while (camera_.arrivalOf(newest_ + 1) <= now_) {
            ++newest_;
            if (onAir_) deliverNewest();
        }
    }

    void deliverNewest()
    {
        const std::vector<uint32_t> pixels(16 * 16, 0xff000000 | uint32_t(newest_));
        GstBuffer* const buffer = gst_buffer_new_memdup(pixels.data(), pixels.size() * sizeof pixels[0]);
        GST_BUFFER_PTS(buffer) = camera_.phase + startOf(newest_, camera_.rate);
        gst_harness_push(onAir_, buffer);
    }

    // A scene that is off air receives no frames, and begins with the newest.
    void show(GstHarness* scene)
    {
        if (onAir_) g_object_set(onAir_->element, "frame-interval", noFrames, nullptr);
        onAir_ = scene;
        deliverNewest();
        g_object_set(onAir_->element, "frame-interval", everyFrame, nullptr);
    }

    // Called on the mixing thread of the scene on air.
    void take(GstBuffer* buffer)
    {
        if (shown_.size() == slotCount) return;
        const int slot = int(gst_util_uint64_scale_round(GST_BUFFER_PTS(buffer), outputRate, GST_SECOND));
        const bool isNew = shown_.empty() || slot > shown_.back().first; // else the other scene has filled it
        if (isNew)
            shown_.push_back({slot, int(*BufferMap(buffer, GST_MAP_READ).data<uint32_t>() & 0xffffff)});
        if (shown_.size() == slotCount) return done_.set_value(shown_);

        const GstClockTime next = std::max({now_, startOf(slot + 1, outputRate) + slotDuration / 2,
                                            camera_.arrivalOf(camera_.nearestTo(slot + 1))});
        if (!isNew || shown_.size() != switchAfter) return advanceTo(next);
        advanceTo(now_ + GstClockTime(double(next - now_) * moment_));
        show(scenes_[1]);
    }

    const Camera camera_;
    const double moment_;
    GstHarness* scenes_[2] = {};
    GstHarness* onAir_ = nullptr;
    GstClockTime now_ = 0;
    int newest_ = -1; // of the frames that the camera has sent
    std::vector<Shown> shown_;
    std::promise<std::vector<Shown>> done_;
};

} // namespace

// A capture card is late by several frames if as many threads decode its video.
TEST(SceneSwitch, NeitherRepeatsNorSkipsFrames)
{
    gst_init(nullptr, nullptr);
    for (const int rate : {10, 30, 60})
        for (const GstClockTime delay : {2, 20, 100})
            for (const int eighths : {1, 3, 5, 7})
                for (const double moment : {0., 0.5, 1.}) {
                    const Camera camera{rate, delay * GST_MSECOND, eighths * slotDuration / 8};
                    const auto shown = Studio(camera, moment).watch();
                    for (std::size_t i = switchAfter; i < slotCount; ++i) {
                        const int slot = shown[i - 1].first + 1;
                        ASSERT_EQ(shown[i], Studio::Shown(slot, camera.nearestTo(slot)))
                            << rate << " fps, " << delay << " ms late, at " << eighths
                            << "/8 of a slot, switched at " << moment << ": " << i - switchAfter
                            << " frames after the switch";
                    }
                }
}
