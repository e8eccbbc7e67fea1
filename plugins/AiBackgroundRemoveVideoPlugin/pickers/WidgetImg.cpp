#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/WidgetImg.h"
#include <opencv2/imgproc.hpp>

namespace {

cv::Mat4b pixelsOf(QImage& image)
{
    return {image.height(), image.width(), reinterpret_cast<cv::Vec4b*>(image.bits()),
            size_t(image.bytesPerLine())};
}

} // namespace

void WidgetImg::setRange(const ColorRange& range)
{
    m_range = range;
    update();
}

QImage WidgetImg::render(const QRect& part) const
{
    QImage shown = PictureView::render(part);
    const cv::Mat4b pixels = pixelsOf(shown); // blue, green, red
    cv::Mat3b hsv;
    cv::cvtColor(pixels, hsv, cv::COLOR_BGR2HSV); // with hues up to 180
    cv::Mat1b chosen;
    cv::inRange(hsv, cv::Scalar(m_range.minHue * 180, m_range.minSaturation * 255, m_range.minValue * 255),
                cv::Scalar(m_range.maxHue * 180, 255, 255), chosen);
    cv::add(pixels, cv::Scalar(0, 0, 128), pixels, chosen);
    return shown;
}
