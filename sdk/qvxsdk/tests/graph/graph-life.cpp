#include "qvxsdk/Graph/GraphImpl.h"
#include "test-source.h"
#include <thread>

using namespace tests;
using namespace std::chrono_literals;

// Without any source the background and the silence flow already.
TEST(GraphLife, RunsWithoutSources)
{
    QvxGraph graph(makeFeature());
    EXPECT_EQ(graph.runGraph(), NOT_RUNNING);
    EXPECT_EQ(graph.destroyGraph(), NOT_RUNNING);
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(graph.createGraph(), SUCCESS);
        EXPECT_EQ(graph.createGraph(), NOT_RUNNING);
        ASSERT_EQ(graph.runGraph(), SUCCESS);
        EXPECT_EQ(graph.runGraph(), NOT_RUNNING);
        GraphImpl& impl = *GraphImpl::of(&graph);
        {
            const Flow picture(impl.getVideoTee(), "sink");
            const Flow sound(impl.getAudioTee(), "sink");
            std::this_thread::sleep_for(1s);
            EXPECT_NEAR(picture.count(), 60, 6);
            EXPECT_NEAR(sound.count(), 100, 10);
        }
        EXPECT_EQ(graph.destroyGraph(), SUCCESS);
    }
}
