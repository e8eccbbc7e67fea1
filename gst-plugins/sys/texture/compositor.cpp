/*
d3d11compositor: mixes textures into one picture, live or as fast as they come.

    gst-launch-1.0 d3d11compositor name=mix background=3 sink_1::xpos=100 sink_1::alpha=0.5 ! d3d11videosink \
        d3d11testsrc num-buffers=30 ! mix.  d3d11testsrc num-buffers=30 pattern=18 ! mix.

Pads come and go while it runs, each with frames of its own size, rate and (of two) format. A source that
stalls keeps its last frame; with a live source beside it nobody waits for it. Over a transparent
background the output is premultiplied.
*/
#include "compositor.h"
#include "background.h"
#include <list>

namespace vc::elements {
namespace {

struct Compositor {
    GstVideoAggregator parent;
    BackgroundSetting* background;
    texture::Mixer* mixer;
    gboolean keepBuffer;
};
struct CompositorClass {
    GstVideoAggregatorClass parent;
};

enum { KEEP_BUFFER = 1 };

void childProxy(gpointer interface, gpointer);
G_DEFINE_TYPE_WITH_CODE(Compositor, vc_compositor, GST_TYPE_VIDEO_AGGREGATOR,
                        G_IMPLEMENT_INTERFACE(GST_TYPE_CHILD_PROXY, childProxy))

GstStaticPadTemplate sinkTemplate = GST_STATIC_PAD_TEMPLATE("sink_%u", GST_PAD_SINK, GST_PAD_REQUEST,
                                                            GST_STATIC_CAPS(TEXTURE_CAPS(MIXER_FORMATS)));
GstStaticPadTemplate srcTemplate =
    GST_STATIC_PAD_TEMPLATE("src", GST_PAD_SRC, GST_PAD_ALWAYS, GST_STATIC_CAPS(TEXTURE_CAPS(MIXER_FORMATS)));

// ---- one output frame

// The pictures of one mix, mapped until it is done.
class Frames {
public:
    ~Frames()
    {
        for (auto& image : images_) gst_video_frame_unmap(&image.frame);
    }

    void add(CompositorPad* pad)
    {
        {
            const Locked lock(pad);
            if (pad->ignore) return;
        }
        std::unique_lock reading(pad->image->reading);
        if (GstBuffer* buffer = pad->image->get()) {
            Image& image = images_.emplace_back();
            if (!map(buffer, image.frame)) return images_.pop_back();
            image.reading = std::move(reading);
            add(pad, image.frame, texture::Alpha::premultiplied);
        } else if (const auto* frame = gst_video_aggregator_pad_get_prepared_frame(&pad->parent)) {
            add(pad, *frame, alphaOf(frame->buffer));
            streamed_.push_back({pad->still, frame->buffer, layers.size() - 1});
        }
    }

    void scaleStills(texture::Format format)
    {
        for (const auto& [still, buffer, layer] : streamed_) still->replace(layers[layer], buffer, format);
    }

    std::vector<texture::Layer> layers;

private:
    struct Image {
        GstVideoFrame frame;
        std::unique_lock<std::mutex> reading;
    };

    void add(CompositorPad* pad, const GstVideoFrame& frame, texture::Alpha alpha)
    {
        texture::Layer layer = layerOf(pad, GST_VIDEO_FRAME_WIDTH(&frame), GST_VIDEO_FRAME_HEIGHT(&frame));
        layer.picture = picture(frame);
        layer.alpha = alpha;
        layers.push_back(layer);
    }

    // An image has no caps: what it is says its meta.
    static bool map(GstBuffer* buffer, GstVideoFrame& frame)
    {
        const GstVideoMeta* meta = gst_buffer_get_video_meta(buffer);
        GstVideoInfo info;
        return meta &&
               (meta->format == GST_VIDEO_FORMAT_BGRA || meta->format == GST_VIDEO_FORMAT_RGB10A2_LE) &&
               gst_video_info_set_format(&info, meta->format, meta->width, meta->height) &&
               gst_video_frame_map(&frame, &info, buffer, GST_MAP_READ);
    }

    struct Streamed {
        Still* still;
        GstBuffer* buffer;
        std::size_t layer;
    };

