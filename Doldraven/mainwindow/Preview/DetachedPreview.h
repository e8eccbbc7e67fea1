// Shows the program outside the main window, in a window beside it or full screen in its place.
#pragma once
#include <QObject>
#include <memory>

class PreviewWindow;
class QWidget;

class DetachedPreview : public QObject {
    Q_OBJECT
public:
    explicit DetachedPreview(QWidget& mainWindow);
    ~DetachedPreview() override;

    void showWindow();
    // Hides the main window until the user leaves the full screen.
    void showFullScreen();
    void close();
    // Call it whenever another scene goes on air.
    void followProgram();

private:
    void prepare();
    void fitToProgram();

    QWidget& m_mainWindow;
    std::unique_ptr<PreviewWindow> m_window; // created on first use
    bool m_portrait = false;
};
