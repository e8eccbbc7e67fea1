// GraphOutputs on a real SDK graph and a real RTMP server: the paths that the window's journeys do not take.
#include "Doldraven/Manager/Output/EncoderChoice.h"
#include "Doldraven/Manager/Output/GraphOutputs.h"
#include "tests/harness/media.h"
#include "tests/harness/rtmp.h"
#include "tests/ui/UiTest.h"
#include <optional>
#include <qvxsdk/qvxsdk.h>

using namespace QVXSDK;
using namespace vc::harness;

namespace {

constexpr VideoMode smallMode{{320, 180}, 30};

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

} // namespace
