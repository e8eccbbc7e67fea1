// Runs the program from start to end: one instance per user, the log, the controller and the tray.
//
//   Halvorin              starts the service
//   Halvorin --minimum    the same without opening a window, as at log-in
//   Halvorin --silent     says nothing if the service is running already
#pragma once

namespace Service {

// Returns the exit code, which is 0 also when another instance is running.
int run(int argc, char** argv);

} // namespace Service
