// Lines that divide a preview into thirds. It covers its parent and lets all mouse input through.
#pragma once
#include "ui/PreviewOverlay.h"

class DialogGrid : public PreviewOverlay {
    Q_OBJECT
public:
    explicit DialogGrid(QWidget* parent);

    // The area to divide, in the overlay's pixels. An empty one, which is the default, shows no lines.
    void setGridRect(const QRect& area);
};
