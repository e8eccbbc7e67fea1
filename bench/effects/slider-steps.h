// Moves a slider of an effect's page, and prints what one step costs.
//
// "GUI thread" includes the repaint, in 60 Hz frame times; its limit is 0.25. "Applied" is the time until the
// SDK has the value; below 1, a drag cannot build up a backlog.
#pragma once
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include <QElapsedTimer>
#include <QSlider>
#include <QTest>

namespace SliderSteps {

inline double percentile(std::vector<double> values, std::size_t percent)
{
    std::ranges::sort(values);
    return values[values.size() * percent / 100];
}

inline void printHead()
{
    std::printf("%-20s %23s %23s\n", "frame times", "GUI thread: median, 95%", "applied: median, 95%");
}

inline void measure(const QString& name, QSlider& control)
{
    constexpr int Steps = 100;
    constexpr double FrameNanoseconds = 1e9 / 60;
    std::vector<double> gui, applied;
    for (int step = 0; step < Steps; ++step) {
        QTest::qWait(16);
        QElapsedTimer timer;
        timer.start();
        control.setValue(control.minimum() + step % (control.maximum() - control.minimum()));
        QCoreApplication::sendPostedEvents();
        gui.push_back(double(timer.nsecsElapsed()) / FrameNanoseconds);
        SdkGraph::waitForAll();
        applied.push_back(double(timer.nsecsElapsed()) / FrameNanoseconds);
    }
    std::printf("%-20s %17.3f %.3f %17.3f %.3f\n", qPrintable(name), percentile(gui, 50), percentile(gui, 95),
                percentile(applied, 50), percentile(applied, 95));
}

} // namespace SliderSteps
