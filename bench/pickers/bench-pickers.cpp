// Measures what one slider step costs in the dialog that chooses the colours to remove, repaint included, and
// how much longer it takes to tint the whole picture and scale it afterwards.
//
//   build/alone 60 --fresh test_bench-pickers
#include "bench/median.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/DialogBackgroundColorSelect.h"
#include "tests/ui/UiTest.h"
#include <QElapsedTimer>
#include <QPainter>
#include <QScrollArea>
#include <QSlider>
#include <QTemporaryDir>
#include <opencv2/imgproc.hpp>

using namespace uitest;

namespace {

double medianMilliseconds(const std::function<void(int)>& step)
{
    std::vector<double> times;
    for (int i = 0; i < 21; ++i) {
        QElapsedTimer timer;
        timer.start();
        step(i);
        times.push_back(double(timer.nsecsElapsed()) / 1e6);
    }
    return median(times);
}

void tintAndScale(const QImage& picture, QImage& target, int step)
{
    const cv::Mat4b pixels(picture.height(), picture.width(),
                           reinterpret_cast<cv::Vec4b*>(const_cast<uchar*>(picture.constBits())));
    cv::Mat hsv, chosen, shown;
    cv::cvtColor(pixels, hsv, cv::COLOR_BGR2HSV);
    cv::inRange(hsv, cv::Scalar(0, 0, step), cv::Scalar(180, 255, 255), chosen);
    cv::addWeighted(cv::Mat4b(pixels.size(), {0, 0, 255, 0}), 0.5, pixels, 1, 0, shown);
    pixels.copyTo(shown, ~chosen);
    QPainter painter(&target);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(target.rect(),
                      QImage(shown.data, shown.cols, shown.rows, int(shown.step), QImage::Format_RGB32));
}

TEST(Pickers, SliderStep)
{
    const QTemporaryDir folder;
    for (const QSize size : {QSize(1920, 1080), QSize(3840, 2160)}) {
        QImage picture(size, QImage::Format_RGB32);
        QPainter painter(&picture);
        painter.fillRect(picture.rect(), QGradient(QGradient::WarmFlame));
        painter.end();
        const QString path = folder.filePath("picture.bmp");
        ASSERT_TRUE(picture.save(path));

        DialogBackgroundColorSelect dialog(path, nullptr);
        dialog.setMaxHue(1);
        show(dialog);
        auto& slider = find<QSlider>(dialog, "minValueSlider");
        QWidget& view = *find<QScrollArea>(dialog, "scrollArea").widget();
        QImage target(view.size(), QImage::Format_RGB32);
        const double whole = medianMilliseconds([&](int i) { tintAndScale(picture, target, i); });
        const double step = medianMilliseconds([&](int i) {
            slider.setValue(4 * i);
            view.repaint();
        });
        std::printf("%d x %d: a step takes %.2f ms, the whole picture %.1f times as long\n", size.width(),
                    size.height(), step, whole / step);
    }
}

} // namespace
