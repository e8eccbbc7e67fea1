// Painted widgets for choosing a colour by hue, saturation and lightness.
#pragma once
#include "platform/api.h"
#include <QWidget>

// A square in which saturation grows to the right and lightness upwards.
class VC_API WidgetColorLightSquare : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

public slots:
    // Takes the hue and leaves the marker. A grey keeps the previous hue.
    void setMainColor(const QColor& color);
    // Takes the hue and moves the marker to the colour.
    void setColor(const QColor& color);

signals:
    void lightChanged(const QColor& color);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void pick(const QPointF& point);

    QPointF m_point{-1, -1};
    QColor m_color;
    QColor m_mainColor;
};

// A hue ring of 220 x 220 around a WidgetColorLightSquare named "innerColorWidget".
class VC_API WidgetColorWheel : public QWidget {
    Q_OBJECT
public:
    explicit WidgetColorWheel(QWidget* parent = nullptr);

signals:
    void colorChanged(const QColor& color);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    // Radians, anticlockwise from the right-hand side.
    double markerAngle() const;

    WidgetColorLightSquare* m_square;
    QPointF m_point{-1, -1};
};

// A round preview of a colour.
class VC_API WidgetColorRect : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

public slots:
    void setColor(const QColor& color);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QColor m_color;
};
