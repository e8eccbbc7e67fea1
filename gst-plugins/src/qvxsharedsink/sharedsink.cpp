#include "sharedsink.h"
#include "filters/framelayout.h"
#include "platform/gst/ptr.h"
#include <bit>
#include <cerrno>
#include <emmintrin.h>
#include <gst/base/gstbasesink.h>
#include <gst/video/video.h>

GST_DEBUG_CATEGORY_STATIC(shared_sink_debug);
#define GST_CAT_DEFAULT shared_sink_debug

namespace vc::elements {
namespace {

using virtualcamera::FrameLayout;

enum Property { Silent = 1, SharedName };

struct State {
    std::mutex mutex; // guards the properties
    bool silent = false;
    std::optional<std::string> name;

    GstVideoInfo info;
    FrameLayout layout;
    SharedMemoryWriter writer;
};

struct SharedSink {
    GstBaseSink parent;
    State* state;
};

GObjectClass* parentClass = nullptr;

State& stateOf(void* sink)
{
    return *static_cast<SharedSink*>(sink)->state;
}

SharedMemoryVideoHeader headerOf(const GstVideoInfo& info)
{
    SharedMemoryVideoHeader header{.width = info.width, .height = info.height};
    if (info.fps_n > 0) header.frameInterval = int64_t(10'000'000) * info.fps_d / info.fps_n;
    if (GST_VIDEO_INFO_FORMAT(&info) == GST_VIDEO_FORMAT_YUY2) header.format = SharedVideoFormat::YUY2;
    if (GST_VIDEO_INFO_FORMAT(&info) == GST_VIDEO_FORMAT_NV12) header.format = SharedVideoFormat::NV12;
    header.capacity = uint32_t(FrameLayout::of(header).size());
    return header;
}

// Ordinary stores would have to fetch each line of the slot back from the caches of all readers.
void copyUncached(std::byte* to, const std::byte* from, size_t bytes)
{
    size_t at = std::min(bytes, -reinterpret_cast<uintptr_t>(to) % 16);
    std::memcpy(to, from, at);
    for (; at + 64 <= bytes; at += 64) {
        const auto* in = reinterpret_cast<const __m128i*>(from + at);
        auto* out = reinterpret_cast<__m128i*>(to + at);
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) _mm_stream_si128(out + i, _mm_loadu_si128(in + i));
    }
    std::memcpy(to + at, from + at, bytes - at);
}

void copyPixels(GstVideoFormat format, const std::byte* from, std::byte* to, size_t bytes)
{
    if (format != GST_VIDEO_FORMAT_RGBA && format != GST_VIDEO_FORMAT_ARGB) {
        copyUncached(to, from, bytes);
        return;
    }
    const int rotation = format == GST_VIDEO_FORMAT_RGBA ? 8 : 0;
    for (size_t at = 0; at < bytes; at += 4) {
        uint32_t pixel;
        std::memcpy(&pixel, from + at, 4);
        pixel = std::rotr(__builtin_bswap32(pixel), rotation);
        std::memcpy(to + at, &pixel, 4);
    }
}

void copyFrame(const GstVideoFrame& frame, const FrameLayout& layout, std::byte* to)
{
    const GstVideoFormat format = GST_VIDEO_FRAME_FORMAT(&frame);
    for (unsigned plane = 0; plane < GST_VIDEO_FRAME_N_PLANES(&frame); ++plane) {
        const auto* from = static_cast<const std::byte*>(frame.data[plane]);
        const size_t stride = frame.info.stride[plane], rows = layout.rows[plane];
        if (stride == layout.stride)
            copyPixels(format, from, to, stride * rows);
        else
            for (size_t y = 0; y < rows; ++y)
                copyPixels(format, from + y * stride, to + y * layout.stride, layout.stride);
        to += layout.stride * rows;
    }
    _mm_sfence(); // streaming stores are not ordered before the one that publishes the frame
}

gboolean setCaps(GstBaseSink* sink, GstCaps* caps)
{
    State& state = stateOf(sink);
    state.writer.close();
    if (!gst_video_info_from_caps(&state.info, caps) || headerOf(state.info).capacity == 0) {
        GST_WARNING_OBJECT(sink, "could not parse caps");
        return FALSE;
    }
    const SharedMemoryVideoHeader header = headerOf(state.info);
    state.layout = FrameLayout::of(header);
    std::unique_lock lock(state.mutex);
    const std::string name = state.name.value_or(std::string(defaultVideoChannel));
    lock.unlock();
    GST_INFO_OBJECT(sink, "Publishing %" GST_PTR_FORMAT " as %s", caps, name.c_str());
    if (state.writer.open(name, header)) return TRUE;

    if (const int error = errno; error == EBUSY)
        GST_ELEMENT_ERROR(sink, RESOURCE, BUSY, ("Another sink already writes to %s", name.c_str()),
                          (nullptr));
    else
        GST_ELEMENT_ERROR(sink, RESOURCE, OPEN_WRITE, ("Cannot open %s", name.c_str()),
                          ("%s", g_strerror(error)));
    return FALSE;
}

GstFlowReturn render(GstBaseSink* sink, GstBuffer* buffer)
{
    State& state = stateOf(sink);
    if (!state.writer.isOpen()) return GST_FLOW_NOT_NEGOTIATED;
    GstVideoFrame frame;
    if (gst_buffer_get_size(buffer) < state.layout.size() ||
        !gst_video_frame_map(&frame, &state.info, buffer, GST_MAP_READ)) {
        GST_ELEMENT_ERROR(sink, STREAM, FORMAT, ("A frame does not match its caps"), (nullptr));
        return GST_FLOW_ERROR;
    }
    const auto ticks = [](GstClockTime time) {
        return GST_CLOCK_TIME_IS_VALID(time) ? int64_t(time / 100) : 0;
    };
    const int64_t start = ticks(buffer->pts);
    state.writer.publish(start, start + ticks(buffer->duration), state.layout.size(),
                         [&](std::byte* to) { copyFrame(frame, state.layout, to); });
    gst_video_frame_unmap(&frame);
    return GST_FLOW_OK;
}

void setProperty(GObject* sink, guint id, const GValue* value, GParamSpec* spec)
{
    State& state = stateOf(sink);
    const std::lock_guard lock(state.mutex);
    if (id == Silent)
        state.silent = g_value_get_boolean(value);
    else if (id != SharedName)
        G_OBJECT_WARN_INVALID_PROPERTY_ID(sink, id, spec);
    else if (const char* name = g_value_get_string(value))
        state.name = name;
    else
        GST_WARNING_OBJECT(sink, "host property cannot be NULL");
}

void getProperty(GObject* sink, guint id, GValue* value, GParamSpec* spec)
{
    State& state = stateOf(sink);
    const std::lock_guard lock(state.mutex);
    if (id == Silent)
        g_value_set_boolean(value, state.silent);
    else if (id == SharedName)
        g_value_set_string(value, state.name ? state.name->c_str() : nullptr);
    else
        G_OBJECT_WARN_INVALID_PROPERTY_ID(sink, id, spec);
}

void initClass(void* sinkClass, void* data)
{
    const auto& type = *static_cast<const SharedSinkType*>(data);
    parentClass = G_OBJECT_CLASS(g_type_class_peek_parent(sinkClass));

    auto* object = G_OBJECT_CLASS(sinkClass);
    object->set_property = setProperty;
    object->get_property = getProperty;
    object->finalize = [](GObject* sink) {
        delete &stateOf(sink);
        parentClass->finalize(sink);
    };
    constexpr auto flags = GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS);
    g_object_class_install_property(
        object, Silent, g_param_spec_boolean("silent", "Silent", "Produce verbose output ?", FALSE, flags));
    g_object_class_install_property(object, SharedName,
                                    g_param_spec_string("sharedname", "sharedname",
                                                        "the name to open shared memory",
                                                        "Local\\QVXVideoSinkMutex", flags));

