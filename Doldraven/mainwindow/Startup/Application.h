// Vireocast from start-up to shutdown. One per process, created after the QApplication.
//
// The constructor starts the log, the SDK and the main window; the window appears and loads its scenes once
// the event loop runs. Every way of ending the program only leaves the event loop: the destructor then runs
// the shutdown routine (Shutdown.h).
#pragma once
#include "ui/LogManager.h"
#include <QSocketNotifier>
#include <memory>

class NameSocketServer;
class StartupUsage;
class TrayIconController;

class Application {
public:
    // The whole program. Returns at once with 0 when another instance runs and was brought to the front.
    static int run(int argc, char** argv);

    Application();
    ~Application();

private:
    LogManager m_log;
    QSocketNotifier m_terminationRequests;
    std::unique_ptr<NameSocketServer> m_server;
    std::unique_ptr<TrayIconController> m_tray;
    std::unique_ptr<StartupUsage> m_usage;
};
