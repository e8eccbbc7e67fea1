// Shows a picture over the whole widget, in quarter turns. The picture is turned and scaled once for each
// size, so that a repaint costs the same for a 4K picture as for a small one.
#pragma once
#include <QImage>
#include <QWidget>

class PictureView : public QWidget {
    Q_OBJECT

public:
    // A picture that cannot be read is logged and leaves the view empty.
    explicit PictureView(const QString& path, QWidget* parent = nullptr);

    // In pixels of the file, with width and height exchanged after a turn of 90 or 270 degrees.
    QSize pictureSize() const;
    // Clockwise; a multiple of 90.
    void setRotation(int degrees);

protected:
    void paintEvent(QPaintEvent* event) override;

    // The picture as it is drawn: 32 bits per pixel, as large as the widget in device pixels.
    const QImage& drawnPicture() const;
    // Returns what is shown in a part of drawnPicture(), by default just that part.
    virtual QImage render(const QRect& part) const;

private:
    const QImage m_picture;
    int m_rotation = 0;
    mutable QImage m_drawn;
};
