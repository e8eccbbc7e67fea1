// A picture on which the pixels within a range of colours are tinted red.
#pragma once
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/PictureView.h"

// In HSV, from 0 to 1. Saturation and value have no upper bound. The initial range is empty.
struct ColorRange {
    float minHue = 1, minSaturation = 1, minValue = 1;
    float maxHue = 0;
};

class WidgetImg : public PictureView {
    Q_OBJECT

public:
    using PictureView::PictureView;

    const ColorRange& range() const { return m_range; }
    void setRange(const ColorRange& range);

protected:
    // Presses belong to the picture and must not reach the dialog.
    void mousePressEvent(QMouseEvent*) override {}
    QImage render(const QRect& area) const override;

private:
    ColorRange m_range;
};
