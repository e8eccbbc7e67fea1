#include "Doldraven/mainwindow/OnAir/OutputControl.h"
#include "Doldraven/Manager/CGraphManager.h"
#include "Doldraven/mainwindow/OnAir/OutputGraphs.h"

void OutputControl::stop(std::function<void()> stopped)
{
    if (m_state == OutputState::Idle) {
        if (stopped) stopped();
        return;
    }
    m_stopped = std::move(stopped);
    if (m_state == OutputState::Stopping) return;

    ++m_stops;
    setState(OutputState::Stopping);
    const JoinedCallback joined(this, [this](const OutputResult& result) {
        m_lastStopFailed = !result.ok();
        OutputGraphs::releaseIdle();
        const auto stopped = std::exchange(m_stopped, {});
        setState(OutputState::Idle);
        if (stopped) stopped();
    });
    for (CGraphManager* graph : OutputGraphs::all()) stopOn(graph->outputs(), joined);
}

void OutputControl::fail(std::function<void()> tellUser)
{
    stop(m_unattended ? nullptr : std::move(tellUser));
}

void OutputControl::setState(OutputState state)
{
    if (state != OutputState::Starting) m_unattended = false;
    if (std::exchange(m_state, state) != state) emit stateChanged(state);
}
