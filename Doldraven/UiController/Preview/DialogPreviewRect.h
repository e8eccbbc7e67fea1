// The red frame with four corner squares that marks the selected source above a preview.
// It covers its parent and lets all mouse input through. Beside the frame it shows the record bar of a device
// that can record by itself.
#pragma once
#include "ui/PreviewOverlay.h"

class RecordToolBar;

class DialogPreviewRect : public PreviewOverlay {
    Q_OBJECT
public:
    explicit DialogPreviewRect(QWidget* parent);

    // Where the video is drawn inside the overlay. A change takes effect with the next drawing.
    void setPreviewTopLeft(QPoint topLeft) { m_preview.moveTopLeft(topLeft); }
    void setPreviewSize(QSize size) { m_preview.setSize(size); }

    // Marks `sourceRect`, given in pixels of a canvas of `canvasSize`.
    void drawRect(QSize canvasSize, const QRect& sourceRect, const QString& deviceId);
    void stopDrawRect();
    // The marked rectangle in the overlay's pixels; empty while nothing is marked.
    QRect drawnRect() const { return m_drawn; }

    // Shows the record bar that suits the marked source, if any, for the next few seconds.
    void updateToolBars();
    void hideToolBars();
    // The bar that suits a device, set to it but not shown. Null if none does.
    RecordToolBar* toolBarOf(const QString& deviceId) const;

private:
    RecordToolBar* m_cardBar;
    RecordToolBar* m_vrrBar;
    RecordToolBar* m_sourceBar;
    QString m_deviceId;
    QRect m_preview;
    QRect m_drawn;
};
