// The keystone correction in the hands of its user: a camera films a trapezoid, the mouse drags the corners
// in the preview, and the recording is measured.
#include "Doldraven/Interface/PluginIds.h"
#include "Doldraven/Manager/Camera/Camera.h"
#include "plugins/tests/CameraStudio.h"
#include "ui/PreviewOverlay.h"
#include <QPainter>
#include <QProcess>
#include <qvxsdk/qvxsdk.h>

using namespace QVXSDK::Graph;

namespace {

constexpr int PageWidth = 260;
using Corners = std::array<QPointF, 4>; // as fractions of the camera's frame
constexpr Corners defaults{{{0.15, 0.05}, {0.85, 0.05}, {0.85, 0.95}, {0.15, 0.95}}};
constexpr Corners trapezoid{{{0.28, 0.17}, {0.69, 0.11}, {0.91, 0.86}, {0.13, 0.8}}};

void xdotool(const QString& arguments)
{
    ASSERT_EQ(QProcess::execute("xdotool", arguments.split(' ')), 0);
}

// The difference between the farthest and the nearest edge of the bright area, as seen along several lines.
template <class IsBright>
int unevenness(int length, IsBright isBright)
{
    int nearest = length, farthest = 0;
    for (const double across : {0.3, 0.4, 0.5, 0.6, 0.7}) {
        int edge = 0;
        while (edge < length && !isBright(edge, across)) ++edge;
        nearest = std::min(nearest, edge);
        farthest = std::max(farthest, edge);
    }
    return farthest - nearest;
}

class KeystoneDialog : public CameraStudio {
protected:
    void TearDown() override
    {
        if (surface) showPreview(false);
        CameraStudio::TearDown();
    }

    // The plug-in's page, and beside it the camera by itself.
    void open(QSize previewSize, QvxFlipMethod turned = FLIP_METHOD_NONE)
    {
        page.resize(PageWidth + previewSize.width(), previewSize.height());
        IPluginInterface& plugin = bindCamera(PluginId::Keystone);
        ASSERT_TRUE(plugin.isFunctionEnabled());
        plugin.getMainUiWidget()->resize(PageWidth, previewSize.height());
        surface = new VideoSurface(&page);
        surface->setGeometry(QRect(QPoint(PageWidth, 0), previewSize));
        surface->show();
        flip = turned;
        surface->setProperty("flip", flip);
        showPreview(true);
        plugin.slotUpdateEditPreviewWidget(&page, surface);
    }

    void showPreview(bool on)
    {
        scene->sdkGraph()->post(
            [=, flip = flip, window = surface->handle(), id = record().nSourceId](QvxGraph& graph) {
                const auto* const camera = Camera::controller(graph, id);
                EXPECT_EQ(on ? camera->showPreview(window, flip) : camera->stopPreview(), QVXSDK::SUCCESS);
            });
        SdkGraph::waitForAll();
    }

    QPoint inPreview(QPointF corner) const
    {
        if (flip == FLIP_METHOD_CLOCKWISE) corner = {1 - corner.y(), corner.x()};
        return QPointF(corner.x() * surface->width(), corner.y() * surface->height()).toPoint();
    }

    VideoSurface* surface = nullptr;
    QvxFlipMethod flip{};
};

struct KeystonePreview : KeystoneDialog, testing::WithParamInterface<QvxFlipMethod> {};

TEST_P(KeystonePreview, AFilmedTrapezoidBecomesARectangle)
{
    QImage picture(Canvas, QImage::Format_RGB32);
    picture.fill(0x303030);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.scale(Canvas.width(), Canvas.height());
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::white);
    painter.drawPolygon(trapezoid.data(), 4);
    painter.end();
    film(picture);

    open(GetParam() == FLIP_METHOD_NONE ? Canvas : Canvas.transposed(), GetParam());
    operate({"OnOffSwitch"});
    for (int i = 0; i < 4; ++i) {
        const auto movePointer = [&](QPointF corner) {
            const QPoint point = surface->mapToGlobal(inPreview(corner));
            xdotool(QString("mousemove %1 %2").arg(point.x()).arg(point.y()));
        };
        movePointer(defaults[i]);
        xdotool("mousedown 1");
        movePointer(trapezoid[i]);
        xdotool("mouseup 1");
    }
    const auto* const marks = surface->findChild<PreviewOverlay*>();
    EXPECT_TRUE(uitest::waitFor([&] {
        return std::ranges::all_of(
            trapezoid, [&](QPointF corner) { return marks->shape().contains(inPreview(corner)); });
    }));
    const QString name = QString("keystone-%1").arg(GetParam());
    uitest::screenshot(page, name + "-corners");

