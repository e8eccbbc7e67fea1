// Selecting, moving and resizing a source, as tables of cases.
#include "Doldraven/UiController/Preview/Orientation.h"
#include "Doldraven/UiController/Preview/SourceGeometry.h"
#include <gtest/gtest.h>

using namespace SourceGeometry;

void PrintTo(const QRect& rect, std::ostream* out)
{
    *out << rect.x() << ", " << rect.y() << ", " << rect.width() << " x " << rect.height();
}

TEST(SourceGeometry, Dragging)
{
    const QRect wide(400, 300, 640, 360);
    const struct {
        const char* name;
        QRect start;
        Grip grip;
        QPoint delta;
        QRect expected;
    } cases[] = {
        {"move", wide, Grip::Body, {100, -50}, {500, 250, 640, 360}},
        {"move snaps to the top left", wide, Grip::Body, {-392, -305}, {0, 0, 640, 360}},
        {"move snaps to the bottom right", wide, Grip::Body, {885, 412}, {1280, 720, 640, 360}},
        {"move leaves the canvas", wide, Grip::Body, {-450, 0}, {-50, 300, 640, 360}},
        {"no movement does not snap", {4, 4, 640, 360}, Grip::Body, {0, 0}, {4, 4, 640, 360}},
        {"bottom right grows", wide, Grip::BottomRight, {320, 180}, {400, 300, 960, 540}},
        {"top left grows", wide, Grip::TopLeft, {-160, -90}, {240, 210, 800, 450}},
        {"top right shrinks", wide, Grip::TopRight, {-160, 90}, {400, 390, 480, 270}},
        {"bottom left shrinks", wide, Grip::BottomLeft, {160, -90}, {560, 300, 480, 270}},
        {"sideways keeps the ratio", wide, Grip::BottomRight, {337, 0}, {400, 300, 896, 504}},
        {"past the anchor stops at a fifth", wide, Grip::TopLeft, {2000, 2000}, {656, 444, 384, 216}},
        {"height limits a tall source", {0, 0, 300, 600}, Grip::BottomRight, {-900, -900}, {0, 0, 108, 216}},
        {"stops at twice the canvas", wide, Grip::BottomRight, {9000, 9000}, {400, 300, 3840, 2160}},
        {"snaps to the full canvas", {0, 0, 640, 360}, Grip::BottomRight, {1274, 716}, {0, 0, 1920, 1080}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(dragged(c.start, c.grip, c.delta, {1920, 1080}, 10), c.expected) << c.name;
}

TEST(SourceGeometry, Grips)
{
    const QRect frame(100, 100, 200, 100);
    const struct {
        const char* name;
        QRect frame;
        QPoint point;
        Grip expected;
    } cases[] = {
        {"middle", frame, {200, 150}, Grip::Body},
        {"edge", frame, {200, 100}, Grip::Body},
        {"beside an edge", frame, {200, 97}, Grip::None},
        {"just outside a corner", frame, {96, 96}, Grip::TopLeft},
        {"far outside a corner", frame, {90, 90}, Grip::None},
        {"top right", frame, {295, 105}, Grip::TopRight},
        {"bottom left", frame, {105, 195}, Grip::BottomLeft},
        {"bottom right", frame, {299, 199}, Grip::BottomRight},
        {"a tiny frame can be moved", {0, 0, 18, 18}, {9, 9}, Grip::Body},
        {"no frame", {}, {0, 0}, Grip::None},
    };
    for (const auto& c : cases) EXPECT_EQ(gripAt(c.frame, c.point), c.expected) << c.name;
}

TEST(SourceGeometry, TheFrontMostSourceIsHit)
{
    const QList<QRect> backToFront{{0, 0, 100, 100}, {50, 50, 100, 100}};
    EXPECT_EQ(frontMostAt(backToFront, {60, 60}), 1);
    EXPECT_EQ(frontMostAt(backToFront, {10, 10}), 0);
    EXPECT_EQ(frontMostAt(backToFront, {140, 10}), -1);
}

TEST(SourceGeometry, MappingBetweenCanvasAndView)
{
    EXPECT_EQ(ViewMapping({1920, 1080}, {742, 417}).toView({0, 0, 1920, 1080}), QRect(0, 0, 742, 417));
    EXPECT_TRUE(ViewMapping({}, {100, 100}).toView({0, 0, 10, 10}).isEmpty());

    const ViewMapping barsAtTheSides({1080, 1920}, {1000, 480});
    EXPECT_EQ(barsAtTheSides.picture(), QRect(365, 0, 270, 480));
    EXPECT_EQ(barsAtTheSides.toView({-400, 400, 800, 800}), QRect(265, 100, 200, 200));
    EXPECT_EQ(barsAtTheSides.toCanvas(QPoint(500, 240)), QPoint(540, 960));
}

TEST(SourceGeometry, ToolBarStaysBesideTheFrameAndInsideTheView)
{
    const std::pair<QRect, QPoint> cases[] = {
        {{100, 100, 300, 200}, {100, 60}}, // above
        {{100, 0, 300, 200}, {100, 200}},  // below
        {{-50, 100, 350, 200}, {140, 60}}, // at its right end when the left one is cut off
        {{0, -20, 800, 500}, {0, 0}},      // inside
        {{750, 100, 300, 200}, {640, 60}}, {{-250, 100, 300, 200}, {0, 60}},
    };
    for (const auto& [frame, position] : cases)
        EXPECT_EQ(toolBarPosition(frame, {160, 40}, {800, 450}), position) << testing::PrintToString(frame);
}

TEST(Orientation, StepsComposeLikeTurnsAndMirrors)
{
    using namespace Orientation;
    for (int value = 0; value < 8; ++value) {
        const Flip flip = Flip(value);
        EXPECT_EQ(after(after(flip, RotateRight), RotateLeft), flip);
        EXPECT_EQ(after(after(flip, MirrorHorizontally), MirrorHorizontally), flip);
        EXPECT_EQ(after(after(flip, MirrorHorizontally), MirrorVertically),
                  after(after(flip, RotateRight), RotateRight));
        EXPECT_EQ(after(after(flip, MirrorHorizontally), RotateRight),
                  after(after(flip, RotateRight), MirrorVertically));
    }
    EXPECT_EQ(after(Flip(8), RotateLeft), 8);
}