    std::list<Image> images_;
    std::vector<Streamed> streamed_;
};

// Called with the aggregator's own lock held, which releasing a pad takes too.
GstFlowReturn aggregateFrames(GstVideoAggregator* aggregator, GstBuffer* buffer)
{
    auto* self = reinterpret_cast<Compositor*>(aggregator);
    GstVideoFrame frame;
    if (!gst_video_frame_map(&frame, &aggregator->info, buffer, GST_MAP_WRITE)) return GST_FLOW_ERROR;

    Frames frames;
    {
        const Locked lock(self);
        for (GList* pad = GST_ELEMENT(self)->sinkpads; pad; pad = pad->next) // in the order of their zorder
            frames.add(static_cast<CompositorPad*>(pad->data));
    }
    const texture::Picture out = picture(frame);
    frames.scaleStills(out.format);
    const texture::Background background =
        self->background->under(GST_ELEMENT(self), out, out.format == texture::Format::rgb10a2);
    self->mixer->mix(out, background, frames.layers);
    gst_video_frame_unmap(&frame);
    if (!background.picture && background.alpha < 1) markPremultiplied(buffer);
    return GST_FLOW_OK;
}

// ---- caps

// Every pad takes any size; the base class would ask for the size of the output.
gboolean sinkQuery(GstAggregator* aggregator, GstAggregatorPad* pad, GstQuery* query)
{
    if (GST_QUERY_TYPE(query) != GST_QUERY_CAPS && GST_QUERY_TYPE(query) != GST_QUERY_ACCEPT_CAPS)
        return GST_AGGREGATOR_CLASS(vc_compositor_parent_class)->sink_query(aggregator, pad, query);
    GstCaps* all = gst_pad_get_pad_template_caps(GST_PAD(pad));
    GstCaps* caps = nullptr;
    if (GST_QUERY_TYPE(query) == GST_QUERY_CAPS) {
        gst_query_parse_caps(query, &caps);
        GstCaps* result =
            caps ? gst_caps_intersect_full(caps, all, GST_CAPS_INTERSECT_FIRST) : gst_caps_ref(all);
        gst_query_set_caps_result(query, result);
        gst_caps_unref(result);
    } else {
        gst_query_parse_accept_caps(query, &caps);
        gst_query_set_accept_caps_result(query, gst_caps_can_intersect(caps, all));
    }
    gst_caps_unref(all);
    return TRUE;
}

gboolean proposeAllocation(GstAggregator*, GstAggregatorPad*, GstQuery*, GstQuery* query)
{
    gst_query_add_allocation_meta(query, GST_VIDEO_META_API_TYPE, nullptr);
    return TRUE;
}

// The base class would look for a format that all pads share.
GstCaps* updateCaps(GstVideoAggregator*, GstCaps* caps)
{
    return gst_caps_ref(caps);
}

// What nobody behind us fixed: room for every layer, at the highest rate.
GstCaps* fixateCaps(GstAggregator* aggregator, GstCaps* caps)
{
    int width = 1, height = 1, n = 0, d = 1;
    {
        const Locked lock(aggregator);
        for (GList* each = GST_ELEMENT(aggregator)->sinkpads; each; each = each->next) {
            auto* pad = static_cast<CompositorPad*>(each->data);
            const GstVideoInfo& info = pad->parent.info;
            if (!info.finfo || info.width <= 0) continue;
            if (info.fps_n > 0 && (!n || gst_util_fraction_compare(info.fps_n, info.fps_d, n, d) > 0))
                n = info.fps_n, d = info.fps_d;
            if (pad->ignore) continue;
            const texture::Rect place = layerOf(pad, info.width, info.height).place;
            width = std::max(width, place.x + place.width);
            height = std::max(height, place.y + place.height);
        }
    }

    caps = gst_caps_make_writable(gst_caps_truncate(caps));
    GstStructure* structure = gst_caps_get_structure(caps, 0);
    gst_structure_fixate_field_nearest_int(structure, "width", width);
    gst_structure_fixate_field_nearest_int(structure, "height", height);
    if (gst_structure_has_field(structure, "framerate"))
        gst_structure_fixate_field_nearest_fraction(structure, "framerate", n ? n : 25, n ? d : 1);
    else
        gst_structure_set(structure, "framerate", GST_TYPE_FRACTION, n ? n : 25, n ? d : 1, nullptr);
    if (gst_structure_has_field(structure, "pixel-aspect-ratio"))
        gst_structure_fixate_field_nearest_fraction(structure, "pixel-aspect-ratio", 1, 1);
    return gst_caps_fixate(caps);
}

// ---- pads and properties

GstPad* requestPad(GstElement* element, GstPadTemplate* pads, const gchar* name, const GstCaps* caps)
{
    GstPad* pad = GST_ELEMENT_CLASS(vc_compositor_parent_class)->request_new_pad(element, pads, name, caps);
    if (!pad) return nullptr;
    g_object_set(pad, "repeat-after-eos", reinterpret_cast<Compositor*>(element)->keepBuffer, nullptr);
    gst_child_proxy_child_added(GST_CHILD_PROXY(element), G_OBJECT(pad), GST_OBJECT_NAME(pad));
    return pad;
}

void releasePad(GstElement* element, GstPad* pad)
{
    gst_child_proxy_child_removed(GST_CHILD_PROXY(element), G_OBJECT(pad), GST_OBJECT_NAME(pad));
    GST_ELEMENT_CLASS(vc_compositor_parent_class)->release_pad(element, pad);
}

void childProxy(gpointer interface, gpointer)
{
    auto* proxy = static_cast<GstChildProxyInterface*>(interface);
    proxy->get_children_count = [](GstChildProxy* self) {
        const Locked lock(self);
        return guint(GST_ELEMENT(self)->numsinkpads);
    };
    proxy->get_child_by_index = [](GstChildProxy* self, guint index) {
        const Locked lock(self);
        auto* pad = static_cast<GObject*>(g_list_nth_data(GST_ELEMENT(self)->sinkpads, index));
        if (pad) g_object_ref(pad);
        return pad;
    };
}

void setProperty(GObject* object, guint id, const GValue* value, GParamSpec*)
{
    auto* self = reinterpret_cast<Compositor*>(object);
    if (self->background->set(id, value)) return;
    self->keepBuffer = g_value_get_boolean(value);
    const auto each = [](GstElement*, GstPad* pad, gpointer keep) -> gboolean {
        g_object_set(pad, "repeat-after-eos", GPOINTER_TO_INT(keep), nullptr);
        return TRUE;
    };
    gst_element_foreach_sink_pad(GST_ELEMENT(self), each, GINT_TO_POINTER(self->keepBuffer));
}

void getProperty(GObject* object, guint id, GValue* value, GParamSpec*)
{
    auto* self = reinterpret_cast<Compositor*>(object);
    if (!self->background->get(id, value)) g_value_set_boolean(value, self->keepBuffer);
}

void finalize(GObject* object)
{
    auto* self = reinterpret_cast<Compositor*>(object);
    delete self->background;
    delete self->mixer;
    G_OBJECT_CLASS(vc_compositor_parent_class)->finalize(object);
}

void vc_compositor_class_init(CompositorClass* type)
{
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->get_property = getProperty;
    object->finalize = finalize;
    g_object_class_install_property(
        object, KEEP_BUFFER,
        g_param_spec_boolean("keep-buffer", "Keep the last frame",
                             "Go on showing the last frame of a source that ended", FALSE,
                             GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS)));
    BackgroundSetting::install(object);