    operate({"btnDoneForDetect"});
    operate({"KeystoneCorrectionModeList", 1});
    for (const char* side : {"Width", "Height"})
        operate({qPrintable(QString("KeystoneCorrection%1PersentSliderMinus").arg(side))});
    const vc::harness::Picture recorded = recordScene().picture(0.4);
    uitest::screenshot(page, name);
    const auto isBright = [&](double x, double y) {
        return (recorded.colour(unsigned(x), unsigned(y)) & 0xff) > 0x98;
    };
    const int width = Canvas.width(), height = Canvas.height();
    EXPECT_LE(unevenness(width, [&](int x, double y) { return isBright(x, y * height); }), 2);
    EXPECT_LE(unevenness(width, [&](int x, double y) { return isBright(width - 1 - x, y * height); }), 2);
    EXPECT_LE(unevenness(height, [&](int y, double x) { return isBright(x * width, y); }), 2);
    EXPECT_LE(unevenness(height, [&](int y, double x) { return isBright(x * width, height - 1 - y); }), 2);
    EXPECT_FALSE(isBright(2, height / 2) || isBright(width / 2, 2)) << "it fills the frame";
}

INSTANTIATE_TEST_SUITE_P(Turned, KeystonePreview, testing::Values(FLIP_METHOD_NONE, FLIP_METHOD_CLOCKWISE));

TEST_F(KeystoneDialog, CornersMoveOnlyWhileTheyAreEditedAndKeepTheirOrder)
{
    open(Canvas);
    const auto* const marks = surface->findChild<PreviewOverlay*>();
    const auto [root, sub] = DeviceSettingController::pluginPath(settings->getCurrentProfile(), SceneId);
    const SettingsGroup values = SettingsGroup(root.toStdString())
                                     .group(sub.toStdString())
                                     .group("Video")
                                     .child(deviceId)
                                     .group("KeystoneCorrection");
    const auto topLeft = [&] { return values.get("KeystonePointLeftTop", "unchanged"); };
    const auto drag = [&](QPointF from, QPointF to) {
        uitest::drag(*surface, inPreview(from), inPreview(to));
    };

    drag(defaults[0], {0.3, 0.3});
    EXPECT_EQ(topLeft(), "unchanged") << "while switched off";
    EXPECT_TRUE(marks->shape().isEmpty());
    operate({"OnOffSwitch"});
    EXPECT_FALSE(marks->shape().isEmpty());
    drag({0.2, 0.1}, {0.3, 0.3});
    EXPECT_EQ(topLeft(), "unchanged") << "although no corner was hit";

    drag(defaults[0], {0, 0.01});
    EXPECT_EQ(topLeft(), "0.015625 0.0277778"); // ten pixels from the edge
    drag({10. / 640, 10. / 360}, {0.8, 0.8});
    const QStringList stopped = topLeft().split(' ');
    EXPECT_LT((stopped[0].toDouble() - 0.15) / 0.7 + (stopped[1].toDouble() - 0.05) / 0.9, 1)
        << "beyond the line between its neighbours";

    operate({"btnDoneForDetect"});
    EXPECT_TRUE(marks->shape().isEmpty());
    drag(defaults[2], {0.5, 0.9});
    EXPECT_EQ(values.get("KeystonePointRightBottom", "unchanged"), "unchanged");

    operate({"btnEditDetectResult"});
    drag({stopped[0].toDouble(), stopped[1].toDouble()}, {0.2, 0.2});
    const QString dragged = topLeft();
    auto* const panel = page.findChild<QWidget*>("effectFilterWidget");
    panel->hide();
    EXPECT_TRUE(marks->shape().isEmpty());
    panel->show();
    EXPECT_EQ(topLeft(), dragged);
    EXPECT_FALSE(marks->shape().isEmpty()) << "editing goes on";

    operate({"KeystoneCorrectionModeList", 1});
    operate({"restoreButton"});
    EXPECT_EQ(topLeft(), "0.15 0.05");
    EXPECT_FALSE(marks->shape().isEmpty());
    EXPECT_EQ(analytics.events, (QStringList{"KeystoneCorrection EnableKeystoneCorrection on 1",
                                             "KeystoneCorrection AdjustModeSettingCurrentIndex on 1"}));
}

} // namespace
