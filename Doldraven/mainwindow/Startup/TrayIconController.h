// Owns the main window and decides when it first appears: after the check for conflicting programs and, on
// the first start, after the profile wizard. Despite its name it shows no tray icon.
#pragma once
#include <QObject>
#include <memory>

class MainWindow;

class TrayIconController : public QObject {
    Q_OBJECT
public:
    // The one that Application created; null before and after.
    static TrayIconController* getInstance();

    // Start-up continues from the event loop.
    TrayIconController();
    ~TrayIconController() override;

    // Brings the main window to the front, or the start-up dialog that still stands before it.
    void showMainWindow();
    std::unique_ptr<MainWindow> takeMainWindow();

private:
    void workaroundFix();
    void start();
    bool chooseFirstProfile();

    std::unique_ptr<MainWindow> m_mainWindow;
    bool m_started = false;
};
