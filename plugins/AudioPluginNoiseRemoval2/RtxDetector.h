// Runs RtxSupportProbe in the background and keeps its last result. It lives on the GUI thread; destroying it
// ends a probe that is still running.
#pragma once
#include "tools/RtxSupportProbe/RtxSupport.h"
#include <QObject>
#include <thread>

class RtxDetector : public QObject {
    Q_OBJECT

public:
    // Does nothing while a detection runs.
    void start();
    bool isRunning() const { return m_running; }
    // NoCard until the first detection ends, and after a probe that crashed or took too long.
    RtxSupport support() const { return m_support; }

signals:
    void runningChanged();
    void supportChanged();

private:
    void finish(RtxSupport support);

    RtxSupport m_support = RtxSupport::NoCard;
    bool m_running = false;
    std::jthread m_worker;
};
