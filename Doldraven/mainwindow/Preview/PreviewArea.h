// The middle of the main window. It keeps the program's screen as large as fits, in the canvas's aspect
// ratio, and draws the red line around it while a recording runs.
#pragma once
#include <QWidget>

class LoadingOverlayWidget;
class PreviewScreen;

class PreviewArea : public QWidget {
    Q_OBJECT
public:
    explicit PreviewArea(QWidget* parent = nullptr);

    PreviewScreen* programScreen() const { return m_screen; }
    LoadingOverlayWidget* loadingOverlay() const { return m_loadingOverlay; }

    // An empty size hides the screen. Until the first canvas, a message says that devices are being detected.
    void setCanvasSize(QSize canvas);
    void setRecording(bool recording);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void placeScreen();

    QWidget* m_border;
    PreviewScreen* m_screen;
    QWidget* m_detecting;
    LoadingOverlayWidget* m_loadingOverlay;
    QSize m_canvas;
};
