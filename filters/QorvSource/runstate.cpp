#include "runstate.h"
#include "filters/descriptor.h"
#include "filters/virtualcamera.h"
#include "helpers/VistrelleCommunitySDK/VistrelleCommunitySDK.h"
#include "platform/log/log.h"
#include <fcntl.h>
#include <sys/file.h>

namespace vc::virtualcamera {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto checkInterval = 100ms;
constexpr auto outputTimeout = 500ms; // without an output for this long, the application is started
constexpr auto startUpTime = 10s;     // for this long after a start, no client starts it again

// The client's end of the bridge. The state that all clients share disappears with the last one.
class Bridge {
public:
    Bridge()
    {
        void* control = nullptr;
        queryVistrelleCommunityInterface(instance_.get(), &IID_IVistrelleCommunitySourceControl, &control);
        control_ = static_cast<IVistrelleCommunitySourceControl*>(control);
    }

    IVistrelleCommunitySourceControl* operator->() const { return control_; }

    bool hasSink() const
    {
        control_->initSourceSharedId(cameraId); // does nothing once it has succeeded
        VISTRELLE_COMMUNITY_STATE state;
        return control_->getSinkState(state) == VISTRELLE_ERROR_CODE_SUCCESS;
    }

private:
    std::unique_ptr<void, void (*)(void*)> instance_{createVistrelleCommunityInstance(),
                                                     disposeVistrelleCommunityInstance};
    IVistrelleCommunitySourceControl* control_;
};

// The previous capture of this process.
class History {
public:
    static History& instance()
    {
        static History& history = *new History; // a capture may still run during exit()
        return history;
    }

    // Returns how long the use must last to be reported: one client reopens the camera briefly after closing
    // it.
    Clock::duration start(const Format& format)
    {
        const std::string client = process::name(getpid());
        const bool probes =
            client.find("Teams.exe") != client.npos || client.find("teams.exe") != client.npos;
        const std::lock_guard lock(mutex_);
        const bool reopened = format_ && format_->size == format.size &&
                              format_->interval == format.interval && Clock::now() - stopped_ < 3s;
        format_ = format;
        return probes && reopened ? 1s : 0s;
    }

    void stop()
    {
        const std::lock_guard lock(mutex_);
        stopped_ = Clock::now();
    }

private:
    std::mutex mutex_;
    std::optional<Format> format_;
    Clock::time_point stopped_;
};

// The application needs a while to answer, during which more clients may come, or one may restart its
// capture. A file with the time of the last start lets only the first of them start it.
bool claimStart()
try {
    const Descriptor file(
        open((paths::runtime() / "camera-start").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (!file || flock(file.get(), LOCK_EX | LOCK_NB) != 0) return false;
    const Clock::time_point now = Clock::now();
    Clock::time_point last;
    if (pread(file.get(), &last, sizeof last, 0) == sizeof last && last <= now && last > now - startUpTime)
        return false;
    return pwrite(file.get(), &now, sizeof now, 0) == sizeof now;
} catch (const std::exception&) { // without a runtime folder the application could not deliver either
    return false;
}

void startApplication()
{
    const char* other = std::getenv("VIREOCAST_PROGRAM");
    const std::filesystem::path program = other && *other ? other : paths::program() / "Vireocast";
    if (claimStart() && !process::startIndependent(program))
        VC_LOG(Warning, "Cannot start %s", program.c_str());
}

void reportUntilStopped(const std::stop_token& stop, const Format& format)
{
    const Clock::time_point begin = Clock::now();
    const Clock::duration reportDelay = History::instance().start(format);
    const Bridge bridge;
    Channel running;
    bool hadSink = false, needsApplication = true;

    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any never;
    for (bool first = true; !stop.stop_requested(); first = false) {
        if (!running) running = Channel::share(runningChannel, 128);
        const bool hasSink = bridge.hasSink(), sinkAppeared = hasSink && !hadSink;
        hadSink = hasSink;
        if (first || sinkAppeared)
            bridge->setSourceVideoInfo({format.size.width, format.size.height, format.interval, 0});
        if (sinkAppeared) {
            bridge->setOccupiedId(getpid());
            bridge->setSinkState(VISTRELLE_COMMUNITY_STATE_FORMAT_CHANGED);
        }
        if (Clock::now() - begin >= reportDelay)
            bridge->setSourceSelfState(VISTRELLE_COMMUNITY_STATE_RUNNING);

        // Only at the beginning: a user who quits the application during a call wants it to stay closed.
        needsApplication = needsApplication && !hasSink && !Channel::join(frameChannel).hasOwner();
        if (needsApplication && Clock::now() - begin >= outputTimeout) {
            needsApplication = false;
            startApplication();
        }
        never.wait_for(lock, stop, checkInterval, [] { return false; });
    }
    History::instance().stop();
}

} // namespace

RunState::RunState(const Format& format) : thread_(reportUntilStopped, format) {}

bool showApplication()
{
    const Bridge bridge;
    return bridge.hasSink() && bridge->showOpenSettingPage() == VISTRELLE_ERROR_CODE_SUCCESS;
}

} // namespace vc::virtualcamera
