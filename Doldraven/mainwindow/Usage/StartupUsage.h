// Sends the usage events that describe this installation: how the previous run ended, the devices and scenes
// of the profile, and a few settings.
//
// They are sent once per run, from a worker thread, as soon as the devices, the computer and the profile are
// known and the analytics client is ready.
#pragma once
#include "Doldraven/mainwindow/Usage/PreviousRun.h"
#include <QObject>

class StartupUsage : public QObject {
    Q_OBJECT

public:
    // Create it when there is a current profile.
    explicit StartupUsage(const PreviousRun& previous);

private:
    void sendWhenReady();

    const PreviousRun m_previous;
    bool m_sent = false;
};
