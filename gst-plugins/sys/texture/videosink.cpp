/*
d3d11videosink: shows textures in an X11 window, its own or one that it is given (GstVideoOverlay).

    gst-launch-1.0 d3d11testsrc num-buffers=30 ! d3d11videosink

The video fills the window at its aspect ratio, on a black background.
"do-render" false drops the frames before any work is done. With "vsync" a frame is drawn right after the
display's blank, if the X server says when that is. X11 has no HDR mode, so "hdr-event" is never sent.
*/
#include "platform/rows/rows.h"
#include "platform/screen/blank.h"
#include "texture-element.h"
#include <gst/video/gstvideofilter.h>
#include <gst/video/videooverlay.h>

namespace vc::elements {
namespace {

// ---- the inner element that fits frames to the window

struct Fit {
    GstVideoFilter parent;
    texture::Mixer mixer;
    std::unique_ptr<screen::DisplayBlank> blank; // streaming thread only
    gint render, vsync;                          // atomic
    gint width, height;                          // atomic; of the window
};
struct FitClass {
    GstVideoFilterClass parent;
};
G_DEFINE_TYPE(Fit, vc_texture_fit, GST_TYPE_VIDEO_FILTER)

GstStaticPadTemplate windowSrc =
    GST_STATIC_PAD_TEMPLATE("src", GST_PAD_SRC, GST_PAD_ALWAYS, GST_STATIC_CAPS(GST_VIDEO_CAPS_MAKE("BGRx")));

// The window sink accepts any size and prefers its current one.
GstCaps* fitCaps(GstBaseTransform* transform, GstPadDirection from, GstCaps* caps, GstCaps* filter)
{
    GstCaps* all = gst_static_pad_template_get_caps(from == GST_PAD_SINK ? &windowSrc : &mixerSink);
    GstCaps* result = gst_caps_make_writable(all);
    if (gst_caps_get_size(caps))
        if (const GValue* rate = gst_structure_get_value(gst_caps_get_structure(caps, 0), "framerate"))
            gst_caps_set_value(result, "framerate", rate);
    return applyFilter(result, filter);
}

GstCaps* fixateFit(GstBaseTransform*, GstPadDirection, GstCaps* caps, GstCaps* other)
{
    int width = 1, height = 1;
    gst_structure_get_int(gst_caps_get_structure(caps, 0), "width", &width);
    gst_structure_get_int(gst_caps_get_structure(caps, 0), "height", &height);
    return fixateNearest(other, width, height);
}

GstFlowReturn submit(GstBaseTransform* transform, gboolean discont, GstBuffer* buffer)
{
    GstPtr<GstBuffer> frame(buffer);
    if (!g_atomic_int_get(&reinterpret_cast<Fit*>(transform)->render)) return GST_FLOW_OK;
    return GST_BASE_TRANSFORM_CLASS(vc_texture_fit_parent_class)
        ->submit_input_buffer(transform, discont, frame.release());
}

GstFlowReturn fitFrame(GstVideoFilter* filter, GstVideoFrame* in, GstVideoFrame* out)
{
    const texture::Picture from = picture(*in), to = picture(*out);
    g_atomic_int_set(&reinterpret_cast<Fit*>(filter)->width, to.width);
    g_atomic_int_set(&reinterpret_cast<Fit*>(filter)->height, to.height);
    texture::Layer layer{from,
                         {0, 0, from.width, from.height},
                         texture::Flip::none,
                         texture::fit(from.width, from.height, to.width, to.height)};
    // A premultiplied frame looks the same on black when its alpha is ignored, which is faster.
    if (alphaOf(in->buffer) == texture::Alpha::premultiplied) layer.alpha = texture::Alpha::ignored;
    const rows::Unhurried unhurried;
    Fit& self = *reinterpret_cast<Fit*>(filter);
    self.mixer.mix(to, {}, {&layer, 1});
    if (g_atomic_int_get(&self.vsync)) {
        if (!self.blank) self.blank = std::make_unique<screen::DisplayBlank>();
        self.blank->wait();
    }
    return GST_FLOW_OK;
}

void finalizeFit(GObject* object)
{
    std::destroy_at(&reinterpret_cast<Fit*>(object)->mixer);
    std::destroy_at(&reinterpret_cast<Fit*>(object)->blank);
    G_OBJECT_CLASS(vc_texture_fit_parent_class)->finalize(object);
}

void vc_texture_fit_class_init(FitClass* type)
{
    G_OBJECT_CLASS(type)->finalize = finalizeFit;
    auto* element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, &mixerSink);
    gst_element_class_add_static_pad_template(element, &windowSrc);
    auto* transform = GST_BASE_TRANSFORM_CLASS(type);
    transform->transform_caps = fitCaps;
    transform->fixate_caps = fixateFit;
    transform->submit_input_buffer = submit;
    transform->passthrough_on_same_caps = FALSE;
    GST_VIDEO_FILTER_CLASS(type)->transform_frame = fitFrame;
}

void vc_texture_fit_init(Fit* self)
{
    std::construct_at(&self->mixer);
    std::construct_at(&self->blank);
    self->render = TRUE;
}

// ---- the sink

struct VideoSink {
    GstBin parent;
    Fit* fit;
    GstElement* window;
};
struct VideoSinkClass {
    GstBinClass parent;
};
enum { SYNC = 1, VSYNC, DO_RENDER, WINDOW_WIDTH, WINDOW_HEIGHT };

GstVideoOverlay* inside(GstVideoOverlay* self)
{
    return GST_VIDEO_OVERLAY(reinterpret_cast<VideoSink*>(self)->window);
}

void overlay(gpointer interface, gpointer)
{
    auto* type = static_cast<GstVideoOverlayInterface*>(interface);
    type->set_window_handle = [](GstVideoOverlay* self, guintptr handle) {
        gst_video_overlay_set_window_handle(inside(self), handle);
    };
    type->expose = [](GstVideoOverlay* self) { gst_video_overlay_expose(inside(self)); };
    type->handle_events = [](GstVideoOverlay* self, gboolean on) {
        gst_video_overlay_handle_events(inside(self), on);
    };
    type->set_render_rectangle = [](GstVideoOverlay* self, gint x, gint y, gint width, gint height) {
        gst_video_overlay_set_render_rectangle(inside(self), x, y, width, height);
    };
}
G_DEFINE_TYPE_WITH_CODE(VideoSink, vc_texture_video_sink, GST_TYPE_BIN,
                        G_IMPLEMENT_INTERFACE(GST_TYPE_VIDEO_OVERLAY, overlay))

void setProperty(GObject* object, guint id, const GValue* value, GParamSpec*)
{
    auto* self = reinterpret_cast<VideoSink*>(object);
    const gboolean on = g_value_get_boolean(value);
    if (id == SYNC) g_object_set(self->window, "sync", on, nullptr);
    if (id == VSYNC) g_atomic_int_set(&self->fit->vsync, on);
    if (id == DO_RENDER) g_atomic_int_set(&self->fit->render, on);
}

void getProperty(GObject* object, guint id, GValue* value, GParamSpec*)
{
    auto* self = reinterpret_cast<VideoSink*>(object);
    if (id == SYNC)
        g_object_get_property(G_OBJECT(self->window), "sync", value);
    else if (id == WINDOW_WIDTH || id == WINDOW_HEIGHT)
        g_value_set_int(value, g_atomic_int_get(id == WINDOW_WIDTH ? &self->fit->width : &self->fit->height));
    else
        g_value_set_boolean(value, g_atomic_int_get(id == VSYNC ? &self->fit->vsync : &self->fit->render));
}

void vc_texture_video_sink_class_init(VideoSinkClass* type)
{
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->get_property = getProperty;
    const auto flag = [&](guint id, const char* name, const char* text, gboolean value) {
        g_object_class_install_property(
            object, id,
            g_param_spec_boolean(name, name, text, value,
                                 GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS)));
    };
    flag(SYNC, "sync", "Show each frame at its time, not at once", TRUE);
    flag(VSYNC, "vsync", "Draw while the display does not refresh", FALSE);
    flag(DO_RENDER, "do-render", "Show the frames", TRUE);
    for (const auto& [id, name] : {std::pair{WINDOW_WIDTH, "window-width"}, {WINDOW_HEIGHT, "window-height"}})
        g_object_class_install_property(
            object, id,
            g_param_spec_int(name, name, "Size of the window at the last rendered frame, 0 before the first",
                             0, G_MAXINT, 0, GParamFlags(G_PARAM_READABLE | G_PARAM_STATIC_STRINGS)));
    g_signal_new("hdr-event", G_TYPE_FROM_CLASS(type), G_SIGNAL_RUN_LAST, 0, nullptr, nullptr, nullptr,
                 G_TYPE_NONE, 1, G_TYPE_BOOLEAN);
    auto* element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, &mixerSink);
    gst_element_class_set_static_metadata(element, "Texture window", "Sink/Video",
                                          "Shows textures in a window", "Quorvane");
}

void vc_texture_video_sink_init(VideoSink* self)
{
    self->fit = static_cast<Fit*>(g_object_new(vc_texture_fit_get_type(), "name", "fit", nullptr));
    self->window = gst_element_factory_make("ximagesink", "window");
    g_return_if_fail(self->window); // comes with every installation
    // A sink that renders nothing for now must not hold up the pipeline's start.
    g_object_set(self->window, "async", FALSE, nullptr);
    gst_bin_add_many(&self->parent, GST_ELEMENT(self->fit), self->window, nullptr);
    gst_element_link(GST_ELEMENT(self->fit), self->window);
    addGhostPad(GST_ELEMENT(self), GST_ELEMENT(self->fit), &mixerSink);
}

} // namespace

bool registerVideoSink(GstPlugin* plugin)
{
    return gst_element_register(plugin, "d3d11videosink", GST_RANK_NONE, vc_texture_video_sink_get_type());
}

} // namespace vc::elements
