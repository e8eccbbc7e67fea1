// Four corners above a preview, as handles that the mouse drags, and the outline through them.
#pragma once
#include "plugins/KeystoneCorrectionVideoPlugin/KeystoneGeometry.h"
#include "ui/PreviewOverlay.h"

class DialogKeystonePainter : public PreviewOverlay {
    Q_OBJECT
public:
    explicit DialogKeystonePainter(QWidget* preview);

    // As fractions of the shown video, which has this aspect ratio. A drag that is under way ends.
    void showCorners(const Keystone::Marks& corners, QSize video);
    void hideCorners();

signals:
    // At the end of a drag. The corners always form a convex shape.
    void cornersEdited(const Keystone::Marks& corners);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    QRectF picture() const;
    Keystone::Marks points() const;
    void grab(QPointF point);
    void drag(QPointF point);
    void updateShape();

    Keystone::Marks m_corners;
    QSize m_video;
    int m_dragged = -1; // the index of a corner
    QPointF m_grip;     // from the pointer to that corner
};
