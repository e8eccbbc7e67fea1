#include "gst-plugins/src/qvxaudioaec/loopback.h"
#include "platform/devices/sound.h"
#include "platform/gst/ptr.h"
#include <algorithm>
#include <string>

constexpr size_t block = 480, most = 10 * block; // 100 ms
constexpr size_t jitter = 240;                   // 5 ms

// The latency is 1024 frames, for the reasons that SoundCapture::fragment gives.
Loopback::Loopback()
    : pipeline_(gst_parse_launch("pulsesrc name=start buffer-time=100000 latency-time=21334 ! audioconvert ! "
                                 "audio/x-raw,format=F32LE,rate=48000,channels=1 ! fakesink name=end",
                                 nullptr))
{
    if (!pipeline_) return; // GStreamer has no pulsesrc
    // Otherwise the wake-up message could be lost between two attempts.
    g_object_set(pipeline_, "auto-flush-bus", FALSE, nullptr);
    const GstPtr<GstElement> end(gst_bin_get_by_name(GST_BIN(pipeline_), "end"));
    const GstPtr<GstPad> pad(gst_element_get_static_pad(end.get(), "sink"));
    const auto arrived = [](GstPad*, GstPadProbeInfo* info, gpointer self) {
        GstMapInfo map;
        if (gst_buffer_map(GST_PAD_PROBE_INFO_BUFFER(info), &map, GST_MAP_READ)) {
            static_cast<Loopback*>(self)->add(
                {reinterpret_cast<const float*>(map.data), map.size / sizeof(float)});
            gst_buffer_unmap(GST_PAD_PROBE_INFO_BUFFER(info), &map);
        }
        return GST_PAD_PROBE_OK;
    };
    gst_pad_add_probe(pad.get(), GST_PAD_PROBE_TYPE_BUFFER, arrived, this, nullptr);
    thread_ = std::thread([this] { record(); });
}

Loopback::~Loopback()
{
    if (!pipeline_) return;
    ending_ = true;
    gst_element_post_message(
        pipeline_, gst_message_new_application(GST_OBJECT(pipeline_), gst_structure_new_empty("end")));
    thread_.join();
    // A queued message holds a reference to the pipeline, and with it the bus and its descriptors.
    gst_bus_set_flushing(GstPtr<GstBus>(gst_element_get_bus(pipeline_)).get(), TRUE);
    gst_object_unref(pipeline_);
}

static std::string defaultSpeaker()
{
    const auto output = vc::devices::SoundServer::instance().defaultOutput();
    return output ? output->name : "";
}

void Loopback::record()
{
    const GstPtr<GstElement> source(gst_bin_get_by_name(GST_BIN(pipeline_), "start"));
    const GstPtr<GstBus> bus(gst_element_get_bus(pipeline_));
    // Returns false on time-out.
    const auto wait = [&](int types) {
        // A pipeline that has never run drops messages, hence the flag.
        if (ending_) return true;
        const GstPtr<GstMessage> message(gst_bus_timed_pop_filtered(
            bus.get(), GST_SECOND / 4, GstMessageType(types | GST_MESSAGE_APPLICATION)));
        return message.get() != nullptr;
    };
    while (!ending_) {
        // The server would keep the stream on the old sink when the default output changes.
        if (const std::string speaker = defaultSpeaker(); !speaker.empty()) {
            g_object_set(source.get(), "device", (speaker + ".monitor").c_str(), nullptr);
            gst_element_set_state(pipeline_, GST_STATE_PLAYING);
            while (!wait(GST_MESSAGE_ERROR | GST_MESSAGE_EOS) && defaultSpeaker() == speaker) {
            }
            gst_element_set_state(pipeline_, GST_STATE_NULL);
            if (defaultSpeaker() != speaker) continue;
        }
        wait(0);
    }
}

void Loopback::add(std::span<const float> samples)
{
    std::lock_guard lock(mutex_);
    if (!running_) return;
    waiting_.insert(waiting_.end(), samples.begin(), samples.end());
    if (waiting_.size() <= most) return;
    waiting_.clear();
    running_ = false;
}

// Whenever the delay of the reference changes, the canceller must adapt, and meanwhile the guest hears the
// echo. With a long delay, a fast echo precedes its reference and cannot be cancelled at all. So the delay
// grows only when a block is incomplete, by what it lacks and some jitter. The server delivers both the
// reference and the microphone a few blocks at a time, so the delay that suffices depends on which comes
// first.
void Loopback::take(std::span<float> sound)
{
    std::lock_guard lock(mutex_);
    running_ = true;
    if (waiting_.size() < sound.size())
        waiting_.insert(waiting_.begin(), sound.size() - waiting_.size() + jitter, 0);
    std::copy_n(waiting_.begin(), sound.size(), sound.begin());
    waiting_.erase(waiting_.begin(), waiting_.begin() + long(sound.size()));

    // The speaker's clock may be faster.
    spare_ = std::min(spare_, waiting_.size());
    if (++taken_ < 1000) return;
    if (spare_ > 2 * block) waiting_.erase(waiting_.begin(), waiting_.begin() + long(spare_ - block));
    spare_ = waiting_.size();
    taken_ = 0;
}
