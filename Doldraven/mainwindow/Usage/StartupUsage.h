// Sends the usage events that describe this installation: how the previous run ended, the devices and scenes
// of the profile, and a few settings.
//
// They are sent once per run, from a worker thread, as soon as the scenes stand, the computer is known and
// the analytics client is ready.
#pragma once
#include "Doldraven/mainwindow/Usage/PreviousRun.h"
#include <QObject>

class StartupUsage : public QObject {
    Q_OBJECT

public:
    // Create it at start: it replaces the record of the previous run.
    StartupUsage();

    void onScenesLoaded();

private:
    void sendWhenReady();

    const PreviousRun m_previous = PreviousRun::take();
    bool m_scenesLoaded = false;
    bool m_sent = false;
};
