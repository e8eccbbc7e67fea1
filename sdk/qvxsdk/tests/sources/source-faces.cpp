// Face results on their way from the detection element to the host. The element is a stand-in that reports
// the same two faces for every frame.
#include "source-graph.h"
#include <gst/base/gstbasetransform.h>
#include <mutex>

using namespace tests;

namespace {

// Since the element was made.
struct Seen {
    std::mutex lock;
    std::u16string folder;
    int folders = 0, interval = -1, flip = -9;
    bool enabled = false;
} seen;

struct Finder {
    GstBaseTransform parent;
};
struct FinderClass {
    GstBaseTransformClass parent;
};
G_DEFINE_TYPE(Finder, test_finder, GST_TYPE_BASE_TRANSFORM)

enum { Folder = 1, Enable, Interval, Flip };
guint found = 0;

void setProperty(GObject*, guint id, const GValue* value, GParamSpec*)
{
    std::lock_guard guard(seen.lock);
    if (id == Enable) seen.enabled = g_value_get_boolean(value);
    if (id == Interval) seen.interval = g_value_get_int(value);
    if (id == Flip) seen.flip = g_value_get_int(value);
    if (id != Folder) return;
    gsize length = 0;
    const auto* const text =
        static_cast<const char16_t*>(g_variant_get_fixed_array(g_value_get_variant(value), &length, 1));
    seen.folder.assign(text, length / 2 - 1); // without its zero
    ++seen.folders;
}

GstFlowReturn report(GstBaseTransform* element, GstBuffer*)
{
    // 4400 bytes a face: 68 points, 3856 bytes that the host does not get, the box.
    std::vector<std::int32_t> faces(2 * 1100);
    for (int face : {0, 1}) {
        std::int32_t* const record = &faces[std::size_t(face) * 1100];
        record[0] = 10 + face;
        record[135] = 20 + face;
        record[1099] = 30 + face;
    }
    g_signal_emit(element, found, 0, 2, faces.data());
    return GST_FLOW_OK;
}

void test_finder_init(Finder* self)
{
    gst_base_transform_set_passthrough(GST_BASE_TRANSFORM(self), TRUE);
}

void test_finder_class_init(FinderClass* type)
{
    static GstStaticPadTemplate sink =
        GST_STATIC_PAD_TEMPLATE("sink", GST_PAD_SINK, GST_PAD_ALWAYS, GST_STATIC_CAPS_ANY);
    static GstStaticPadTemplate source =
        GST_STATIC_PAD_TEMPLATE("src", GST_PAD_SRC, GST_PAD_ALWAYS, GST_STATIC_CAPS_ANY);
    gst_element_class_add_static_pad_template(GST_ELEMENT_CLASS(type), &sink);
    gst_element_class_add_static_pad_template(GST_ELEMENT_CLASS(type), &source);
    gst_element_class_set_static_metadata(GST_ELEMENT_CLASS(type), "Faces", "Test", "Finds two faces",
                                          "Tests");
    type->parent.transform_ip = report;
    type->parent.transform_ip_on_passthrough = TRUE;
    auto* const object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    const auto write = G_PARAM_WRITABLE;
    g_object_class_install_property(
        object, Folder, g_param_spec_variant("res-folder", "", "", G_VARIANT_TYPE("ay"), nullptr, write));
    g_object_class_install_property(
        object, Enable, g_param_spec_boolean("enable-face-landmark-detection", "", "", FALSE, write));
    g_object_class_install_property(object, Interval,
                                    g_param_spec_int("face-detect-interval", "", "", 0, G_MAXINT, 0, write));
    g_object_class_install_property(object, Flip, g_param_spec_int("flip-mode", "", "", -2, 5, 0, write));
    found = g_signal_new("face-landmark-info", G_TYPE_FROM_CLASS(type), G_SIGNAL_RUN_LAST, 0, nullptr,
                         nullptr, nullptr, G_TYPE_NONE, 2, G_TYPE_INT, G_TYPE_POINTER);
}

struct Host {
    std::atomic<int> calls = 0;
    std::atomic<int> id = -1;

    static void tell(const int& sourceId, const int&, const QvxList<Source::QvxFaceLandmarkInfo>& faces,
                     void* user)
    {
        auto& self = *static_cast<Host*>(user);
        self.id = sourceId;
        EXPECT_EQ(faces.size(), 2u);
        EXPECT_EQ(faces.at(1).mPoints[0].mX, 11);
        EXPECT_EQ(faces.at(1).mPoints[67].mY, 21);
        EXPECT_EQ(faces.at(1).mBox[3], 31);
        ++self.calls;
    }
};

} // namespace

TEST(Faces, ReachTheHostWhileItWantsThem)
{
    ASSERT_TRUE(gst_element_register(nullptr, "qvxfacelandmark", GST_RANK_NONE, test_finder_get_type()));
    RunningGraph shown(cameraSource(devices().at(0), VIDEO_FORMAT_YUY2, {640, 480}), {640, 480});
    const auto& camera = shown.controller();
    Host host;
    QvxFeature<Source::QvxFaceDetectionFeature> faces{true, {{}, 100, Host::tell, &host}};
    faces.mValue.mResourceFolder.setString(L"/models/ü");
    ASSERT_EQ(camera.setFaceDetectionParam(faces), SUCCESS);
    EXPECT_TRUE(within(patience, [&] { return host.calls > 5; }));
    EXPECT_EQ(host.id, shown.id);
    {
        std::lock_guard guard(seen.lock);
        EXPECT_EQ(seen.folder, u"/models/ü");
        EXPECT_TRUE(seen.enabled);
        EXPECT_EQ(seen.interval, 100);
        EXPECT_EQ(seen.flip, 0);
    }

    // The folder makes the element load its models, so only what changed is set.
    faces.mValue.mIntervalMS = 50;
    EXPECT_EQ(camera.setFaceDetectionParam(faces), SUCCESS);
    Graph::Mixer::QvxVideoOverlayInfo overlay;
    EXPECT_EQ(shown.graph.getVideoOverlayInfo(shown.id, overlay), SUCCESS);
    overlay.mFlip = FLIP_METHOD_CLOCKWISE;
    EXPECT_EQ(shown.graph.setVideoOverlayInfo(shown.id, overlay), SUCCESS);
    {
        std::lock_guard guard(seen.lock);
        EXPECT_EQ(seen.folders, 1);
        EXPECT_EQ(seen.interval, 50);
        EXPECT_EQ(seen.flip, 3);
    }

    overlay.mFlip = FLIP_METHOD_NONE;
    EXPECT_EQ(shown.graph.setVideoOverlayInfo(shown.id, overlay), SUCCESS);

    // A face sticker needs them.
    Source::Processor::QvxVideoProcessorParam effects;
    EXPECT_EQ(effects.enableProcessor(Source::Processor::Video::QvxVideoFaceStickerProcessor()),
              QVXSDK::SUCCESS);
    EXPECT_EQ(camera.setVideoProcessorParam(effects), SUCCESS);
    EXPECT_EQ(camera.setFaceDetectionParam({}), INVALID_PARAMETER);
    EXPECT_EQ(camera.setVideoProcessorParam({}), SUCCESS);
    EXPECT_EQ(camera.setFaceDetectionParam({}), SUCCESS);
    const int calls = host.calls;
    EXPECT_TRUE(shown.moves());
    EXPECT_EQ(host.calls, calls);
}
