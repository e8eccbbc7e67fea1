// The red frame with four corner squares that marks the selected source above a preview.
// It covers its parent and lets all mouse input through.
#pragma once
#include "ui/PreviewOverlay.h"

class DialogPreviewRect : public PreviewOverlay {
    Q_OBJECT
public:
    explicit DialogPreviewRect(QWidget* parent);

    // Where the video is drawn inside the overlay. A change takes effect with the next drawing.
    void setPreviewTopLeft(QPoint topLeft) { m_preview.moveTopLeft(topLeft); }
    void setPreviewSize(QSize size) { m_preview.setSize(size); }

    // Marks `sourceRect`, given in pixels of a canvas of `canvasSize`.
    void drawRect(QSize canvasSize, const QRect& sourceRect);
    void stopDrawRect();
    // The marked rectangle in the overlay's pixels; empty while nothing is marked.
    QRect drawnRect() const { return m_drawn; }

private:
    QRect m_preview;
    QRect m_drawn;
};
