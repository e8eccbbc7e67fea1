// Which window may a source take? Any other one with the same title can be private: a document, a tab or a
// terminal. So a source takes
//   1. the window that it had, which may have another title by now;
//   2. none while that one is open: it is only minimised;
//   3. the first one with its title that opened after it had closed, and that no other source shows, unless
//      both had the same window.
// Nobody knows what was open beside a window that closed before this program started. Then any will do.
#pragma once
#include "platform/screen/screen.h"
#include <QList>
#include <QString>
#include <qvxsdk/Source/QvxCaptureTarget.h>

struct WindowChoice {
    using Window = QVXSDK::Source::QvxWindowInfo;

    // A source's window as it is stored. X11 soon hands a closed window's handle to another program, so a
    // handle only counts for the same process or title.
    struct Stored {
        qulonglong handle = 0;
        int process = 0;
        QString program, title;
    };
    struct Taken {
        qulonglong handle = 0;
        QList<qulonglong> former{}; // the windows that it had before
    };

    QList<Window> open; // without the minimised ones
    vc::screen::WindowLives lives{};
    QList<Taken> taken{};       // by the sources that show a window
    QList<qulonglong> former{}; // the windows that this source had before its stored one

    // A window with handle -1 when there is none.
    Window find(const Stored& source) const;
};
