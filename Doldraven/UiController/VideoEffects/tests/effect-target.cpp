#include "Doldraven/UiController/VideoEffects/EffectTarget.h"
#include <gtest/gtest.h>

namespace {

enum State { Main, Copy, Failed, Opening, Picture };

GraphVideoSourceInfo source(int id, State state)
{
    return {.nSourceId = id,
            .nWidth = 640,
            .nHeight = 360,
            .bBuildFail = state == Failed,
            .nSourceType = state == Picture ? GRAPH_SOURCE_IMAGE : GRAPH_SOURCE_VIDEO_DEVICE,
            .bIsCopySource = state == Copy,
            .bOpening = state == Opening};
}

} // namespace

TEST(EffectTarget, IsTheSourceThatHasTheCameraOpen)
{
    const QList<EffectTarget::Scene> scenes{
        {"A",
         {{"cam", source(1, Copy)},
          {"cam_FillMode1", source(2, Copy)},
          {"second", source(3, Main)},
          {"broken", source(4, Copy)},
          {"orphan", source(5, Copy)},
          {"picture", source(6, Picture)}}},
        {"B", {{"cam", source(1, Main)}, {"broken", source(2, Failed)}, {"starting", source(3, Opening)}}},
        {"A_vertical", {{"cam", source(1, Copy)}, {"second", source(2, Copy)}, {"upright", source(9, Main)}}},
    };
    const struct {
        const char *graphId, *deviceId;
        const char* expectedGraph; // null for no target
        int expectedSource = -1;
        bool failed = false;
    } cases[] = {
        {"B", "cam", "B", 1},
        {"A", "cam", "B", 1},
        {"A", "cam_FillMode1", "B", 1},
        {"A_vertical", "cam", "B", 1},
        {"A_vertical", "second", "A", 3},
        {"A_vertical", "upright", "A_vertical", 9},
        {"A", "broken", "B", -1, true},
        {"B", "starting", "B", -1},
        {"A", "orphan", nullptr},
        {"A", "picture", nullptr},
        {"A", "starting", nullptr}, // only another scene has it
        {"A", "", nullptr},
        {"C", "cam", nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.graphId) + " " + c.deviceId);
        const auto target = EffectTarget::find(scenes, c.graphId, c.deviceId);
        ASSERT_EQ(target.has_value(), c.expectedGraph != nullptr);
        if (!target) continue;
        EXPECT_EQ(target->graphId, c.expectedGraph);
        EXPECT_EQ(target->deviceId, QString(c.deviceId).remove("_FillMode1"));
        EXPECT_EQ(target->sourceId, c.expectedSource);
        EXPECT_EQ(target->failed, c.failed);
        EXPECT_EQ(target->size, QSize(640, 360));
    }
}
