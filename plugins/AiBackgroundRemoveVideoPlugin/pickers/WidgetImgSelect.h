// A picture on which the mouse picks a colour. A swatch beside the cursor shows the colour below it.
#pragma once
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/PictureView.h"
#include <QColor>

class WidgetImgSelect : public PictureView {
    Q_OBJECT

public:
    WidgetImgSelect(const QString& path, QWidget* parent);

    // Of the last click, as it was drawn, and opaque.
    QColor m_selectColor = Qt::white;

signals:
    void selectColor();

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
};
