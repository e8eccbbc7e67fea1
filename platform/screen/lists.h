// The lists, using an existing connection.
#pragma once
#include "platform/screen/connection.h"
#include "platform/screen/screen.h"

namespace vc::screen {

// The content area of a window, relative to its upper left corner.
struct Inside {
    int x = 0, y = 0, width = 0, height = 0;
};

struct ListedWindow : Window {
    Inside inside;
};

std::vector<Monitor> monitors(const Connection& x);
std::vector<xcb_window_t> clients(const Connection& x);
// Those of the given windows that a user can switch to now.
std::vector<ListedWindow> describe(const Connection& x, const std::vector<xcb_window_t>& windows);

} // namespace vc::screen
