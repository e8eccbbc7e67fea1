#include "plugins/Eq/EqUnit.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include <QPainter>
#include <QSlider>

namespace {

constexpr const char* Captions[EqUnit::BandCount] = {"32", "64", "125", "250", "500",
                                                     "1K", "2K", "4K",  "8K",  "16K"};
constexpr int HandleSize = 12; // as in style.qss
constexpr int ScaleWidth = 48;
constexpr int CaptionHeight = 24;

} // namespace

EqUnit::EqUnit()
{
    setObjectName("widgetDraw");
    setMinimumHeight(200);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    QHBoxLayout* columns = Build::row(this, {ScaleWidth, 4, 0, CaptionHeight});
    for (int band = 0; band < BandCount; ++band) {
        QSlider* slider = m_sliders[band] =
            Build::add<QSlider>(columns, QStringLiteral("EqValue%1Slider").arg(band));
        slider->setAccessibleName(Captions[band] + QStringLiteral(" Hz"));
        slider->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
        slider->setRange(-MaxGain, MaxGain);
        slider->setSingleStep(StepsPerDb / 2);
        slider->setPageStep(2 * StepsPerDb);
        connect(slider, &QSlider::sliderMoved, this, qOverload<>(&QWidget::update));
        connect(slider, &QSlider::valueChanged, this, [this, band](int gain) {
            update();
            emit edited(band, gain);
        });
    }
}

void EqUnit::setGains(const Gains& gains)
{
    const QSignalBlocker blocker(this);
    for (int band = 0; band < BandCount; ++band) m_sliders[band]->setValue(gains[band]);
}

void EqUnit::setTracking(bool tracking)
{
    for (QSlider* slider : m_sliders) slider->setTracking(tracking);
}

QPointF EqUnit::pointOf(int band, int gain) const
{
    const QRectF column = m_sliders[band]->geometry();
    return column.center() - QPointF(0, (column.height() - HandleSize) * gain / (2 * MaxGain));
}

void EqUnit::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    paintScale(painter);
    painter.setRenderHint(QPainter::Antialiasing);
    paintCurve(painter);
}

void EqUnit::paintScale(QPainter& painter) const
{
    for (int band = 0; band < BandCount; ++band) {
        const QPointF top = pointOf(band, MaxGain), bottom = pointOf(band, -MaxGain);
        painter.fillRect(QRectF(top - QPointF(1, 0), bottom + QPointF(1, 0)), Look::color("control"));
        painter.setPen(Look::color("text-quiet"));
        painter.drawText(QRectF(top.x(), height(), 0, 0),
                         Qt::AlignHCenter | Qt::AlignBottom | Qt::TextDontClip, Captions[band]);
    }
    for (const auto& [gain, text] : {std::pair(MaxGain, "+12 dB"), {0, "0 dB"}, {-MaxGain, "-12 dB"}}) {
        const double y = pointOf(0, gain).y();
        painter.drawText(QRectF(0, y, ScaleWidth - 8, 0),
                         Qt::AlignRight | Qt::AlignVCenter | Qt::TextDontClip, text);
    }
    painter.fillRect(QRectF(ScaleWidth, pointOf(0, 0).y(), width() - ScaleWidth, 1), Look::color("edge"));
}

void EqUnit::paintCurve(QPainter& painter) const
{
    QPolygonF curve;
    for (int band = 0; band < BandCount; ++band) curve << pointOf(band, m_sliders[band]->sliderPosition());

    QColor fill = Look::color("chosen");
    fill.setAlphaF(0.15f);
    painter.setPen(Qt::NoPen);
    painter.setBrush(fill);
    painter.drawPolygon(QPolygonF(curve) << pointOf(BandCount - 1, 0) << pointOf(0, 0));
    painter.setPen(QPen(Look::color("chosen"), 2));
    painter.drawPolyline(curve);
}