    auto* element = GST_ELEMENT_CLASS(type);
    element->request_new_pad = requestPad;
    element->release_pad = releasePad;
    gst_element_class_add_static_pad_template_with_gtype(element, &sinkTemplate,
                                                         vc_compositor_pad_get_type());
    gst_element_class_add_static_pad_template_with_gtype(element, &srcTemplate, GST_TYPE_AGGREGATOR_PAD);
    gst_element_class_set_static_metadata(element, "Texture compositor", "Filter/Editor/Video/Compositor",
                                          "Mixes textures into one picture", "Quorvane");
    auto* aggregator = GST_AGGREGATOR_CLASS(type);
    aggregator->sink_query = sinkQuery;
    aggregator->propose_allocation = proposeAllocation;
    aggregator->fixate_src_caps = fixateCaps;
    auto* video = GST_VIDEO_AGGREGATOR_CLASS(type);
    video->update_caps = updateCaps;
    video->aggregate_frames = aggregateFrames;
}

void vc_compositor_init(Compositor* self)
{
    const Locked lock(self);
    self->background = new BackgroundSetting;
    self->mixer = new texture::Mixer;
}

} // namespace

bool registerCompositor(GstPlugin* plugin)
{
    return gst_element_register(plugin, "d3d11compositor", GST_RANK_NONE, vc_compositor_get_type());
}

} // namespace vc::elements
