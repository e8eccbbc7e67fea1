// Shows a picture that fills the widget, in quarter turns. The turned and scaled picture is kept, so that
// repainting costs the same for a 4K picture as for a small one.
#pragma once
#include <QWidget>

class PictureView : public QWidget {
    Q_OBJECT

public:
    // A picture that cannot be read is logged and leaves the view empty.
    PictureView(const QString& path, QWidget* parent);

    // In pixels of the file, with width and height exchanged by a turn of 90 or 270 degrees.
    QSize pictureSize() const;
    // Clockwise, in multiples of 90.
    void setRotation(int degrees);

protected:
    void paintEvent(QPaintEvent* event) override;

    // The picture as it is drawn: 32 bits per pixel, as large as the widget in device pixels.
    const QImage& drawnPicture() const;
    // Returns what is shown in `area` (in device pixels), by default that part of drawnPicture().
    virtual QImage render(const QRect& area) const;

private:
    const QImage m_picture;
    int m_rotation = 0;
    mutable QImage m_drawn;
};
