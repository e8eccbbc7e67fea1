/*
d3d11testsrc: the patterns of videotestsrc as textures.

    gst-launch-1.0 d3d11testsrc num-buffers=30 pattern=18 ! d3d11videosink
*/
#include "texture-element.h"

namespace vc::elements {
namespace {

struct TestSource {
    GstBin bin;
    GstElement* source;
};
struct TestSourceClass {
    GstBinClass parent;
};
G_DEFINE_TYPE(TestSource, vc_texture_test_source, GST_TYPE_BIN)

// All properties are forwarded to the inner source by name.
void setProperty(GObject* object, guint, const GValue* value, GParamSpec* spec)
{
    g_object_set_property(G_OBJECT(reinterpret_cast<TestSource*>(object)->source), spec->name, value);
}

void getProperty(GObject* object, guint, GValue* value, GParamSpec* spec)
{
    g_object_get_property(G_OBJECT(reinterpret_cast<TestSource*>(object)->source), spec->name, value);
}

void vc_texture_test_source_class_init(TestSourceClass* type)
{
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->get_property = getProperty;
    const auto flags = GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS);
    g_object_class_install_property(
        object, 1, g_param_spec_boolean("is-live", "Live", "Produce frames in real time", FALSE, flags));
    g_object_class_install_property(
        object, 2,
        g_param_spec_int("pattern", "Pattern", "As in videotestsrc: 0 colour bars, 2 black, 3 white, 18 ball",
                         0, 25, 0, flags));
    g_object_class_install_property(object, 3,
                                    g_param_spec_int("num-buffers", "Frames",
                                                     "Frames until the end, -1 for no end", -1, G_MAXINT, -1,
                                                     flags));
    auto* element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, &textureSrc);
    gst_element_class_set_static_metadata(element, "Texture test source", "Source/Video",
                                          "Test patterns as textures", "Quorvane");
}

void vc_texture_test_source_init(TestSource* self)
{
    self->source = gst_element_factory_make("videotestsrc", "source");
    GstElement* upload = gst_element_factory_make("d3d11upload", "upload");
    g_return_if_fail(self->source && upload); // both come with every installation
    gst_bin_add_many(&self->bin, self->source, upload, nullptr);
    gst_element_link(self->source, upload);
    addGhostPad(GST_ELEMENT(self), upload, &textureSrc);
    GST_OBJECT_FLAG_SET(self, GST_ELEMENT_FLAG_SOURCE);
}

} // namespace

bool registerTestSource(GstPlugin* plugin)
{
    return gst_element_register(plugin, "d3d11testsrc", GST_RANK_NONE, vc_texture_test_source_get_type());
}

} // namespace vc::elements
