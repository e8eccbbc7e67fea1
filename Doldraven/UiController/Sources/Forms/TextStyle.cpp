#include "Doldraven/UiController/Sources/Forms/TextStyle.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include <qvxsdk/Source/QvxTextParam.h>

TextStyle TextStyle::load(const DeviceSettingController& settings)
{
    return {settings.getTextSource(),
            settings.getTextSourceFamily(),
            settings.getTextSourceFontStyleString(),
            settings.getTextSourceSize(),
            settings.getTextSourceColor(),
            settings.getTextSourceHorizontalAlignment()};
}

void TextStyle::store(DeviceSettingController& settings) const
{
    settings.setTextSource(text);
    settings.setTextSourceFamily(family);
    settings.setTextSourceFontStyleString(face);
    settings.setTextSourceSize(size);
    settings.setTextSourceColor(color);
    settings.setTextSourceHorizontalAlignment(alignment);
}

QImage TextStyle::render(QSize canvas, int width) const
{
    if (canvas.isEmpty()) return {};
    // Font sizes are whole numbers. The scale follows from the rounded size, so lines wrap as in the scene.
    const int fontSize = std::max(1, size * width / canvas.width());
    const QSize area = canvas * (double(fontSize) / size);

    QVXSDK::Source::QvxTextParam param;
    param.mSize = {area.width(), area.height()};
    param.mText.setString(qUtf8Printable(text));
    param.mFontFamily.setString(qUtf8Printable(family));
    param.mFontStyle.setString(qUtf8Printable(face));
    param.mFontSize = fontSize;
    param.mTextColor = {color.red(), color.green(), color.blue(), 255};
    param.mHorizontalAlignment = alignment;
    param.mVerticalAlignment = 1;

    QVXSDK::QvxImage image;
    if (param.getTextImage(image) != QVXSDK::SUCCESS) return {};
    QVXSDK::QvxImageFormat format{};
    std::uint64_t length = 0;
    const auto* pixels = reinterpret_cast<const uchar*>(image.getData(format, length));
    return QImage(pixels, area.width(), area.height(), QImage::Format_ARGB32_Premultiplied).copy();
}

QRect TextStyle::lettersIn(const QRect& box, QSize canvas) const
{
    constexpr int sampleWidth = 320;
    constexpr int margin = 4;
    const QImage image = render(canvas, sampleWidth);
    QRect letters;
    for (int y = 0; y < image.height(); ++y) {
        const auto* line = reinterpret_cast<const QRgb*>(image.constScanLine(y));
        for (int x = 0; x < image.width(); ++x)
            if (qAlpha(line[x]) != 0) letters |= QRect(x, y, 1, 1);
    }
    if (letters.isEmpty()) return {};
    const QTransform toBox =
        QTransform::fromScale(double(box.width()) / image.width(), double(box.height()) / image.height());
    return toBox.mapRect(letters.adjusted(-margin, -margin, margin, margin)).translated(box.topLeft()) & box;
}
