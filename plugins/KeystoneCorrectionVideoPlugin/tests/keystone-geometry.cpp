#include "plugins/KeystoneCorrectionVideoPlugin/KeystoneGeometry.h"
#include <gmock/gmock.h>
#include <qvxsdk/Graph/QvxGraphicsAPI.h>

using namespace Keystone;
using namespace QVXSDK::Graph;

namespace {

constexpr QPointF topLeft(0.15, 0.05), topRight(0.85, 0.05), bottomRight(0.85, 0.95), bottomLeft(0.15, 0.95);
constexpr QSize frame(1920, 1080);

// Corners relative to the middle of a frame, for comparing them by place.
QPoint sideOf(QPointF mark)
{
    return {mark.x() < 0.5 ? -1 : 1, mark.y() < 0.5 ? -1 : 1};
}

} // namespace

TEST(KeystoneGeometry, TheMarkedShapeIsExtendedToTheShapeOfTheFrame)
{
    const Area wide{{{96, 54}, {1823, 54}, {1823, 1026}, {96, 1026}}};
    const Area wider{{{-336, 54}, {2254, 54}, {2254, 1026}, {-336, 1026}}};
    const Area tall{{{480, 270}, {1440, 270}, {1440, 810}, {480, 810}}};
    const struct {
        const char* name;
        Marks marks;
        QSize size;
        Area area;
    } cases[] = {
        {"a narrow shape", {topLeft, topRight, bottomRight, bottomLeft}, {100, 100}, wide},
        {"another first corner", {bottomRight, bottomLeft, topLeft, topRight}, {100, 100}, wide},
        {"anticlockwise", {topLeft, bottomLeft, bottomRight, topRight}, {100, 100}, wide},
        {"half the width", {topLeft, topRight, bottomRight, bottomLeft}, {50, 100}, wider},
        {"a flat shape", {{{0.25, 0.4}, {0.75, 0.4}, {0.75, 0.6}, {0.25, 0.6}}}, {100, 100}, tall},
    };
    for (const auto& row : cases) EXPECT_EQ(correctedArea(row.marks, frame, row.size), row.area) << row.name;
}

TEST(KeystoneGeometry, OnlyConvexShapesAreCorrected)
{
    const Marks rejected[] = {
        {topLeft, topLeft, bottomRight, bottomLeft},           // two corners in one place
        {topLeft, bottomRight, topRight, bottomLeft},          // crossed
        {topLeft, topRight, QPointF(0.3, 0.2), bottomLeft},    // dented
        {{{0.1, 0.5}, {0.4, 0.5}, {0.6, 0.5}, {0.9, 0.5}}},    // on one line
        {{{0.1, 0.1}, {0.9, 0.1}, {0.9, 0.1001}, {0.1, 0.9}}}, // almost a triangle
        {},
    };
    for (const Marks& marks : rejected) {
        EXPECT_FALSE(isConvex(marks));
        EXPECT_EQ(correctedArea(marks, frame), std::nullopt);
    }
    EXPECT_EQ(correctedArea({topLeft, topRight, bottomRight, bottomLeft}, {}), std::nullopt);

    // Extended by this much, the near side of a steep trapezoid would lie behind the camera.
    const Marks steep{{{0.45, 0.2}, {0.55, 0.2}, {0.95, 0.9}, {0.05, 0.9}}};
    const Area area = correctedArea(steep, frame, {100, 10}).value();
    EXPECT_LT(area[0].y(), 0.2 * frame.height());
    EXPECT_GT(area[2].y(), 0.9 * frame.height());
    EXPECT_GT(area[2].x(), area[3].x());
}

TEST(KeystoneGeometry, MarksFollowATurnedPreview)
{
    constexpr QPoint tl(-1, -1), tr(1, -1), br(1, 1), bl(-1, 1);
    const struct {
        QvxFlipMethod flip;
        QPoint topLeft, topRight; // where the preview shows these corners of the frame
        bool sideways;
    } cases[] = {
        {FLIP_METHOD_NONE, tl, tr, false},
        {FLIP_METHOD_CLOCKWISE, tr, br, true},
        {FLIP_METHOD_ROTATE_180, br, bl, false},
        {FLIP_METHOD_COUNTERCLOCKWISE, bl, tl, true},
        {FLIP_METHOD_HORIZONTAL, tr, tl, false},
        {FLIP_METHOD_VERTICAL, bl, br, false},
        {FLIP_METHOD_UPPER_LEFT_DIAGONAL, tl, bl, true},
        {FLIP_METHOD_UPPER_RIGHT_DIAGONAL, br, tr, true},
    };
    const Marks marks{topLeft, topRight, bottomRight, bottomLeft};
    for (const auto& row : cases) {
        const Marks shown = toPreview(marks, row.flip);
        EXPECT_EQ(sideOf(shown[0]), row.topLeft) << row.flip;
        EXPECT_EQ(sideOf(shown[1]), row.topRight) << row.flip;
        EXPECT_EQ(toPreview(frame, row.flip), row.sideways ? frame.transposed() : frame) << row.flip;
        const Marks back = toCamera(shown, row.flip);
        for (int i = 0; i < 4; ++i) EXPECT_LT(QLineF(back[i], marks[i]).length(), 1e-9) << row.flip;
    }
}
