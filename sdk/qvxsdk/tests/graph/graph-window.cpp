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
    const GstPtr<GstIterator> found(gst_bin_iterate_all_by_element_factory_name(GST_BIN(pipeline), factory));
    for (GValue element = G_VALUE_INIT; gst_iterator_next(found.get(), &element) == GST_ITERATOR_OK;
         g_value_unset(&element))
        elements.push_back(GST_ELEMENT(g_value_get_object(&element)));
    return elements;
}

class GraphWindow : public testing::TestWithParam<QvxBackgroundType> {};

} // namespace

// The graph's own preview, which renders only between startPreview and stopPreview, and an added one.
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
    const Flow frames(mixed, "sink");
    EXPECT_EQ(graph.removePreview(id + 1), INVALID_PARAMETER);
    ASSERT_EQ(graph.removePreview(id), SUCCESS);
    EXPECT_EQ(graph.removePreview(id), INVALID_PARAMETER);
    ASSERT_EQ(graph.removeSource(source), SUCCESS);
    EXPECT_TRUE(frames.advances(12));
    EXPECT_EQ(own.pixels(), wanted) << "nothing may be drawn now";
}

INSTANTIATE_TEST_SUITE_P(Backgrounds, GraphWindow, testing::Values(BACKGROUND_COLOR, BACKGROUND_TRANSPARENT));

// The host may close windows that still have previews, but cannot add a preview to a closed one.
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
    const std::uint64_t closed = added->handle();
    own.reset();
    added.reset();
    g_usleep(300000);
    EXPECT_TRUE(Flow(GraphImpl::of(&graph)->getVideoTee(), "sink").advances(20));
    int refused = -1;
    EXPECT_EQ(graph.addPreview(closed, refused), INVALID_PARAMETER);
    EXPECT_EQ(refused, -1);
    EXPECT_EQ(graph.removePreview(id), SUCCESS);
    EXPECT_EQ(graph.stopPreview(), SUCCESS);
    EXPECT_EQ(graph.destroyGraph(), SUCCESS);
}

// A failing preview affects nothing else.
TEST(GraphWindow, FailsAlone)
{
    auto feature = makeFeature(windowSize);
    feature.mVideo.mValue.mPreview.mEnabled = true;
    QvxGraph graph(feature);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    int id;
    ASSERT_EQ(graph.addPreview(0, id), SUCCESS);
    ASSERT_EQ(graph.startPreview(), SUCCESS);
    GraphImpl& impl = *GraphImpl::of(&graph);
    const Flow frames(impl.getVideoTee(), "sink");
    EXPECT_TRUE(frames.advances(10));
    const auto queues = elementsOf(impl.getPipeline(), "queue"); // of the two previews
    ASSERT_EQ(queues.size(), 2u);
    for (GstElement* queue : queues) {
        GstElement* const fault = GstHelper::createElement("identity");
        g_object_set(fault, "error-after", 3, nullptr);
        EXPECT_TRUE(GstHelper::insertElement(queue, fault));
    }
    EXPECT_TRUE(frames.advances(60));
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
    const Flow frames(GraphImpl::of(&graph)->getVideoTee(), "sink");
    for (const bool hdr : {true, true, false, false, true, false}) {
        g_signal_emit_by_name(elementsOf(pipeline, "d3d11videosink").at(0), "hdr-event", hdr);
        const std::size_t converters = hdr ? 0 : 1;
        EXPECT_TRUE(waitFor([&] { return elementsOf(pipeline, "qvxd3d11hdr2sdr").size() == converters; }));
    }
    EXPECT_TRUE(frames.advances(10));
}

// The graph's own preview demands only a few frames while its window is small.
TEST(GraphWindow, ASmallPreviewIsAThumbnail)
{
    using DataFlow::Demand;
    const TestWindow window(0);
    window.resize({160, 90});
    auto feature = makeFeature(windowSize);
    feature.mVideo.mValue.mPreview.mEnabled = true;
    feature.mVideo.mValue.mPreview.mValue.mWindowId = unsigned(window.handle());
    QvxGraph graph(feature);
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    ASSERT_EQ(graph.runGraph(), SUCCESS);
    GraphImpl& impl = *GraphImpl::of(&graph);
    const auto reaches = [&](Demand::Level level) {
        return waitFor([&] { return impl.getVideoFeed().demand.getLevel() == level; });
    };
    EXPECT_TRUE(reaches(Demand::Idle));
    ASSERT_EQ(graph.startPreview(), SUCCESS);
    ASSERT_TRUE(reaches(Demand::Thumbnail));

    const Flow frames(impl.getVideoTee(), "sink", false);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(frames.advances(5));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 2 * Demand::thumbnailInterval);

    window.resize(windowSize);
    EXPECT_TRUE(reaches(Demand::Full));
    ASSERT_EQ(graph.stopPreview(), SUCCESS);
    EXPECT_TRUE(reaches(Demand::Idle));
}