    auto* element = GST_ELEMENT_CLASS(sinkClass);
    const GstPtr<GstCaps> caps(gst_caps_from_string(type.caps));
    GST_MINI_OBJECT_FLAG_SET(caps.get(), GST_MINI_OBJECT_FLAG_MAY_BE_LEAKED);
    gst_element_class_add_pad_template(
        element, gst_pad_template_new("sink", GST_PAD_SINK, GST_PAD_ALWAYS, caps.get()));
    gst_element_class_set_static_metadata(element, type.longName, "qvx/plugin", type.description, "Quorvane");

    auto* base = GST_BASE_SINK_CLASS(sinkClass);
    base->set_caps = setCaps;
    base->render = render;
    base->stop = [](GstBaseSink* sink) -> gboolean {
        stateOf(sink).writer.close();
        return TRUE;
    };
}

} // namespace

bool registerSharedSink(GstPlugin* plugin, const SharedSinkType& type)
{
    GST_DEBUG_CATEGORY_INIT(shared_sink_debug, type.factory, 0, "Shared sink");
    const GTypeInfo info{.class_size = sizeof(GstBaseSinkClass),
                         .class_init = initClass,
                         .class_data = &type,
                         .instance_size = sizeof(SharedSink),
                         .instance_init = [](GTypeInstance* sink, void*) {
                             reinterpret_cast<SharedSink*>(sink)->state = new State;
                         }};
    return gst_element_register(
        plugin, type.factory, GST_RANK_NONE,
        g_type_register_static(GST_TYPE_BASE_SINK, type.typeName, &info, GTypeFlags(0)));
}

} // namespace vc::elements
