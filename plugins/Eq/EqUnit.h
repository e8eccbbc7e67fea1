// The equalizer's ten band sliders, over a dB scale and the curve that joins their handles.
#pragma once
#include <QWidget>
#include <array>

class QSlider;

class EqUnit : public QWidget {
    Q_OBJECT

public:
    static constexpr int BandCount = 10;
    static constexpr int StepsPerDb = 10;
    static constexpr int MaxGain = 12 * StepsPerDb;
    using Gains = std::array<int, BandCount>; // in steps, from low to high

    EqUnit();

    // Does not emit edited().
    void setGains(const Gains& gains);
    // Without tracking, a drag moves the curve but emits edited() only when it ends.
    void setTracking(bool tracking);

signals:
    void edited(int band, int gain);

protected:
    void paintEvent(QPaintEvent*) override;

private:
    // The center of a band's handle at this gain.
    QPointF pointOf(int band, int gain) const;
    void paintScale(QPainter& painter) const;
    void paintCurve(QPainter& painter) const;

    std::array<QSlider*, BandCount> m_sliders;
};
