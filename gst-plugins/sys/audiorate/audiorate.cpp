// qvxaudiorate: live sound that a device counts with its own clock gets times without gaps on the clock of
// the pipeline, and is stretched or shortened a little to keep them.
//
//   gst-launch-1.0 audiotestsrc is-live=true num-buffers=100 ! audio/x-raw,format=F32LE ! qvxaudiorate !
//   fakesink
#include "dsp/steadyrate/steadyrate.h"
#include "vc-config.h"
#include <algorithm>
#include <gst/audio/audio.h>
#include <gst/base/gstbasetransform.h>
#include <utility>

namespace {

struct AudioRate {
    GstBaseTransform parent;
    SteadyRate* rate; // once the format is known
};
struct AudioRateClass {
    GstBaseTransformClass parent;
};

G_DEFINE_TYPE(AudioRate, vc_audio_rate, GST_TYPE_BASE_TRANSFORM)

constexpr char caps[] = "audio/x-raw, format=F32LE, layout=interleaved, rate=[1, MAX], channels=[1, MAX]";
GstStaticPadTemplate sinkTemplate =
    GST_STATIC_PAD_TEMPLATE("sink", GST_PAD_SINK, GST_PAD_ALWAYS, GST_STATIC_CAPS(caps));
GstStaticPadTemplate srcTemplate =
    GST_STATIC_PAD_TEMPLATE("src", GST_PAD_SRC, GST_PAD_ALWAYS, GST_STATIC_CAPS(caps));

// Not the time that the device gave it: what came later than that (a decoder holds back a frame or two) would
// be too late for a mixer.
gint64 arrivalTime(GstBaseTransform* transform)
{
    GstElement* const element = GST_ELEMENT(transform);
    GstClock* const clock = gst_element_get_clock(element);
    if (!clock) return 0;
    const gint64 now = gint64(gst_clock_get_time(clock) - gst_element_get_base_time(element));
    gst_object_unref(clock);
    return std::max(now, gint64{0});
}

GstFlowReturn retime(GstBaseTransform* transform, GstBuffer* in, GstBuffer** out)
{
    SteadyRate& rate = *reinterpret_cast<AudioRate*>(transform)->rate;
    GstMapInfo bytes;
    if (!gst_buffer_map(in, &bytes, GST_MAP_READ)) return GST_FLOW_ERROR;
    const auto sound = rate.process({reinterpret_cast<const float*>(bytes.data), bytes.size / sizeof(float)},
                                    arrivalTime(transform));
    gst_buffer_unmap(in, &bytes);
    *out = nullptr;
    if (sound.samples.empty()) return GST_BASE_TRANSFORM_FLOW_DROPPED;
    *out = gst_buffer_new_memdup(sound.samples.data(), sound.samples.size_bytes());
    GST_BUFFER_PTS(*out) = GstClockTime(sound.time);
    if (sound.jumped) GST_BUFFER_FLAG_SET(*out, GST_BUFFER_FLAG_DISCONT);
    return GST_FLOW_OK;
}

GstFlowReturn keepSound(GstBaseTransform*, GstBuffer*)
{
    return GST_FLOW_OK;
}

gboolean setCaps(GstBaseTransform* transform, GstCaps* in, GstCaps*)
{
    GstAudioInfo info;
    if (!gst_audio_info_from_caps(&info, in)) return FALSE;
    SteadyRate*& rate = reinterpret_cast<AudioRate*>(transform)->rate;
    delete rate;
    rate = new SteadyRate(info.rate, info.channels);
    return TRUE;
}

gboolean forget(GstBaseTransform* transform)
{
    delete std::exchange(reinterpret_cast<AudioRate*>(transform)->rate, nullptr);
    return TRUE;
}

void vc_audio_rate_init(AudioRate*) {}

void vc_audio_rate_class_init(AudioRateClass* type)
{
    auto* const element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, &sinkTemplate);
    gst_element_class_add_static_pad_template(element, &srcTemplate);
    gst_element_class_set_static_metadata(element, "Live audio rate", "Filter/Effect/Audio",
                                          "Keeps live sound on the clock of the pipeline", "Quorvane");
    type->parent.prepare_output_buffer = retime;
    type->parent.transform_ip = keepSound;
    type->parent.set_caps = setCaps;
    type->parent.stop = forget;
}

gboolean start(GstPlugin* plugin)
{
    return gst_element_register(plugin, "qvxaudiorate", GST_RANK_NONE, vc_audio_rate_get_type());
}

} // namespace

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, qvxaudiorate,
                  "Keeps live sound on the clock of the pipeline", start, VC_VERSION, VC_GST_LICENSE,
                  "Vireocast", "https://vireocast.invalid/")
