// qvxaudiorate: gives live audio from a device with its own clock continuous timestamps on the pipeline's
// clock, and resamples it slightly to stay on them.
//
//   gst-launch-1.0 audiotestsrc is-live=true num-buffers=100 ! audio/x-raw,format=F32LE ! qvxaudiorate !
//   fakesink
#include "dsp/steadyrate/steadyrate.h"
#include "platform/gst/ptr.h"
#include "vc-config.h"
#include <algorithm>
#include <gst/audio/audio.h>
#include <gst/base/gstbasetransform.h>
#include <memory>

namespace {

struct AudioRate {
    GstBaseTransform parent;
    std::unique_ptr<SteadyRate> rate; // null without caps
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

constexpr gint64 capturePeriod = 10 * GST_MSECOND;

// The device's timestamps are used only for what a speaker has yet to play. A decoder holds back a frame or
// two, and its output would then be too late for a mixer. A buffer can only arrive after its last sample, so
// its first one is a period older.
gint64 arrivalTime(GstBaseTransform* transform, const GstBuffer* buffer)
{
    GstElement* const element = GST_ELEMENT(transform);
    const GstPtr<GstClock> clock(gst_element_get_clock(element));
    if (!clock) return 0;
    const gint64 now = gint64(gst_clock_get_time(clock.get()) - gst_element_get_base_time(element));
    const gint64 stamp = GST_BUFFER_PTS_IS_VALID(buffer) ? gint64(GST_BUFFER_PTS(buffer)) : 0;
    return std::max({now - capturePeriod, stamp, gint64{0}});
}

GstFlowReturn retime(GstBaseTransform* transform, GstBuffer* in, GstBuffer** out)
{
    SteadyRate& rate = *reinterpret_cast<AudioRate*>(transform)->rate;
    const BufferMap input(in, GST_MAP_READ);
    if (!input) return GST_FLOW_ERROR;
    const auto audio =
        rate.process({input.data<const float>(), input.size() / sizeof(float)}, arrivalTime(transform, in));
    *out = nullptr;
    if (audio.samples.empty()) return GST_BASE_TRANSFORM_FLOW_DROPPED;
    *out = gst_buffer_new_memdup(audio.samples.data(), audio.samples.size_bytes());
    GST_BUFFER_PTS(*out) = GstClockTime(audio.time);
    if (audio.jumped) GST_BUFFER_FLAG_SET(*out, GST_BUFFER_FLAG_DISCONT);
    return GST_FLOW_OK;
}

GstFlowReturn keepBuffer(GstBaseTransform*, GstBuffer*)
{
    return GST_FLOW_OK;
}

gboolean setCaps(GstBaseTransform* transform, GstCaps* in, GstCaps*)
{
    GstAudioInfo info;
    if (!gst_audio_info_from_caps(&info, in)) return FALSE;
    reinterpret_cast<AudioRate*>(transform)->rate = std::make_unique<SteadyRate>(info.rate, info.channels);
    return TRUE;
}

gboolean stop(GstBaseTransform* transform)
{
    reinterpret_cast<AudioRate*>(transform)->rate.reset();
    return TRUE;
}

void vc_audio_rate_init(AudioRate* self)
{
    std::construct_at(&self->rate);
}

void vc_audio_rate_class_init(AudioRateClass* type)
{
    auto* const element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, &sinkTemplate);
    gst_element_class_add_static_pad_template(element, &srcTemplate);
    gst_element_class_set_static_metadata(element, "Live audio rate", "Filter/Effect/Audio",
                                          "Keeps live sound on the clock of the pipeline", "Quorvane");
    type->parent.prepare_output_buffer = retime;
    type->parent.transform_ip = keepBuffer;
    type->parent.set_caps = setCaps;
    type->parent.stop = stop;
}

gboolean start(GstPlugin* plugin)
{
    return gst_element_register(plugin, "qvxaudiorate", GST_RANK_NONE, vc_audio_rate_get_type());
}

} // namespace

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, qvxaudiorate,
                  "Keeps live sound on the clock of the pipeline", start, VC_VERSION, VC_GST_LICENSE,
                  "Vireocast", "https://vireocast.invalid/")
