#include "Doldraven/Manager/Graph/TextStyle.h"
#include "Doldraven/Manager/SdkText.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"

using Overlay = QVXSDK::Graph::Mixer::QvxVideoOverlayInfo;

namespace {

// Older settings hold the face as a number.
QString storedFace(const DeviceSettingController& settings)
{
    static const QMap<int, QString> numberedFaces{
        {1, "Regular"}, {2, "Bold"}, {4, "Italic"}, {6, "Bold Italic"}};
    const QString name = settings.getTextSourceFontStyleString();
    return name.isEmpty() ? numberedFaces.value(settings.getTextSourceFontStyle()) : name;
}

QImage asShown(const QImage& image, QSize canvas, const Overlay& overlay)
{
    static const QTransform orientations[] = {{},
                                              {0, 1, -1, 0, 0, 0},
                                              {-1, 0, 0, -1, 0, 0},
                                              {0, -1, 1, 0, 0, 0},
                                              {-1, 0, 0, 1, 0, 0},
                                              {1, 0, 0, -1, 0, 0},
                                              {0, 1, 1, 0, 0, 0},
                                              {0, -1, -1, 0, 0, 0}}; // by QvxFlipMethod
    const QRect part =
        QRect(QPoint(), canvas)
            .marginsRemoved({overlay.mCropLeft, overlay.mCropTop, overlay.mCropRight, overlay.mCropBottom});
    const double scale = double(image.width()) / canvas.width();
    return image.copy(QTransform::fromScale(scale, scale).mapRect(part))
        .transformed(orientations[overlay.mFlip]);
}

} // namespace

QVXSDK::Source::QvxTextParam TextStyle::toParam(QSize area) const
{
    constexpr int alignCenter = 1;
    QVXSDK::Source::QvxTextParam param;
    param.mSize = {area.width(), area.height()};
    param.mText = toQvxString(text);
    param.mFontFamily = toQvxString(family);
    param.mFontStyle = toQvxString(face);
    param.mFontSize = size;
    param.mTextColor = {color.red(), color.green(), color.blue(), 255};
    param.mHorizontalAlignment = alignment;
    param.mVerticalAlignment = alignCenter;
    return param;
}

TextStyle TextStyle::load(const DeviceSettingController& settings)
{
    return {settings.getTextSource(),      settings.getTextSourceFamily(),
            storedFace(settings),          settings.getTextSourceSize(),
            settings.getTextSourceColor(), settings.getTextSourceHorizontalAlignment()};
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

    auto param = toParam(area);
    param.mFontSize = fontSize;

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
    toParam(canvas).getTextSize(width, height);
    if (canvas.isEmpty() || width <= 0 || height <= 0) return size;
    const double room = std::min(double(canvas.width()) / width, double(canvas.height()) / height);
    return std::min(size, int(size * room * usableShare));
}

QRect TextStyle::lettersIn(const QRect& box, QSize canvas, const Overlay& overlay) const
{
    constexpr int sampleWidth = 320;
    constexpr int margin = 4;
    const QImage image = asShown(render(canvas, sampleWidth), canvas, overlay);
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
