// The common base of the journeys through the real window. By default they are short, small and assert only
// what holds on a busy machine. With VC_LONG=1 they run at full length and 1080p60 and also assert timing;
// that needs a quiet machine:
//
//   VC_LONG=1 ctest --test-dir build -R '^(first-recording|recording|streaming)$'
#pragma once
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/tests/RunningApp.h"
#include "tests/harness/media.h"
#include "tests/harness/process.h"
#include "tests/ui/UiTest.h"

class WidgetEffectFunctionItem;

namespace journey {

using uitest::require;

using namespace std::chrono_literals;

inline const bool longForm = qEnvironmentVariableIsSet("VC_LONG");
inline const int fps = longForm ? 60 : 30;
constexpr double toneHz = 1000;
constexpr double toneDb = -12;

// Pass this to RunningApp.
void chooseFormat();

// A steady tone on the default microphone, for as long as the object exists. It comes from another process,
// so that a stall of the application cannot interrupt it at the source.
struct MicrophoneTone {
    vc::harness::Process player{{"sound", "play", "microphone-feed", std::to_string(int(toneHz)),
                                 std::to_string(int(toneDb)), "600"}};
};

// Waits for the microphone or speaker with this name and returns its device id.
QString idOf(const QString& name);

// Runs the event loop for this long.
void letRun(std::chrono::milliseconds time);
// These throw when the wait times out.
void waitUntilUsable(const RunningApp& app, const char* controlName);
// Waits for a visible dialog that shows this text, or has this object name.
QWidget& waitForDialog(const QString& textOrName);
// The row of this effect in an effect dialog.
WidgetEffectFunctionItem& effectRow(const QWidget& dialog, const QString& effect);

// A disk of 400 MB for the save folder, where the test may mount one.
class SmallDisk {
public:
    SmallDisk();
    ~SmallDisk();

    bool isMounted() const { return m_mounted; }
    QString path() const { return m_folder.path(); }
    // Takes the space with another file.
    void leaveFree(qint64 megabytes) const;

private:
    QTemporaryDir m_folder;
    const bool m_mounted;
};

// Accepts the offer to change the save folder.
void chooseFolder(QWidget& question, const QString& folder);

void startRecording(const RunningApp& app);
// Returns when the file is complete.
void stopRecording(const RunningApp& app);
// Starts or stops the recording of one capture card by itself, and returns the result.
int switchSourceRecording(const QString& id, bool start, bool vrr = false);

// The colour (0xRRGGBB) at the centre of every frame.
std::vector<std::uint32_t> frameColours(const QString& file);
// The times at which a series rises above a threshold after at least `quiet` values below it.
template <class Value>
std::vector<double> onsets(std::size_t count, std::size_t quiet, Value isHigh, auto timeOf)
{
    std::vector<double> times;
    for (std::size_t i = 0, low = 0; i < count; ++i) {
        if (isHigh(i) && low >= quiet) times.push_back(timeOf(i));
        low = isHigh(i) ? 0 : low + 1;
    }
    return times;
}

// The longest stretch, in ms, in which the tone is more than 6 dB below its level.
double longestToneGapMs(const vc::harness::Media& media);

} // namespace journey
