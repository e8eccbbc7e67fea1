// qvxp010src: captures P010, the 10-bit format of HDR signals, from a V4L2 device. It stands in for v4l2src,
// which does not know that format in GStreamer 1.22. Downstream caps select the size and rate.
//
//   gst-launch-1.0 qvxp010src device=/dev/video0 num-buffers=30 ! video/x-raw,width=1920 ! fakesink
#include "platform/devices/v4l2stream.h"
#include "platform/gst/ptr.h"
#include "vc-config.h"
#include <gst/base/gstpushsrc.h>
#include <gst/video/video.h>
#include <mutex>
#include <system_error>

namespace {

using vc::devices::P010Stream;

struct State {
    std::mutex lock; // only the streaming thread replaces `stream`, so it reads it without the lock
    std::string device = "/dev/video0";
    std::unique_ptr<P010Stream> stream;
    bool interrupted = false;
    GstClockTime frameTime = 0;

    std::string node()
    {
        const std::lock_guard guard(lock);
        return device;
    }
    void replace(std::unique_ptr<P010Stream> next, GstClockTime nextFrameTime = 0)
    {
        const std::lock_guard guard(lock);
        stream.swap(next);
        frameTime = nextFrameTime;
        if (stream) stream->interrupt(interrupted);
    }
};

struct P010Src {
    GstPushSrc parent;
    State* state;
};
struct P010SrcClass {
    GstPushSrcClass parent;
};

G_DEFINE_TYPE(P010Src, vc_p010_src, GST_TYPE_PUSH_SRC)

GstStaticPadTemplate srcTemplate = GST_STATIC_PAD_TEMPLATE("src", GST_PAD_SRC, GST_PAD_ALWAYS,
                                                           GST_STATIC_CAPS(GST_VIDEO_CAPS_MAKE("P010_10LE")));

State& stateOf(void* object)
{
    return *static_cast<P010Src*>(object)->state;
}

GstCaps* getCaps(GstBaseSrc* source, GstCaps* filter)
{
    GstPtr<GstCaps> caps(gst_caps_new_empty());
    for (const auto& mode : vc::devices::listP010Modes(stateOf(source).node()))
        for (const auto& rate : mode.rates)
            gst_caps_append_structure(
                caps.get(),
                gst_structure_new("video/x-raw", "format", G_TYPE_STRING, "P010_10LE", "width", G_TYPE_INT,
                                  int(mode.width), "height", G_TYPE_INT, int(mode.height), "framerate",
                                  GST_TYPE_FRACTION, int(rate.numerator), int(rate.denominator),
                                  "pixel-aspect-ratio", GST_TYPE_FRACTION, 1, 1, nullptr));
    // Without a device the template applies, so that the failure is reported when the stream starts.
    if (gst_caps_is_empty(caps.get())) caps.reset(gst_static_pad_template_get_caps(&srcTemplate));
    return filter ? gst_caps_intersect_full(filter, caps.get(), GST_CAPS_INTERSECT_FIRST) : caps.release();
}

gboolean setCaps(GstBaseSrc* source, GstCaps* caps)
try {
    GstVideoInfo info;
    if (!gst_video_info_from_caps(&info, caps) || info.fps_n <= 0) return FALSE;
    State& state = stateOf(source);
    state.replace(nullptr); // a device streams to one reader only
    state.replace(
        std::make_unique<P010Stream>(state.node(), info.width, info.height,
                                     vc::devices::FrameRate{unsigned(info.fps_n), unsigned(info.fps_d)}),
        gst_util_uint64_scale_int(GST_SECOND, info.fps_d, info.fps_n));
    gst_element_post_message(GST_ELEMENT(source), gst_message_new_latency(GST_OBJECT(source)));
    return TRUE;
} catch (const std::system_error& error) {
    GST_ELEMENT_ERROR(source, RESOURCE, SETTINGS, ("%s", error.what()), (nullptr));
    return FALSE;
}

// Always a pool of our own: frames are written without row padding.
gboolean decideAllocation(GstBaseSrc*, GstQuery* query)
{
    GstCaps* caps = nullptr;
    gst_query_parse_allocation(query, &caps, nullptr);
    GstVideoInfo info;
    if (!caps || !gst_video_info_from_caps(&info, caps)) return FALSE;
    const GstPtr<GstBufferPool> pool(gst_video_buffer_pool_new());
    GstStructure* const config = gst_buffer_pool_get_config(pool.get());
    gst_buffer_pool_config_set_params(config, caps, guint(info.size), 0, 0);
    while (gst_query_get_n_allocation_pools(query)) gst_query_remove_nth_allocation_pool(query, 0);
    gst_query_add_allocation_pool(query, pool.get(), guint(info.size), 0, 0);
    return gst_buffer_pool_set_config(pool.get(), config);
}

GstFlowReturn fill(GstPushSrc* source, GstBuffer* buffer)
try {
    State& state = stateOf(source);
    const BufferMap frame(buffer, GST_MAP_WRITE);
    if (!state.stream || !frame) return GST_FLOW_NOT_NEGOTIATED;
    const auto age = state.stream->read({frame.data(), frame.size()});
    if (!age) return GST_FLOW_FLUSHING;
    const GstClockTime now = gst_element_get_current_running_time(GST_ELEMENT(source));
    if (GST_CLOCK_TIME_IS_VALID(now))
        GST_BUFFER_PTS(buffer) = now - std::min<GstClockTime>(now, age->count());
    GST_BUFFER_DURATION(buffer) = state.frameTime;
    return GST_FLOW_OK;
} catch (const std::system_error& error) {
    GST_ELEMENT_ERROR(source, RESOURCE, READ, ("%s", error.what()), (nullptr));
    return GST_FLOW_ERROR;
}

gboolean query(GstBaseSrc* source, GstQuery* query)
{
    if (GST_QUERY_TYPE(query) != GST_QUERY_LATENCY)
        return GST_BASE_SRC_CLASS(vc_p010_src_parent_class)->query(source, query);
    State& state = stateOf(source);
    const std::lock_guard guard(state.lock);
    gst_query_set_latency(query, TRUE, state.frameTime, GST_CLOCK_TIME_NONE);
    return TRUE;
}

template <bool on>
gboolean interrupt(GstBaseSrc* source)
{
    State& state = stateOf(source);
    const std::lock_guard guard(state.lock);
    state.interrupted = on;
    if (state.stream) state.stream->interrupt(on);
    return TRUE;
}

void vc_p010_src_init(P010Src* self)
{
    self->state = new State;
    gst_base_src_set_live(GST_BASE_SRC(self), TRUE);
    gst_base_src_set_format(GST_BASE_SRC(self), GST_FORMAT_TIME);
}

void vc_p010_src_class_init(P010SrcClass* type)
{
    auto* const object = G_OBJECT_CLASS(type);
    object->finalize = [](GObject* self) {
        delete &stateOf(self);
        G_OBJECT_CLASS(vc_p010_src_parent_class)->finalize(self);
    };
    object->set_property = [](GObject* self, guint, const GValue* value, GParamSpec*) {
        const std::lock_guard guard(stateOf(self).lock);
        stateOf(self).device = g_value_get_string(value) ? g_value_get_string(value) : "";
    };
    object->get_property = [](GObject* self, guint, GValue* value, GParamSpec*) {
        g_value_set_string(value, stateOf(self).node().c_str());
    };
    g_object_class_install_property(
        object, 1,
        g_param_spec_string("device", "Device", "The capture node", "/dev/video0",
                            GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS)));

    auto* const element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, &srcTemplate);
    gst_element_class_set_static_metadata(element, "P010 capture source", "Source/Video",
                                          "Captures 10-bit video from a V4L2 device", "Quorvane");
    auto* const source = GST_BASE_SRC_CLASS(type);
    source->get_caps = getCaps;
    source->set_caps = setCaps;
    source->decide_allocation = decideAllocation;
    source->query = query;
    source->unlock = interrupt<true>;
    source->unlock_stop = interrupt<false>;
    source->stop = [](GstBaseSrc* self) -> gboolean {
        stateOf(self).replace(nullptr);
        return TRUE;
    };
    type->parent.fill = fill;
}

gboolean registerPlugin(GstPlugin* plugin)
{
    return gst_element_register(plugin, "qvxp010src", GST_RANK_NONE, vc_p010_src_get_type());
}

} // namespace

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, qvxp010src, "Captures P010 from V4L2 devices",
                  registerPlugin, VC_VERSION, VC_GST_LICENSE, "Vireocast", "https://vireocast.invalid/")
