// A choice shown as a picture on a field, with its name below. Tiles with the same parent exclude each other.
//
//     auto* tile = new PictureTile({120, 92}, grid);
//     tile->setIcon(picture);                     centered on the field, at most iconSize() large
//     tile->setText(name);                        set smaller if it does not fit
#pragma once
#include "platform/api.h"
#include <QAbstractButton>

class VC_API PictureTile : public QAbstractButton {
    Q_OBJECT

public:
    // The field keeps its height; its width follows the layout.
    PictureTile(QSize fieldSize, QWidget* parent);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void paintEvent(QPaintEvent*) override;
    // A press chooses the tile wherever the button is released.
    bool hitButton(const QPoint&) const override { return true; }

private:
    void paintField(QPainter& painter, const QRect& field) const;
    void paintName(QPainter& painter, const QRect& area) const;

    const QSize m_fieldSize;
};
