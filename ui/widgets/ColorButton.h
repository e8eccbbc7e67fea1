// A colour swatch that opens the colour dialog when it is clicked. It starts as pure green.
#pragma once
#include "platform/api.h"
#include <QPushButton>

class VC_API ColorButton : public QPushButton {
    Q_OBJECT
public:
    explicit ColorButton(QWidget* parent = nullptr);

    QColor color() const { return m_color; }
    // Ignores a colour that differs only in alpha.
    void setColor(const QColor& color);

signals:
    void colorChanged(const QColor& color);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void chooseColor();

    QColor m_color{0, 255, 0};
};
