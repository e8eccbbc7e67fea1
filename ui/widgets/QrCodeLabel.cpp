#include "ui/widgets/QrCodeLabel.h"
#include <QPainter>
#include <qrcodegen/qrcodegen.hpp>

static QImage encode(const QString& text)
{
    using qrcodegen::QrCode;
    const QrCode code = QrCode::encodeText(text.toUtf8().constData(), QrCode::Ecc::MEDIUM);
    constexpr int quietZone = 2;
    const int side = code.getSize() + 2 * quietZone;
    QImage image(side, side, QImage::Format_RGB32);
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x)
            image.setPixelColor(x, y, code.getModule(x - quietZone, y - quietZone) ? Qt::black : Qt::white);
    return image;
}

bool QrCodeLabel::setPayload(const QString& payload)
{
    try {
        m_modules = payload.isEmpty() ? QImage() : encode(payload);
    } catch (const qrcodegen::data_too_long&) {
        return false;
    }
    update();
    return true;
}

void QrCodeLabel::paintEvent(QPaintEvent* event)
{
    if (m_modules.isNull()) return QLabel::paintEvent(event);
    QPainter painter(this);
    painter.fillRect(rect(), Qt::white);
    const qreal ratio = devicePixelRatio();
    const QSize pixels = size() * ratio;
    const int room = std::min(pixels.width(), pixels.height());
    const int side = room < m_modules.width() ? room : room - room % m_modules.width();
    painter.scale(1 / ratio, 1 / ratio);
    painter.drawImage(QRect((pixels.width() - side) / 2, (pixels.height() - side) / 2, side, side),
                      m_modules);
}
