// Passes video through unchanged and reports the faces in it: the signal "face-landmark-info" carries a count
// and that many vc::video::FaceRecord, valid during the emission. It is emitted on a thread of the element,
// with no lock held, and never after the element has reached READY.
/*
    gst-launch-1.0 filesrc location=face.png ! pngdec ! qvxfacelandmark \
        enable-face-landmark-detection=true res-folder=build/dist/EffectResource/params ! fakesink
*/
#include "gst-plugins/src/elementcommon/plugin.h"
#include "platform/gst/path.h"
#include "platform/text/text.h"
#include "tracker.h"

namespace {

using vc::faces::Options;
using vc::faces::Tracker;

// A range of 0 to 1 declares a boolean.
constexpr struct Number {
    const char *name, *nick, *blurb;
    int Options::*value;
    int min, max, initial;
} numbers[] = {
    {"enable-face-landmark-detection", "Enable face landmark detection", "Enable face landmark detection",
     &Options::enabled, 0, 1, 0},
    {"face-confidence", "Face Confidence Level",
     "Specify the confidence level of face detection.The Face Confidence Level", &Options::confidence, 0, 100,
     98},
    {"face-detect-performance", "Face detection performance",
     "Specify the performance of face detection.The Face detection performance", &Options::performance, 0,
     100, 25},
    {"max-face-num", "Max face detection number", "Maximum detected face numberThe Detected Face Number",
     &Options::maxFaces, 1, 50, 5},
    {"face-detect-interval", "Face detection interval in millisecond",
     "Face detection interval in millisecond (0 means realtime)", &Options::intervalMs, 0, G_MAXINT, 0},
    {"flip-mode", "Flip mode", "Flip mode", &Options::flipMode, -2, 5, 0},
};
enum : guint { folderId = 1, firstNumberId };

struct GstFaceLandmark {
    GstElement parent;
    GstPad* source;
    GstVideoInfo info; // streaming thread only
    Tracker* tracker;
};
struct GstFaceLandmarkClass {
    GstElementClass parent;
};
G_DEFINE_TYPE(GstFaceLandmark, gst_facelandmark, GST_TYPE_ELEMENT)

GstFaceLandmark& selfOf(void* object)
{
    return *static_cast<GstFaceLandmark*>(object);
}

void setProperty(GObject* object, guint id, const GValue* value, GParamSpec*)
{
    selfOf(object).tracker->changeOptions([&](Options& options) {
        if (id == folderId)
            options.folder = vc::pathFromVariant(g_value_get_variant(value));
        else
            options.*numbers[id - firstNumberId].value =
                G_VALUE_HOLDS_INT(value) ? g_value_get_int(value) : g_value_get_boolean(value);
    });
}

void getProperty(GObject* object, guint id, GValue* value, GParamSpec*)
{
    const Options options = selfOf(object).tracker->options();
    if (id != folderId) {
        const int number = options.*numbers[id - firstNumberId].value;
        G_VALUE_HOLDS_INT(value) ? g_value_set_int(value, number) : g_value_set_boolean(value, number);
    } else if (const std::u16string folder = vc::text::toUtf16(options.folder); !folder.empty()) {
        g_value_set_variant(value, vc::variantFromPath(folder));
    }
}

gboolean gst_facelandmark_sink_event(GstPad* pad, GstObject* parent, GstEvent* event)
{
    GstPtr<GstEvent> owned(event);
    if (GST_EVENT_TYPE(event) == GST_EVENT_CAPS) {
        GstCaps* caps;
        GstVideoInfo info;
        gst_event_parse_caps(event, &caps);
        if (!gst_video_info_from_caps(&info, caps)) return FALSE;
        selfOf(parent).info = info;
    }
    return gst_pad_event_default(pad, parent, owned.release());
}

GstFlowReturn gst_facelandmark_chain(GstPad*, GstObject* parent, GstBuffer* buffer)
{
    GstFaceLandmark& self = selfOf(parent);
    self.tracker->offer(buffer, self.info);
    return gst_pad_push(self.source, buffer);
}

GstStateChangeReturn changeState(GstElement* element, GstStateChange change)
{
    const auto result = GST_ELEMENT_CLASS(gst_facelandmark_parent_class)->change_state(element, change);
    if (change == GST_STATE_CHANGE_PAUSED_TO_READY) selfOf(element).tracker->flush();
    return result;
}

GstPad* addPad(GstElement* element, const char* name)
{
    GstPad* const pad = gst_pad_new_from_template(gst_element_get_pad_template(element, name), name);
    GST_PAD_SET_PROXY_CAPS(pad);
    GST_PAD_SET_PROXY_ALLOCATION(pad);
    gst_element_add_pad(element, pad);
    return pad;
}

void gst_facelandmark_init(GstFaceLandmark* self)
{
    GstPad* const sink = addPad(&self->parent, "sink");
    gst_pad_set_event_function(sink, gst_facelandmark_sink_event);
    gst_pad_set_chain_function(sink, gst_facelandmark_chain);
    self->source = addPad(&self->parent, "src");
    self->tracker = new Tracker([self](int count, const vc::video::FaceRecord* faces) {
        g_signal_emit_by_name(self, "face-landmark-info", count, faces);
    });
    self->tracker->changeOptions([](Options& options) {
        for (const Number& number : numbers) options.*number.value = number.initial;
    });
}

void installProperties(GObjectClass* object)
{
    const auto flags = GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS);
    g_object_class_install_property(object, folderId,
                                    g_param_spec_variant("res-folder", "Face Landmark module file",
                                                         "Face Landmark module file folder path",
                                                         G_VARIANT_TYPE_ARRAY, nullptr, flags));
    guint id = firstNumberId;
    for (const Number& n : numbers)
        g_object_class_install_property(
            object, id++,
            n.max == 1 ? g_param_spec_boolean(n.name, n.nick, n.blurb, n.initial, flags)
                       : g_param_spec_int(n.name, n.nick, n.blurb, n.min, n.max, n.initial, flags));
}

void gst_facelandmark_class_init(GstFaceLandmarkClass* type)
{
    GObjectClass* const object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->get_property = getProperty;
    object->finalize = [](GObject* self) {
        delete selfOf(self).tracker;
        G_OBJECT_CLASS(gst_facelandmark_parent_class)->finalize(self);
    };
    installProperties(object);
    g_signal_new("face-landmark-info", G_TYPE_FROM_CLASS(type), G_SIGNAL_RUN_LAST, 0, nullptr, nullptr,
                 nullptr, G_TYPE_NONE, 2, G_TYPE_INT, G_TYPE_POINTER);

    GstElementClass* const element = &type->parent;
    element->change_state = changeState;
    gst_element_class_set_static_metadata(element, "FaceLandmark", "Video", "FaceLandmark Detection",
                                          "Quorvane");
    const GstPtr<GstCaps> caps(gst_caps_from_string("video/x-raw(memory:D3D11Memory); video/x-raw"));
    gst_element_class_add_pad_template(
        element, gst_pad_template_new("sink", GST_PAD_SINK, GST_PAD_ALWAYS, caps.get()));
    gst_element_class_add_pad_template(element,
                                       gst_pad_template_new("src", GST_PAD_SRC, GST_PAD_ALWAYS, caps.get()));
}

gboolean registerPlugin(GstPlugin* plugin)
{
    vc::registerPathDeserializer();
    return gst_element_register(plugin, "qvxfacelandmark", GST_RANK_NONE, gst_facelandmark_get_type());
}

} // namespace

VC_PLUGIN_DEFINE(qvxfacelandmark, "Quorvane FaceLandmark Detection", registerPlugin)
