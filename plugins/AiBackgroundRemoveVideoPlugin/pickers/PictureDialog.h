// A dialog around one PictureView, with buttons that turn the picture and zoom between the size that fits and
// four times that. Subclasses add their controls below it, to content().
#pragma once
#include "ui/FramelessDialog.h"

class PictureView;
class QPushButton;
class QScrollArea;
class QVBoxLayout;

class PictureDialog : public FramelessDialog {
    Q_OBJECT

protected:
    // Takes ownership of the view.
    PictureDialog(PictureView* view, QWidget* parent);

    QVBoxLayout* content() const { return m_content; }
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void turn(int degrees);
    void zoom(double factor);
    // Limits the zoom and gives the view its size. A picture that fitted before still does, if `keepFit` is
    // set.
    void applyZoom(bool keepFit);

    PictureView* const m_view;
    QVBoxLayout* m_content;
    QScrollArea* m_scrollArea;
    QPushButton *m_zoomIn, *m_zoomOut;
    double m_zoom = 1;
    double m_fitZoom = 1; // of the last call of applyZoom()
    int m_rotation = 0;
};
