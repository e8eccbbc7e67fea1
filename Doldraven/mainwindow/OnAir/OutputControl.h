// The state machine that recording and streaming share: Idle, Starting, Running (or Paused), Stopping.
// It lives on the GUI thread. A stop is accepted in every state and overtakes a start that is under way.
#pragma once
#include "Doldraven/mainwindow/OnAir/JoinedCallback.h"
#include "Doldraven/mainwindow/OnAir/OutputState.h"
#include <QObject>
#include <functional>

class GraphOutputs;

class OutputControl : public QObject {
    Q_OBJECT

public:
    OutputState state() const { return m_state; }
    bool isRunning() const { return m_state == OutputState::Running || m_state == OutputState::Paused; }

    // Ends the output on every graph and calls `stopped` when that is complete; at once when idle. It
    // replaces the callback of a stop that is still under way: the newer request decides what follows.
    void stop(std::function<void()> stopped = {});
    bool lastStopFailed() const { return m_lastStopFailed; }

    // For remote control: the next start asks and shows nothing, but fails where it would have to ask.
    void setUnattended(bool unattended) { m_unattended = unattended; }

signals:
    void stateChanged(OutputState state);

protected:
    void setState(OutputState state);
    bool isUnattended() const { return m_unattended; }
    // Stops, and then calls `tellUser` unless an unattended start has failed.
    void fail(std::function<void()> tellUser);

    // Wraps a callback so that it is dropped if stop() is called before it.
    template <class Callback>
    auto unlessStopped(Callback callback)
    {
        return [this, stops = m_stops, callback](const auto& result) {
            if (stops == m_stops) callback(result);
        };
    }

    virtual void stopOn(GraphOutputs& outputs, const JoinedCallback& stopped) = 0;

private:
    OutputState m_state = OutputState::Idle;
    unsigned m_stops = 0;
    bool m_lastStopFailed = false;
    bool m_unattended = false;
    std::function<void()> m_stopped;
};
