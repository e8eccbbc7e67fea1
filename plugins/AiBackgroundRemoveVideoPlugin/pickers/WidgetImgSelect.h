// A picture on which the mouse picks a colour. A swatch beside the cursor shows the colour below it.
#pragma once
#include "plugins/AiBackgroundRemoveVideoPlugin/pickers/PictureView.h"
#include <QColor>
#include <optional>

class WidgetImgSelect : public PictureView {
    Q_OBJECT

public:
    explicit WidgetImgSelect(const QString& path, QWidget* parent = nullptr);

    // Of the last click, as it was drawn, and opaque.
    QColor m_selectColor = Qt::white;

signals:
    void selectColor();

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void moveEvent(QMoveEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void setCursorPosition(std::optional<QPoint> global);
    // Nothing outside the picture.
    std::optional<QColor> colorAt(const QPoint& position) const;

    std::optional<QPoint> m_cursor; // on the screen, since scrolling moves the widget below it
};
