// GraphOutputs on a real SDK graph and a real RTMP server: the paths that the window's journeys do not take.
#include "Doldraven/Manager/Output/EncoderChoice.h"
#include "Doldraven/Manager/Output/GraphOutputs.h"
#include "tests/harness/media.h"
#include "tests/harness/rtmp.h"
#include "tests/ui/UiTest.h"
#include <atomic>
#include <gst/gst.h>
#include <optional>
#include <qvxsdk/qvxsdk.h>

using namespace QVXSDK;
using namespace vc::harness;

namespace {

constexpr VideoMode smallMode{{320, 180}, 30};

// The newest software encoder of this process, kept so that a test can let it fail.
std::atomic<GstElement*> encoder = nullptr;

gboolean keepEncoder(GSignalInvocationHint*, guint, const GValue* arguments, gpointer)
{
    GstElement* const element = GST_ELEMENT(g_value_get_object(&arguments[1]));
    const GstElementFactory* const factory = gst_element_get_factory(element);
    if (factory && g_str_equal(GST_OBJECT_NAME(factory), "x264enc"))
        if (gpointer const last = encoder.exchange(GST_ELEMENT(gst_object_ref(element))))
            gst_object_unref(last);
    return TRUE;
}

class GraphOutputsTest : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        ASSERT_EQ(QvxCore::init(Log::LOG_LEVEL_NONE, Log::LOG_TYPE_REALTIME, nullptr), SUCCESS);
    }
    static void TearDownTestSuite() { QvxCore::uninit(); }

    void SetUp() override { replaceGraph(); }

    void replaceGraph()
    {
        outputs.detach();
        Graph::QvxGraphFeature feature;
        feature.mAudio.mEnabled = feature.mAudio.mValue.mMixer.mEnabled = true;
        feature.mVideo.mEnabled = feature.mVideo.mValue.mMixer.mEnabled = true;
        feature.mVideo.mValue.mMixer.mValue.mResolution = {smallMode.size.width(), smallMode.size.height()};
        feature.mVideo.mValue.mMixer.mValue.mFrameRate = {30, 1};
        graph.emplace(feature);
        ASSERT_EQ(graph->createGraph(), SUCCESS);
        ASSERT_EQ(graph->runGraph(), SUCCESS);
        outputs.attach(&*graph);
    }

    OutputResult await(const std::function<void(GraphOutputs::Started)>& operation)
    {
        std::optional<OutputResult> result;
        operation([&](const OutputResult& outcome) { result = outcome; });
        EXPECT_TRUE(uitest::waitFor([&] { return result.has_value(); }));
        return result.value();
    }

    OutputResult record(const std::string& name)
    {
        const QString path = QString::fromStdString(folder / name);
        return await([&](auto started) { outputs.startRecord(path, {.mode = smallMode}, started); });
    }

    OutputResult stream(const QList<StreamTargetInfo>& targets)
    {
        return await([&](auto started) { outputs.startMultiStream(targets, {}, started); });
    }

    bool waitForFrames(int encoderId)
    {
        return uitest::waitFor([&] {
            Encoder::QvxEncoderStats stats;
            return graph->getEncoderStats(encoderId, stats) == SUCCESS && stats.mFrameCount >= 10;
        });
    }

    int encoderCount()
    {
        int count = 0;
        Encoder::QvxEncoderStats stats;
        for (int id = 0; id < 20; ++id) count += graph->getEncoderStats(id, stats) == SUCCESS;
        return count;
    }

    Folder folder;
    std::optional<Graph::QvxGraph> graph;
    GraphOutputs outputs;
};

TEST_F(GraphOutputsTest, DetachCompletesTheFileAndForgetsItsIds)
{
    ASSERT_TRUE(record("first.mp4").ok());
    EXPECT_EQ(record("second.mp4").code, OutputResult::AlreadyRunning);
    ASSERT_TRUE(waitForFrames(0));

    replaceGraph();
    EXPECT_FALSE(outputs.isRecording());
    EXPECT_GT(Media(folder / "first.mp4").video().frames, 0u);
    EXPECT_TRUE(record("second.mp4").ok());

    outputs.detach();
    EXPECT_EQ(record("third.mp4").code, OutputResult::NoGraph);
}

TEST_F(GraphOutputsTest, ARefusedFileLeavesNoEncoder)
{
    EXPECT_EQ(record("missing/folder.mp4").text, OutputResult::createRecordError);
    EXPECT_EQ(encoderCount(), 0);
    EXPECT_TRUE(outputs.isIdle());
}

