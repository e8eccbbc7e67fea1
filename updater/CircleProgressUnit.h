// A ring that shows a percentage, with the number inside. It moves smoothly.
#pragma once
#include <QVariantAnimation>
#include <QWidget>

class CircleProgressUnit : public QWidget {
public:
    explicit CircleProgressUnit(QWidget* parent = nullptr);

    void animateToPercent(int percent) { moveTo(percent, std::chrono::milliseconds(500)); }
    // Creeps towards a percentage while nothing is known, until the next call.
    void startAutoProgress(int percent, std::chrono::milliseconds duration) { moveTo(percent, duration); }
    void resetPercent();

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void moveTo(int percent, std::chrono::milliseconds duration);

    QVariantAnimation m_percent;
};
