// The chroma key through its C interface.
#include "platform/paths/paths.h"
#include "video/chromakey/chromakey.h"
#include "video/chromakey/tests/scene.h"
#include <gtest/gtest.h>

using namespace vc::harness;
using namespace vc::video;
using namespace std::chrono_literals;

namespace {

bool eventually(const auto& condition)
{
    for (int i = 0; i < 10000; ++i, std::this_thread::sleep_for(3ms))
        if (condition()) return true;
    return false;
}

class ChromaKey : public testing::Test {
protected:
    ~ChromaKey() override { qvxDeleteChromaKeyVideoProcessor(key); }

    TestFrame process(Format format = Format::bgra)
    {
        TestFrame result = scene.frame(format);
        const Frame view = result;
        EXPECT_TRUE(qvxChromaKeyVideoProcessorProcess(key, &view));
        return result;
    }

    const Scene scene{161, 90};
    const TestFrame plate = Scene{80, 45}.plate(); // it is stretched
    const Frame plateView = plate;
    CQorvChromaKeyVideoProcessor* const key = qvxCreateChromaKeyVideoProcessor(161, 90, &plateView, 0);
};

} // namespace

TEST_F(ChromaKey, KeysEachFrameInEveryFormat)
{
    const ChromaKeyProcessorConfig fast{.highPerformanceMode = 1};
    EXPECT_TRUE(qvxChromaKeyVideoProcessorSetConfig(key, &fast));
    for (const Format format : {Format::bgra, Format::rgba, Format::rgb10a2}) {
        EXPECT_EQ(process(format).at(5, 5)[3], 0);
        const Rgba kept = process(format).at(80, 70), expected = scene.subject(80, 70);
        for (int c = 0; c < 4; ++c) EXPECT_NEAR(kept[c], expected[c], 0.015);
    }
}

TEST_F(ChromaKey, RefusesBadArguments)
{
    EXPECT_FALSE(qvxCreateChromaKeyVideoProcessor(0, 1, &plateView, 0));
    EXPECT_FALSE(qvxCreateChromaKeyVideoProcessor(1, 1, nullptr, 0));
    EXPECT_FALSE(qvxChromaKeyVideoProcessorProcess(key, &plateView));
    EXPECT_FALSE(qvxChromaKeyVideoProcessorSetColorProtectionRegion(key, 5, &plateView));
    EXPECT_TRUE(qvxChromaKeyVideoProcessorSetColorProtectionRegion(key, 4, &plateView));
    bool supported = true;
    EXPECT_TRUE(qvxGetChromaKeyVideoProcessorSupport(false, "isBlueScreen", &supported));
    EXPECT_FALSE(supported);
    EXPECT_FALSE(qvxGetChromaKeyVideoProcessorSupport(false, "alphaDebugMode", &supported));
    EXPECT_FALSE(qvxGetChromaKeyVideoProcessorSupport(false, nullptr, &supported));
}

TEST_F(ChromaKey, ReportsDepthOnlyWithTheLibrary)
{
    static std::atomic<int> distance;
    static std::atomic<float> ratio;
    const auto report = [](const QvxDepthMap*, int far, float share, long long) {
        ratio = share, distance = far;
    };
    EXPECT_FALSE(qvxChromaKeyVideoProcessorLoadDepthModel(key, L"/nowhere"));
    EXPECT_FALSE(qvxChromaKeyVideoProcessorStartDepthInfoCallback(key, report, 0, 5));
    ASSERT_TRUE(qvxChromaKeyVideoProcessorLoadDepthModel(
        key, (vc::paths::program() / "../test-programs").wstring().c_str()));
    ASSERT_TRUE(qvxChromaKeyVideoProcessorStartDepthInfoCallback(key, report, 0, 5));
    EXPECT_TRUE(eventually([&] { return distance == 100; }));
    EXPECT_TRUE(eventually([&] { return process(), distance == 75; }));
    EXPECT_TRUE(qvxChromaKeyVideoProcessorUnloadDepthModel(key));
    EXPECT_NEAR(ratio, 0.23, 0.04);
}
