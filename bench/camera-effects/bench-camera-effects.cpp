// Measures what the effect dialogs of a camera cost the GUI thread, in 60 Hz frame times, and what they leave
// behind.
//
//   build/alone 120 --fresh with-sound with-display with-camera test_bench-camera-effects
#include "Doldraven/Interface/IPluginInterface.h"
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

class CameraEffects : public CameraWindow {
protected:
    // Adds two cameras and selects the first.
    void addCameras()
    {
        otherId = plug("8", "vendor=1234,product=0002");
        add(otherId);
        add(cameraId);
    }

    void select(const QString& what) const
    {
        std::vector<double> frames;
        for (int i = 0; i < 100; ++i)
            frames.push_back(measure([&] { scenes().setCurrentVideoDeviceId(i % 2 ? cameraId : otherId); }));
        print(what, frames, 2);
    }

    static void edit(const IPluginInterface& plugin, const QWidget& page)
    {
        for (auto* box : page.findChildren<QAbstractButton*>())
            if (box->isCheckable() && box->isVisible() && !box->isChecked()) box->click();
        for (auto* slider : page.findChildren<QSlider*>()) {
            if (!slider->isVisible() || !slider->isEnabled()) continue;
            std::vector<double> frames;
            for (int step = 0; step < 100; ++step)
                frames.push_back(measure([&] {
                    slider->setValue(slider->minimum() + step % (slider->maximum() - slider->minimum()));
                }));
            print(plugin.getName() + ' ' + slider->objectName(), frames, 0.25);
        }
        for (auto* box : page.findChildren<QCheckBox*>()) {
            std::vector<double> frames;
            for (int i = 0; i < 30; ++i) frames.push_back(measure([&] { box->click(); }));
            print(plugin.getName() + ' ' + box->objectName(), frames, 2); // it may change the page
        }
    }

    QString otherId;
};

TEST_F(CameraEffects, OpeningAndClosing)
{
    const int rounds = longForm ? 50 : 5;
    add(cameraId);
    const std::function<void(QWidget&)> ways[] = {
        [](QWidget& dialog) { uitest::click(dialog, "btnOk"); },
        [](QWidget& dialog) { QTest::keyClick(&dialog, Qt::Key_Escape); },
        [](QWidget& dialog) { dialog.close(); },
    };
    for (const EffectDialog& kind : {videoEffects, backgroundRemoval}) {
        const double before = processorTime();
        std::vector<double> opening;
        for (const auto& close : ways) {
            for (int round = 0; round < rounds; ++round) {
                // With the menu, whose entry lives only until the next event.
                opening.push_back(measure([&] { menuEntry(kind.entry)->trigger(); }));
                const QPointer<QWidget> dialog = &waitForDialog(kind.name);
                close(*dialog);
                uitest::require([&] { return !dialog; }, "the end of the dialog");
            }
        }
        const double after = processorTime();
        print(QString("opening ") + kind.name, opening, 6);
        std::printf("processor time after / before %zu dialogs: %.2f (limit 1.1), %.1f %% of a core\n",
                    opening.size(), after / before, before);
    }
}

TEST_F(CameraEffects, SelectingAndEditing)
{
    addCameras();
    select("selecting a camera");
    QWidget& dialog = open();
    select("selecting, with the dialog open");
    for (auto* row : dialog.findChildren<WidgetEffectFunctionItem*>()) {
        if (row->isHidden()) continue;
        row->setChecked(true);
        edit(row->plugin(), *row->plugin().getMainUiWidget());
    }
    uitest::click(dialog, "btnOk");
}

// The sliders appear once the background was captured.
TEST_F(CameraEffects, RemovingTheBackground)
{
    addCameras();
    bus.film("7", 640, 360, {"-f", "lavfi", "-i", "color=0x2f9e44:s=640x360:r=30,noise=c0s=3:c0f=t"});
    QWidget& dialog = open(backgroundRemoval);
    auto& capture = uitest::find<QAbstractButton>(dialog, "btnCaptureImage");
    letRun(1s);
    uitest::click(capture);
    uitest::require([&] { return capture.isEnabled() && capture.text() == "Capture again"; }, "the capture");
    select("selecting, with background removal open");
    edit(dialog.findChild<WidgetEffectFunctionItem*>()->plugin(), uitest::find(dialog, "effectFilterWidget"));
    uitest::click(dialog, "btnOk");
}

} // namespace
