// Switches the autofocus of the camera that has a fixed focus mode, in a register of its chip. This takes the
// library of the chip's maker, libSunplusCamera_x64.so, which is not part of the program: it is loaded on
// first use, from beside the program or wherever the system finds it. Without it, nothing happens but a log
// line.
//
// The calls block for the exchange with the camera. Any thread may make them.
#pragma once
#include <mutex>

class FixAutoFocusController {
public:
    static FixAutoFocusController& singleton();

    void setContinueAutoFocusMode();
    void setOnceAutoFocusMode();

private:
    void start(unsigned char mode, const char* operation);

    std::mutex m_mutex;
    void* m_library = nullptr; // never unloaded
};
