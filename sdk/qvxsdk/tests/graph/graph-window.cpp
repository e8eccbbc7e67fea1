// Previews as the user sees them: the window's content read back from the X server, and compared with the
// mix.
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "test-source.h"
#include <algorithm>

#include "test-window.h"

using namespace tests;

namespace {

constexpr QvxResolution size = windowSize;

std::vector<std::uint32_t> opaque(Picture picture)
{
    for (std::uint32_t& pixel : picture.pixels) pixel &= 0xffffff;
    return picture.pixels;
}

std::vector<GstElement*> elementsOf(GstElement* pipeline, const char* factory)
{
    std::vector<GstElement*> elements;
    GstIterator* const found = gst_bin_iterate_all_by_element_factory_name(GST_BIN(pipeline), factory);
    for (GValue element = G_VALUE_INIT; gst_iterator_next(found, &element) == GST_ITERATOR_OK;
         g_value_unset(&element))
        elements.push_back(GST_ELEMENT(g_value_get_object(&element)));
    gst_iterator_free(found);
    return elements;
}

class GraphWindow : public testing::TestWithParam<QvxBackgroundType> {};

} // namespace

// The graph's own preview, which shows something only when it is told to, and one that comes later.
TEST_P(GraphWindow, ShowsTheMix)
{
    const TestWindow own(0), added(size.mWidth);
    auto feature = makeFeature(size);
    feature.mVideo.mValue.mMixer.mValue.mBackground.mType = GetParam();
    feature.mVideo.mValue.mPreview.mEnabled = true;
    feature.mVideo.mValue.mPreview.mValue.mWindowId = unsigned(own.handle());
    QvxGraph graph(feature);
    EXPECT_EQ(graph.startPreview(), NOT_READY);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    int id = -1;
    EXPECT_EQ(graph.addPreview(added.handle(), id), WRONG_STATE);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    Mixer::QvxVideoOverlayInfo place;
    place.mX = 100;
    place.mY = 50;
    place.mSize = {200, 101};
    place.mAlpha = 60;
    int source;
    ASSERT_EQ(graph.addSource(camera(), place, source), SUCCESS);
    GstElement* const mixed = GraphImpl::of(&graph)->getVideoTee();
    while ((grab(mixed).at(150, 100) & 0xff0000) == 0) {
    }
    const auto wanted = opaque(grab(mixed));

    ASSERT_EQ(graph.addPreview(added.handle(), id), SUCCESS);
    EXPECT_TRUE(added.shows(wanted));
    EXPECT_NE(own.pixels(), wanted);
    ASSERT_EQ(graph.startPreview(), SUCCESS);
    EXPECT_TRUE(own.shows(wanted));

    ASSERT_EQ(graph.stopPreview(), SUCCESS);
    EXPECT_EQ(graph.removePreview(id + 1), INVALID_PARAMETER);
    ASSERT_EQ(graph.removePreview(id), SUCCESS);
    EXPECT_EQ(graph.removePreview(id), INVALID_PARAMETER);
    ASSERT_EQ(graph.removeSource(source), SUCCESS);
    g_usleep(200000);
    EXPECT_EQ(own.pixels(), wanted) << "nothing may be drawn now";
}

INSTANTIATE_TEST_SUITE_P(Backgrounds, GraphWindow, testing::Values(BACKGROUND_COLOR, BACKGROUND_TRANSPARENT));

// The host closes its windows and forgets the previews in them: nothing else stops.
TEST(GraphWindow, OutlivesItsWindows)
{
    auto own = std::make_unique<TestWindow>(0), added = std::make_unique<TestWindow>(windowSize.mWidth);
    auto feature = makeFeature(windowSize);
    feature.mVideo.mValue.mPreview.mEnabled = true;
    feature.mVideo.mValue.mPreview.mValue.mWindowId = unsigned(own->handle());
    QvxGraph graph(feature);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    ASSERT_EQ(graph.startPreview(), SUCCESS);
    int id;
    ASSERT_EQ(graph.addPreview(added->handle(), id), SUCCESS);
    g_usleep(200000);
    own.reset();
    added.reset();
    g_usleep(300000);
    const Flow picture(GraphImpl::of(&graph)->getVideoTee(), "sink");
    g_usleep(500000);
    EXPECT_GT(picture.count(), 20);
    EXPECT_EQ(graph.removePreview(id), SUCCESS);
    EXPECT_EQ(graph.stopPreview(), SUCCESS);
    EXPECT_EQ(graph.destroyGraph(), SUCCESS);
}

// A preview that fails for whatever reason takes nothing else with it.
TEST(GraphWindow, FailsAlone)
{
    auto feature = makeFeature(windowSize);
    feature.mVideo.mValue.mPreview.mEnabled = true;
    QvxGraph graph(feature);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    int id;
    ASSERT_EQ(graph.addPreview(0, id), SUCCESS);
    g_usleep(200000);
    GraphImpl& impl = *GraphImpl::of(&graph);
    std::vector<GstElement*> queues; // of the two previews
    for (GstElement* queue : elementsOf(impl.getPipeline(), "queue")) {
        GstPad* const pad = gst_element_get_static_pad(queue, "src");
        GstCaps* const caps = gst_pad_get_current_caps(pad);
        if (GstHelper::hasD3D11Memory(caps)) queues.push_back(queue);
        gst_caps_unref(caps);
        gst_object_unref(pad);
    }
    ASSERT_EQ(queues.size(), 2u);
    for (GstElement* queue : queues) {
        GstElement* const fault = GstHelper::createElement("identity");
        g_object_set(fault, "error-after", 3, nullptr);
        EXPECT_TRUE(GstHelper::insertElement(queue, fault));
    }
    g_usleep(200000);
    const Flow picture(impl.getVideoTee(), "sink");
    g_usleep(500000);
    EXPECT_GT(picture.count(), 20);
    EXPECT_EQ(graph.removePreview(id), SUCCESS);
}

// The preview of an HDR graph is converted, unless its sink says that the display shows HDR.
TEST(GraphWindow, FollowsTheDisplayIntoHDR)
{
    auto feature = makeFeature(windowSize);
    feature.mVideo.mValue.mPreview.mEnabled = true;
    feature.mVideo.mValue.mHDR.mEnabled = true;
    QvxGraph graph(feature);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    GstElement* const pipeline = GraphImpl::of(&graph)->getPipeline();
    const Flow picture(GraphImpl::of(&graph)->getVideoTee(), "sink");
    for (const bool hdr : {true, true, false, false, true, false}) {
        g_signal_emit_by_name(elementsOf(pipeline, "d3d11videosink").at(0), "hdr-event", hdr);
        const std::size_t converters = hdr ? 0 : 1;
        for (int i = 0; i < 100 && elementsOf(pipeline, "qvxd3d11hdr2sdr").size() != converters; ++i)
            g_usleep(20000);
        EXPECT_EQ(elementsOf(pipeline, "qvxd3d11hdr2sdr").size(), converters);
    }
    const int before = picture.count();
    g_usleep(300000);
    EXPECT_GT(picture.count(), before + 10);
}
