// The display's blank, between two of its refreshes. What is drawn then does not tear.
//
//     DisplayBlank blank;
//     if (blank.wait()) draw();
//
// For one thread.
#pragma once
#include "platform/api.h"
#include <memory>

namespace vc::screen {

class VC_API DisplayBlank {
public:
    static bool isAvailable(); // the X server must have the extension "Present"

    DisplayBlank();
    ~DisplayBlank();

    // Returns right after the next blank begins, or false at once if the server does not say when that is.
    // Gives up after 50 ms, because a display that is off has none.
    bool wait();

private:
    struct Data;
    std::unique_ptr<Data> data_; // null without the extension
};

} // namespace vc::screen
