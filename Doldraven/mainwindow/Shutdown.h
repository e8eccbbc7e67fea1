// The one way in which Vireocast ends. The close button, the window manager, QCoreApplication::quit() and
// SIGTERM all lead to request(); run() follows when the event loop has returned, so no slot or open dialog
// ever sees the SDK half stopped.
#pragma once
#include <memory>

class MainWindow;
class OnAir;
class QWidget;

namespace Shutdown {

// Asks the user if a recording, stream or download would be ended, or if the scenes cannot be saved. Returns
// true when the program may close.
[[nodiscard]] bool confirm(const OnAir& onAir, QWidget* parent);

// Leaves the event loop and every open dialog, without a question.
void request();

// Finishes the files, stops the threads, saves the settings and stops the SDK.
void run(std::unique_ptr<MainWindow> window);

// Covers the end of a desktop session: once the X server is gone, Qt exits on the spot and run() never comes.
void completeFilesAtExit();

} // namespace Shutdown
