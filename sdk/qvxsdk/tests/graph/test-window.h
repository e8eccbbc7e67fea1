// A host window whose pixels can be read back. Include it last: Xlib's macros break other headers.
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
    void resize(QvxResolution size) const
    {
        XResizeWindow(mDisplay, mWindow, size.mWidth, size.mHeight);
        XSync(mDisplay, 0);
    }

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

    bool shows(const std::vector<std::uint32_t>& wanted) const
    {
        return waitFor([&] { return pixels() == wanted; });
    }

private:
    Display* const mDisplay;
    Window mWindow;
};

} // namespace tests
