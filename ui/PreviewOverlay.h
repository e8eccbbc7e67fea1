// Opaque marks above video, such as the selection frame and grid lines. It needs no compositor, moves with
// the window and lets all mouse input through.
//
//   auto* marker = new PreviewOverlay(surface);          always covers its parent
//   marker->setColor(Look::color("marker"));
//   marker->setShape(PreviewOverlay::frame(sourceRect, 4));
//
// The parent is a VideoSurface or a widget that contains one. Only the shape is visible; it is filled with
// the colour unless a subclass overrides paintEvent(). Overlays stack in the order of creation, or by
// raise().
#pragma once
#include "platform/api.h"
#include <QWidget>

class VC_API PreviewOverlay : public QWidget {
    Q_OBJECT
public:
    explicit PreviewOverlay(QWidget* parent);

    // In the parent's coordinates. An empty shape, which is the default, shows nothing.
    void setShape(const QRegion& shape);
    QRegion shape() const { return m_shape; }
    void setColor(const QColor& color);

    // A border of the given thickness along the inside of `rect`.
    static QRegion frame(const QRect& rect, int thickness);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    QRegion m_shape;
    QColor m_color = Qt::white;
};