TEST_F(GraphOutputsTest, AStartThatFailsHalfWayIsUndone)
{
    const RtmpServer server;
    const StreamTargetInfo good{.strServerUrl = QString::fromStdString(server.url()),
                                .strKey = "good",
                                .nWidth = 320,
                                .nHeight = 180,
                                .nFps = 30,
                                .nBitrate = 500};
    StreamTargetInfo withoutKey = good, withoutSize = good;
    withoutKey.strKey.clear();
    withoutSize.nWidth = 0;

    const QList<StreamTargetInfo> failingStarts[] = {{}, {withoutKey}, {good, withoutSize}};
    for (const auto& targets : failingStarts) {
        SCOPED_TRACE(&targets - failingStarts);
        EXPECT_FALSE(stream(targets).ok());
        EXPECT_FALSE(outputs.isMultiStreaming());
        EXPECT_EQ(encoderCount(), 0);
    }

    ASSERT_TRUE(stream({withoutKey, good}).ok());
    ASSERT_EQ(outputs.streamTargets().size(), 1);
    EXPECT_EQ(stream({good}).code, OutputResult::AlreadyRunning);
    EXPECT_TRUE(uitest::waitFor([&] { return outputs.streamTargets()[0].nStatus == StreamTargetInfo::Ok; }));
}

TEST_F(GraphOutputsTest, AServerHasTimeToAnswerBeforeItCountsAsFailed)
{
    const RtmpServer slow;
    RtmpServer dead;
    dead.stop();
    slow.freeze();
    QList<StreamTargetInfo> targets;
    for (const std::string& url : {slow.url(), dead.url()})
        targets.append({.strServerUrl = QString::fromStdString(url),
                        .strKey = "show",
                        .nWidth = 320,
                        .nHeight = 180,
                        .nFps = 30,
                        .nBitrate = 500});
    ASSERT_TRUE(stream(targets).ok());
    const auto hasStatus = [&](int target, StreamTargetInfo::Status status) {
        return [=, this] { return outputs.streamTargets()[target].nStatus == status; };
    };
    EXPECT_FALSE(uitest::waitFor(hasStatus(0, StreamTargetInfo::Failed), std::chrono::seconds(4)));
    EXPECT_TRUE(hasStatus(1, StreamTargetInfo::Unstable)());
    slow.thaw();
    EXPECT_TRUE(uitest::waitFor(hasStatus(0, StreamTargetInfo::Ok)));
    EXPECT_TRUE(uitest::waitFor(hasStatus(1, StreamTargetInfo::Failed)));
}

TEST_F(GraphOutputsTest, AFailureIsShownUntilTheStreamIsLive)
{
    RtmpServer server;
    server.freeze();
    g_signal_add_emission_hook(g_signal_lookup("element-added", GST_TYPE_BIN), 0, keepEncoder, nullptr,
                               nullptr);
    ASSERT_TRUE(stream({{.strServerUrl = QString::fromStdString(server.url()),
                         .strKey = "show",
                         .nWidth = 320,
                         .nHeight = 180,
                         .nFps = 30,
                         .nBitrate = 500}})
                    .ok());
    const auto hasStatus = [&](StreamTargetInfo::Status status) {
        return [=, this] { return outputs.streamTargets()[0].nStatus == status; };
    };
    ASSERT_TRUE(uitest::waitFor([] { return encoder.load() != nullptr; }));
    GstElement* const failing = encoder.exchange(nullptr);
    GST_ELEMENT_ERROR(failing, LIBRARY, ENCODE, ("The test lets it fail."), (nullptr));
    gst_object_unref(failing);
    ASSERT_TRUE(uitest::waitFor(hasStatus(StreamTargetInfo::Failed)));
    EXPECT_FALSE(uitest::waitFor(hasStatus(StreamTargetInfo::Unstable), std::chrono::seconds(2)));
    server.thaw();
    EXPECT_TRUE(uitest::waitFor(hasStatus(StreamTargetInfo::Ok)));
}

TEST_F(GraphOutputsTest, AStreamWhoseEncoderFailsComesBack)
{
    const RtmpServer server;
    g_signal_add_emission_hook(g_signal_lookup("element-added", GST_TYPE_BIN), 0, keepEncoder, nullptr,
                               nullptr);
    // Stored by an earlier version, which kept a line break.
    ASSERT_TRUE(stream({{.strServerUrl = QString::fromStdString(server.url()) + "\n",
                         .strKey = "sh\now",
                         .nWidth = 320,
                         .nHeight = 180,
                         .nFps = 30,
                         .nBitrate = 500}})
                    .ok());
    const auto reaches = [&](StreamTargetInfo::Status status) {
        return uitest::waitFor([&] { return outputs.streamTargets()[0].nStatus == status; });
    };
    ASSERT_TRUE(reaches(StreamTargetInfo::Ok));
    const auto connected = time(nullptr);
    ASSERT_TRUE(uitest::waitFor([&] { return time(nullptr) > connected; })) << "the files would share a name";
    GstElement* const failing = encoder.exchange(nullptr);
    ASSERT_TRUE(failing);
    GST_ELEMENT_ERROR(failing, LIBRARY, ENCODE, ("The test lets it fail."), (nullptr));
    gst_object_unref(failing);
    EXPECT_TRUE(uitest::waitFor([&] { return server.recordings("show").size() == 2; }));
    EXPECT_TRUE(reaches(StreamTargetInfo::Ok));
}

} // namespace
