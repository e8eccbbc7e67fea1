#include "qvxsdk/VirtualDevice/VirtualCameraLink.h"
#include "platform/paths/paths.h"
#include "platform/process/process.h"
#include "qvxsdk/Log/Logger.h"
#include <dlfcn.h>

namespace QVXSDK::VirtualDevice {
namespace {

const char logTag[] = "WinVirtualVideoDeviceCommunicator";
constexpr auto pollInterval = std::chrono::milliseconds(100);
constexpr std::int64_t unitsPerSecond = 10'000'000; // of a frame interval
constexpr int maxSide = 16384;

bool isPossible(const VistrelleVideoInfo& info)
{
    return std::min(info.nWidth, info.nHeight) > 0 && std::max(info.nWidth, info.nHeight) <= maxSide &&
           info.nFrameTimeInterval > 0 && info.nFrameTimeInterval <= 100 * unitsPerSecond;
}

VistrelleVideoInfo toInfo(const CameraFormat& format)
{
    const auto [numerator, denominator] = format.frameRate;
    const std::int64_t interval = numerator ? unitsPerSecond * denominator / numerator : 0;
    return {format.resolution.mWidth, format.resolution.mHeight,
            std::int32_t(std::min<std::int64_t>(interval, INT32_MAX)), format.format != VIDEO_FORMAT_BGRA};
}

CameraFormat toFormat(const VistrelleVideoInfo& info)
{
    return {info.m_nDefaultFormatType ? VIDEO_FORMAT_YUY2 : VIDEO_FORMAT_BGRA,
            {info.nWidth, info.nHeight},
            {std::uint32_t(100 * unitsPerSecond / info.nFrameTimeInterval), 100}};
}

template <class Function>
bool resolve(void* library, const char* name, Function& function)
{
    return (function = reinterpret_cast<Function>(dlsym(library, name)));
}

} // namespace

std::shared_ptr<const CameraBridge> CameraBridge::load()
{
    void* const library = dlopen((vc::paths::program() / "libVistrelleCommunitySDK.so").c_str(), RTLD_NOW);
    if (!library) return nullptr;
    const auto bridge = std::make_shared<CameraBridge>();
    bridge->library.reset(library, dlclose);
    const bool complete = resolve(library, "createVistrelleCommunityInstance", bridge->create) &&
                          resolve(library, "queryVistrelleCommunityInterface", bridge->query) &&
                          resolve(library, "disposeVistrelleCommunityInstance", bridge->dispose);
    return complete ? bridge : nullptr;
}

VirtualCameraLink::VirtualCameraLink(std::shared_ptr<const CameraBridge> bridge, Listener listener)
    : mBridge(std::move(bridge)), mListener(std::move(listener)),
      mInstance(mBridge->create(), mBridge->dispose)
{
}

QvxResult VirtualCameraLink::open(const std::string& id, const CameraFormat& initial)
{
    mInfo = toInfo(initial);
    if (!isPossible(mInfo)) return INVALID_PARAMETER;
    void* control = nullptr;
    if (mBridge->query(mInstance.get(), &IID_IVistrelleCommunitySinkControl, &control))
        mSink = static_cast<IVistrelleCommunitySinkControl*>(control);
    if (!mSink || mSink->initSinkSharedMemoryId(id.c_str())) {
        QVX_LOG_AS("init", WARNING, "Failed to init shared memory");
        return OPERATION_FAILED;
    }
    mThread.post([this] {
        do poll();
        while (mThread.sleepUntil(vc::tasks::Queue::Clock::now() + pollInterval));
    });
    return SUCCESS;
}

CameraFormat VirtualCameraLink::getFormat() const
{
    const std::lock_guard lock(mLock);
    return toFormat(mInfo);
}

void VirtualCameraLink::poll()
{
    VISTRELLE_COMMUNITY_STATE state{};
    const bool running = !mSink->getSourceState(state) && state == VISTRELLE_COMMUNITY_STATE_RUNNING;
    if (running != mClientRunning) {
        mClientRunning = running;
        if (running) {
            reportClient();
            followFormat();
        }
        mSink->setSinkSelfState(running ? VISTRELLE_COMMUNITY_STATE_RUNNING : VISTRELLE_COMMUNITY_STATE_IDLE);
        mListener(running ? CLIENT_RUNNING : CLIENT_STOPPED, nullptr);
    }
    if (!mSink->getSinkSelfState(state) && state == VISTRELLE_COMMUNITY_STATE_FORMAT_CHANGED) followFormat();
    if (bool requested = false; !mSink->getOpenSettingPage(requested) && requested)
        mListener(OPEN_SETTING_PAGE, nullptr);
}

void VirtualCameraLink::reportClient()
{
    bool occupied = false;
    int processId = -1;
    if (mSink->isSourceOccupied(occupied, processId) || processId <= 0) return;
    if (const std::string name = vc::process::name(processId); !name.empty())
        mListener(CLIENT_CONNECT, std::make_shared<VirtualDeviceClientConnectEventMessage>(processId, name));
}

void VirtualCameraLink::followFormat()
{
    VistrelleVideoInfo info{};
    if (mSink->getSourceVideoInfo(info) || !isPossible(info)) return;
    {
        const std::lock_guard lock(mLock);
        if (std::memcmp(&info, &mInfo, sizeof info) == 0) return;
        mInfo = info;
    }
    mListener(VIDEO_FORMAT_CHANGE,
              std::make_shared<VirtualDeviceVideoFormatChangeEventMessage>(toFormat(info)));
}

} // namespace QVXSDK::VirtualDevice
