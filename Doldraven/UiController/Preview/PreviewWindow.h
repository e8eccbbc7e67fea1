// A window of its own that shows a scene, resizable or full screen. The SDK draws into it.
// Escape, the window manager's close and, in full screen, a double click leave it: it is hidden then, or a
// window again if it was one before it became full screen.
#pragma once
#include <QTimer>
#include <QWidget>

class QLabel;
class VideoSurface;

class PreviewWindow : public QWidget {
    Q_OBJECT
public:
    PreviewWindow();
    ~PreviewWindow() override;

    void setCurrentGraph(const QString& graphId);
    // Shows a notice at the top for five seconds.
    void customToastOnScreenTop(const QString& text);
    // Fills the screen until the user leaves it.
    void showOnFullScreen();
    void closeWindow();

signals:
    // It no longer fills the screen, or is hidden.
    void closePreviewWindow();

protected:
    void closeEvent(QCloseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void leave();
    void placeToast();

    VideoSurface* m_surface;
    QLabel* m_toast;
    QTimer m_toastTimer;
    bool m_wasWindow = false; // before it became full screen
};
