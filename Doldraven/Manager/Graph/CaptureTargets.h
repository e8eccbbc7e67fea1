// The screens and windows that exist now, and which of them a stored source means.
#pragma once
#include <QList>
#include <QMap>
#include <QSet>
#include <QString>
#include <qvxsdk/Source/QvxCaptureTarget.h>

struct CaptureTargets {
    using Screen = QVXSDK::Source::QvxScreenInfo;
    using Window = QVXSDK::Source::QvxWindowInfo;

    QList<Screen> screens;
    QList<Window> windows;
    QMap<int, QString> connectors; // "HDMI-1", by screen index
    QSet<qulonglong> allWindows;   // their handles, and those of the minimised ones

    // Asks the display. Callable from any thread.
    static CaptureTargets list();
    static CaptureTargets listScreens();

    // How a screen is stored: "name_index_width_height".
    static QString descriptor(const Screen& screen);

    // Two monitors of one model swap or share their descriptors when one is unplugged, so they are stored
    // with their connector. Empty for a screen whose name is unique, which may then move to another port.
    QString distinguishingConnector(const Screen& screen) const;

    // The screen with that descriptor, else the one with its name (its mode or position has changed), else a
    // screen with index -1. A `connector` that is not empty must match too.
    Screen findScreen(const QString& storedDescriptor, const QString& connector) const;

    // The window with that handle, else the first with that title, else a window with handle -1. X11 soon
    // hands a closed window's handle to another program, so a handle only counts for the same `process`.
    // While that window is only minimised, no other one is found: it may have the same title and be private.
    Window findWindow(const QString& handle, const QString& title, const QString& process) const;
    bool isMinimised(qulonglong handle) const;
};
