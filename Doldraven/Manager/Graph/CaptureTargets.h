// The screens and windows that exist now, and which of them a stored source means.
#pragma once
#include <QList>
#include <QString>
#include <qvxsdk/Source/QvxCaptureTarget.h>

struct CaptureTargets {
    using Screen = QVXSDK::Source::QvxScreenInfo;
    using Window = QVXSDK::Source::QvxWindowInfo;

    QList<Screen> screens;
    QList<Window> windows;

    // Asks the display. Callable from any thread.
    static CaptureTargets list();

    // How a screen is stored: "name_index_width_height".
    static QString descriptor(const Screen& screen);

    // The screen with that descriptor, else the one with its name (its mode or position has changed), else a
    // screen with index -1.
    Screen findScreen(const QString& storedDescriptor) const;

    // The window with that handle, else the first with that title, else a window with handle -1. X11 soon
    // hands a closed window's handle to another program, so a handle only counts for the same `process`.
    Window findWindow(const QString& handle, const QString& title, const QString& process) const;
};
