#include "Doldraven/UiController/Sources/Forms/TextStyle.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include <qvxsdk/Source/QvxTextParam.h>

namespace {

QVXSDK::Source::QvxTextParam toParam(const TextStyle& style, int fontSize, QSize area)
{
    QVXSDK::Source::QvxTextParam param;
    param.mSize = {area.width(), area.height()};
    param.mText.setString(qUtf8Printable(style.text));
    param.mFontFamily.setString(qUtf8Printable(style.family));
    param.mFontStyle.setString(qUtf8Printable(style.face));
    param.mFontSize = fontSize;
    param.mTextColor = {style.color.red(), style.color.green(), style.color.blue(), 255};
    param.mHorizontalAlignment = style.alignment;
    param.mVerticalAlignment = 1;
    return param;
}

} // namespace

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

    const auto param = toParam(*this, fontSize, area);

    QVXSDK::QvxImage image;
    if (param.getTextImage(image) != QVXSDK::SUCCESS) return {};
    QVXSDK::QvxImageFormat format{};
    std::uint64_t length = 0;
    const auto* pixels = reinterpret_cast<const uchar*>(image.getData(format, length));
    return QImage(pixels, area.width(), area.height(), QImage::Format_ARGB32_Premultiplied).copy();
}

int TextStyle::unwrappedSize(QSize canvas) const
{
    // Glyph advances are rounded, so the width is not exactly proportional to the size.
    constexpr double usableShare = 0.96;
    int width = 0, height = 0;
    toParam(*this, size, canvas).getTextSize(width, height);
    if (canvas.isEmpty() || width <= 0 || height <= 0) return size;
    const double room = std::min(double(canvas.width()) / width, double(canvas.height()) / height);
    return std::min(size, int(size * room * usableShare));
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
