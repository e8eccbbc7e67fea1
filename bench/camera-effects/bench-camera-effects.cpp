// What the effect dialogs of a camera cost the GUI thread, in 60 Hz frame times, and what they leave behind.
//
//   build/alone 120 --fresh with-sound with-display with-camera test_bench-camera-effects
#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"
#include "Doldraven/mainwindow/tests/CameraWindow.h"
#include <QAbstractButton>
#include <QElapsedTimer>
#include <QSlider>

using namespace journey;

namespace {

constexpr double frameNs = 1e9 / 60;

double percentile(std::vector<double> values, std::size_t percent)
{
    std::ranges::sort(values);
    return values[values.size() * percent / 100];
}

void print(const QString& what, const std::vector<double>& frames, double limit)
{
    std::printf("%-36s median %.3f, 95 %% %.3f (limit %.2f)\n", qPrintable(what), percentile(frames, 50),
                percentile(frames, 95), limit);
}

// Runs the step and all events that it causes at once, repaints included.
double measure(const std::function<void()>& step)
{
    letRun(30ms);
    QElapsedTimer timer;
    timer.start();
    step();
    for (int i = 0; i < 3; ++i) QCoreApplication::processEvents();
    return double(timer.nsecsElapsed()) / frameNs;
}

// In percent of a core.
double processorTime()
{
    const auto now = [] {
        timespec time{};
        clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
        return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
    };
    constexpr int ms = 4000;
    letRun(1000ms);
    const double before = now();
    letRun(ms * 1ms);
    return (now() - before) * 100 / ms;
}

TEST_F(CameraWindow, OpeningAndClosing)
{
    add(cameraId);
    const double before = processorTime();
    std::vector<double> opening;
    const std::function<void(QWidget&)> ways[] = {
        [](QWidget& dialog) { uitest::click(dialog, "btnOk"); },
        [](QWidget& dialog) { QTest::keyClick(&dialog, Qt::Key_Escape); },
        [](QWidget& dialog) { dialog.close(); },
    };
    for (const auto& close : ways) {
        for (int round = 0; round < 50; ++round) {
            QAction* const entry = menuEntry("actionEdit");
            opening.push_back(measure([&] { entry->trigger(); }));
            const QPointer<QWidget> dialog = &waitForDialog("DialogVideoEffectEdit");
            close(*dialog);
            uitest::require([&] { return !dialog; }, "the end of the dialog");
        }
    }
    const double after = processorTime();
    print("opening the dialog", opening, 6);
    std::printf("processor time after / before 150 dialogs: %.2f (limit 1.1), %.1f %% of a core\n",
                after / before, before);
}

TEST_F(CameraWindow, SelectingAndEditing)
{
    const QString otherId = plug("8", "vendor=1234,product=0002");
    add(otherId);
    add(cameraId);
    const auto select = [&](bool open) {
        std::vector<double> frames;
        for (int i = 0; i < 100; ++i)
            frames.push_back(measure([&] { scenes().setCurrentVideoDeviceId(i % 2 ? cameraId : otherId); }));
        print(open ? "selecting, with the dialog open" : "selecting a camera", frames, 2);
    };
    select(false);
    QWidget& dialog = open();
    select(true);

    for (auto* row : dialog.findChildren<WidgetEffectFunctionItem*>()) {
        if (!row->isVisible()) continue;
        row->setChecked(true);
        const QWidget* const page = row->plugin().getMainUiWidget();
        for (auto* box : page->findChildren<QAbstractButton*>())
            if (box->isCheckable() && box->isVisible() && !box->isChecked()) box->click();
        for (auto* slider : page->findChildren<QSlider*>()) {
            if (!slider->isVisible() || !slider->isEnabled()) continue;
            std::vector<double> frames;
            for (int step = 0; step < 100; ++step)
                frames.push_back(measure([&] {
                    slider->setValue(slider->minimum() + step % (slider->maximum() - slider->minimum()));
                }));
            print(row->plugin().getName() + ' ' + slider->objectName(), frames, 0.25);
        }
        for (auto* box : page->findChildren<QCheckBox*>()) {
            std::vector<double> frames;
            for (int i = 0; i < 30; ++i) frames.push_back(measure([&] { box->click(); }));
            print(row->plugin().getName() + ' ' + box->objectName(), frames, 0.25);
        }
    }
    uitest::click(dialog, "btnOk");
}

} // namespace
