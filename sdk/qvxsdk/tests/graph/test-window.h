// A window of the host's, and what it shows. Include it last: Xlib's macros break other headers.
#pragma once
#include "test-tools.h"
#include <X11/Xlib.h>
#include <X11/Xutil.h>

namespace tests {

constexpr QvxResolution windowSize{640, 360};

class TestWindow {
public:
    explicit TestWindow(int x) : mDisplay(XOpenDisplay(nullptr))
    {
        XSetWindowAttributes attributes{};
        attributes.override_redirect = True; // no frame around it
        mWindow =
            XCreateWindow(mDisplay, DefaultRootWindow(mDisplay), x, 0, windowSize.mWidth, windowSize.mHeight,
                          0, CopyFromParent, InputOutput, nullptr, CWOverrideRedirect, &attributes);
        XMapRaised(mDisplay, mWindow);
        XSync(mDisplay, 0);
    }
    ~TestWindow()
    {
        XDestroyWindow(mDisplay, mWindow);
        XCloseDisplay(mDisplay);
    }
    std::uint64_t handle() const { return mWindow; }

    std::vector<std::uint32_t> pixels() const
    {
        XImage* const image =
            XGetImage(mDisplay, mWindow, 0, 0, windowSize.mWidth, windowSize.mHeight, AllPlanes, ZPixmap);
        std::vector<std::uint32_t> result;
        for (int y = 0; y < windowSize.mHeight; ++y)
            for (int x = 0; x < windowSize.mWidth; ++x)
                result.push_back(std::uint32_t(XGetPixel(image, x, y)) & 0xffffff);
        XDestroyImage(image);
        return result;
    }

    // Within 3 s.
    bool shows(const std::vector<std::uint32_t>& wanted) const
    {
        for (int i = 0; i < 100; ++i, g_usleep(30000))
            if (pixels() == wanted) return true;
        return false;
    }

private:
    Display* const mDisplay;
    Window mWindow;
};

} // namespace tests
