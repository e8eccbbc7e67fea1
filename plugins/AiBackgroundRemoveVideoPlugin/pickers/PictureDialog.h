// A dialog around one PictureView, with buttons that turn the picture and zoom between the size that fits and
// four times that. Subclasses add their controls below it, in body()'s layout.
#pragma once
#include "ui/FramelessDialog.h"

class PictureView;
class QPushButton;
class QScrollArea;

class PictureDialog : public FramelessDialog {
    Q_OBJECT

protected:
    explicit PictureDialog(QWidget* parent);
    // To be called once, by the constructor of the subclass.
    void setView(PictureView* view);

    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QPushButton* addTool(const char* objectName, const char* icon, const char* textId);
    void turn(int degrees);
    void zoom(double factor);
    // Limits the zoom and gives the view its size. A picture that just fitted still does, if `keepFit` is
    // set.
    void applyZoom(bool keepFit);

    PictureView* m_view = nullptr;
    QScrollArea* m_scrollArea;
    QPushButton *m_zoomIn, *m_zoomOut;
    double m_zoom = 1;
    double m_fitZoom = 1; // of the last call of applyZoom()
    int m_rotation = 0;
};
