// The screens and windows that exist now, and which screen a stored source means; for windows see
// WindowChoice.
#pragma once
#include "Doldraven/Manager/Graph/WindowChoice.h"
#include <QMap>

struct CaptureTargets {
    using Screen = QVXSDK::Source::QvxScreenInfo;
    using Window = WindowChoice::Window;

    QList<Screen> screens;
    WindowChoice windows;
    QMap<int, QString> connectors; // "HDMI-1", by screen index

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
};
