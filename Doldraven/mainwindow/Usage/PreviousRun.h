// Reads what the previous run of the program left in the settings, for the usage events of this one.
#pragma once
#include <QString>

struct PreviousRun {
    // In seconds since the epoch. 0 if there was none, or for the end if it crashed.
    qint64 start = 0, end = 0;
    QString version;

    // A new version was announced, and the user went to look at it.
    struct Notice {
        bool shown = false, clicked = false;
    };
    Notice update; // of this program
    Notice tessly; // of the maker's other one

    // Replaces the record of the previous run by that of this one, so call it once, at start.
    static PreviousRun take();
};
