// What one slider step costs in the dialog that chooses the colours to remove, repaint included, and how much
// longer it takes to tint the whole picture and scale it afterwards.
//
//   build/alone 60 --fresh test_bench-pickers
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
    std::ranges::sort(times);
    return times[times.size() / 2];
}

void tintAndScale(const QImage& picture, QImage& target, int step)
{
    QImage shown = picture.copy();
    const cv::Mat4b pixels(shown.height(), shown.width(), reinterpret_cast<cv::Vec4b*>(shown.bits()));
    cv::Mat hsv, chosen;
    cv::cvtColor(pixels, hsv, cv::COLOR_BGR2HSV);
    cv::inRange(hsv, cv::Scalar(0, 0, step), cv::Scalar(180, 255, 255), chosen);
    cv::add(pixels, cv::Scalar(0, 0, 128), pixels, chosen);
    QPainter painter(&target);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(target.rect(), shown);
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
        const double step = medianMilliseconds([&](int i) {
            slider.setValue(4 * i);
            QCoreApplication::sendPostedEvents();
        });
        QImage target(find<QScrollArea>(dialog, "scrollArea").widget()->size(), QImage::Format_RGB32);
        const double whole = medianMilliseconds([&](int i) { tintAndScale(picture, target, i); });
        std::printf("%d x %d: a step takes %.2f ms, the whole picture %.1f times as long\n", size.width(),
                    size.height(), step, whole / step);
    }
}

} // namespace
