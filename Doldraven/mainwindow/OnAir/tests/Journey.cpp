#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "Doldraven/Interface/IPluginInterface.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"
#include "tests/harness/tone.h"
#include <QApplication>
#include <QFileDialog>
#include <QListWidget>
#include <QStorageInfo>
#include <fcntl.h>
#include <sys/mount.h>

namespace journey {

void chooseFormat()
{
    constexpr int mode1080p60 = 10, mode720p30 = 13;
    GlobalSettingController::getInstance()->setRecordResolutionFpsIndex(longForm ? mode1080p60 : mode720p30);
}

QString idOf(const QString& name)
{
    const DeviceManager* const devices = DeviceManager::singleton();
    QString id;
    require(
        [&] {
            for (const auto& device : devices->getAudioDeviceList() + devices->getAudioSinkDeviceList())
                if (device.strName == name) id = device.strId;
            return !id.isEmpty();
        },
        qPrintable(name));
    return id;
}

void letRun(std::chrono::milliseconds time)
{
    QEventLoop loop;
    QTimer::singleShot(std::max(time, 0ms), Qt::PreciseTimer, &loop, &QEventLoop::quit);
    loop.exec();
}

void waitUntilUsable(const RunningApp& app, const char* controlName)
{
    const QWidget& control = app.find(controlName);
    require([&] { return control.isVisible() && control.isEnabled(); }, controlName);
}

QWidget& waitForDialog(const QString& textOrName)
{
    QWidget* found = nullptr;
    require(
        [&] {
            for (QWidget* window : QApplication::topLevelWidgets())
                if (qobject_cast<QDialog*>(window) && window->isVisible() &&
                    (window->objectName() == textOrName || uitest::visibleText(*window).contains(textOrName)))
                    found = window;
            return found != nullptr;
        },
        qPrintable(textOrName));
    // Only the screenshots need this, and a notice may be gone before a busy display has shown it.
    std::ignore = QTest::qWaitForWindowExposed(found, 2000);
    return *found;
}

WidgetEffectFunctionItem& effectRow(const QWidget& dialog, const QString& effect)
{
    for (auto* row : dialog.findChildren<WidgetEffectFunctionItem*>())
        if (row->plugin().getName() == effect) return *row;
    throw std::runtime_error("No effect named " + effect.toStdString());
}

SmallDisk::SmallDisk() : m_mounted(mount("tmpfs", qPrintable(path()), "tmpfs", 0, "size=400m") == 0) {}

SmallDisk::~SmallDisk()
{
    if (m_mounted) umount2(qPrintable(path()), MNT_DETACH);
}

void SmallDisk::leaveFree(qint64 megabytes) const
{
    QFile file(m_folder.filePath("ballast"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    for (qint64 at = 0, step = 1 << 20; step >= 4096;) {
        const bool fits = QStorageInfo(path()).bytesAvailable() - step >= megabytes << 20;
        if (fits && posix_fallocate(file.handle(), at, step) == 0)
            at += step;
        else
            step /= 2;
    }
}

void chooseFolder(QWidget& question, const QString& folder)
{
    uitest::click(question, "btnRed");
    auto& chooser = static_cast<QFileDialog&>(waitForDialog("QFileDialog"));
    uitest::screenshot(chooser, "save-folder-chooser");
    chooser.setDirectory(folder);
    ASSERT_EQ(chooser.selectedFiles(), QStringList{folder});
    static_cast<QDialog&>(chooser).accept();
}

void startRecording(const RunningApp& app)
{
    uitest::click(app.window(), "recordFuncBtn");
    waitUntilUsable(app, "recordStopFuncBtn");
}

void stopRecording(const RunningApp& app)
{
    uitest::click(app.window(), "recordStopFuncBtn");
    waitUntilUsable(app, "recordFuncBtn");
}

int switchSourceRecording(const QString& id, bool start, bool vrr)
{
    QSize size, rate;
    CSceneManager::singleton()->getOutputGraphVrrDeviceResolutionFps(id, size, rate);
    const auto code = std::make_shared<std::optional<int>>();
    CSceneManager::singleton()->startOutputGraphVrrDeviceRecord(start, id, size, rate, 2, vrr,
                                                                [code](int result) { *code = result; });
    require([&] { return code->has_value(); }, "the source recording");
    return **code;
}

std::vector<std::uint32_t> frameColours(const QString& file)
{
    const vc::harness::Media media(file.toStdString());
    return media.colours(media.video().width / 2, media.video().height / 2);
}

double longestToneGapMs(const vc::harness::Media& media)
{
    const std::vector<float> samples = media.samples();
    const std::size_t perMs = media.audio().rate / 1000;
    int gap = 0, longest = 0;
    for (std::size_t at = 0; at + perMs <= samples.size(); at += perMs) {
        const double level =
            vc::harness::toneLevel(std::span(samples).subspan(at, perMs), 0, media.audio().rate);
        const bool silent = level < toneDb - 6;
        if (!silent && gap > 2) std::printf("the tone is missing for %d ms until %zu ms\n", gap, at / perMs);
        gap = silent ? gap + 1 : 0;
        longest = std::max(longest, gap);
    }
    return std::max<double>(longest, 1000 * media.longestAudioHole());
}

} // namespace journey
