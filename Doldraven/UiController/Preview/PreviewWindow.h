// A window of its own that shows a scene, resizable or full screen. The SDK draws into it.
// Escape, the window manager's close and, in full screen, a double click close it; it is only hidden then.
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
    void closeWindow();

signals:
    void closePreviewWindow();

protected:
    void closeEvent(QCloseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void placeToast();

    VideoSurface* m_surface;
    QLabel* m_toast;
    QTimer m_toastTimer;
};
