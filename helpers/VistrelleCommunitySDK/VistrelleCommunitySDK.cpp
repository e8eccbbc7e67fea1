#include "VistrelleCommunitySDK.h"
#include "platform/channel/channel.h"
#include <utility>

namespace {

using vc::Channel;

enum Segment { SinkState, OpenProperty, OccupyState, OccupyId, SourceState, VideoInfo, SegmentCount };

constexpr struct {
    const char* suffix;
    size_t size;
} segments[SegmentCount] = {
    {"VISTRELLE_SINK_STATE_SHARED", sizeof(int32_t)},
    {"VISTRELLE_OPEN_PROPERTY", sizeof(uint8_t)},
    {"VISTRELLE_DEVICE_OCCUPY_STATE_SHARED", sizeof(uint8_t)},
    {"VISTRELLE_DEVICE_OCCUPY_PROCESS_ID_SHARED", sizeof(int32_t)},
    {"VISTRELLE_SOURCE_STATE_SHARED", sizeof(int32_t)},
    {"VISTRELLE_VIDEO_INFO_SHARED", sizeof(VistrelleVideoInfo)},
};

VISTRELLE_ERROR_CODE attached(bool done)
{
    return done ? VISTRELLE_ERROR_CODE_SUCCESS : VISTRELLE_ERROR_CODE_NOT_ATTACHED;
}

class VistrelleCommunitySDK final : public IVistrelleCommunitySinkControl,
                                    public IVistrelleCommunitySourceControl {
public:
    VISTRELLE_ERROR_CODE initSinkSharedMemoryId(const char* strCommunityId) override
    {
        return init(m_bIsInitializeSink, strCommunityId, {SinkState, OpenProperty, OccupyState, OccupyId},
                    [](const std::string& name, size_t size) { return Channel::own(name, size); });
    }

    // Shared by every client of the camera, and removed with the last one.
    VISTRELLE_ERROR_CODE initSourceSharedId(const char* strCommunityId) override
    {
        return init(m_bIsInitializeSource, strCommunityId, {SourceState, VideoInfo},
                    [](const std::string& name, size_t size) { return Channel::share(name, size); });
    }

    VISTRELLE_ERROR_CODE uninitSinkSharedMemory() override { return uninit(m_bIsInitializeSink); }
    VISTRELLE_ERROR_CODE uninitSourceSharedMemory() override { return uninit(m_bIsInitializeSource); }

    VISTRELLE_ERROR_CODE getSinkSelfState(VISTRELLE_COMMUNITY_STATE& state) override
    {
        return as(m_bIsInitializeSink, [&] { return attached(read(SinkState, state)); });
    }
    VISTRELLE_ERROR_CODE setSinkSelfState(VISTRELLE_COMMUNITY_STATE state) override
    {
        return as(m_bIsInitializeSink, [&] { return attached(write(SinkState, state)); });
    }
    VISTRELLE_ERROR_CODE getSourceState(VISTRELLE_COMMUNITY_STATE& state) override
    {
        return as(m_bIsInitializeSink, [&] {
            if (!read(SourceState, state)) state = VISTRELLE_COMMUNITY_STATE_IDLE;
            return VISTRELLE_ERROR_CODE_SUCCESS;
        });
    }
    VISTRELLE_ERROR_CODE getSourceVideoInfo(VistrelleVideoInfo& info) override
    {
        return as(m_bIsInitializeSink, [&] { return attached(read(VideoInfo, info)); });
    }
    VISTRELLE_ERROR_CODE getOpenSettingPage(bool& requested) override
    {
        return as(m_bIsInitializeSink, [&] { return attached(takeFlag(OpenProperty, requested)); });
    }
    VISTRELLE_ERROR_CODE isSourceOccupied(bool& occupied, int& processId) override
    {
        return as(m_bIsInitializeSink, [&] {
            processId = -1;
            return attached(takeFlag(OccupyState, occupied) && read(OccupyId, processId));
        });
    }
    VISTRELLE_ERROR_CODE openOtherSinkSettingPage(const char* strCommunityId) override
    {
        return attached(strCommunityId && write(open(OpenProperty, strCommunityId), uint8_t(1)));
    }

    VISTRELLE_ERROR_CODE getSinkState(VISTRELLE_COMMUNITY_STATE& state) override
    {
        return as(m_bIsInitializeSource, [&] {
            const bool runs = read(SinkState, state);
            if (!runs) state = VISTRELLE_COMMUNITY_STATE_IDLE;
            return attached(runs);
        });
    }
    VISTRELLE_ERROR_CODE setSinkState(VISTRELLE_COMMUNITY_STATE state) override
    {
        return as(m_bIsInitializeSource, [&] { return attached(write(SinkState, state)); });
    }
    VISTRELLE_ERROR_CODE setSourceSelfState(VISTRELLE_COMMUNITY_STATE state) override
    {
        return as(m_bIsInitializeSource, [&] { return attached(write(SourceState, state)); });
    }
    VISTRELLE_ERROR_CODE setSourceVideoInfo(VistrelleVideoInfo info) override
    {
        return as(m_bIsInitializeSource, [&] { return attached(write(VideoInfo, info)); });
    }
    VISTRELLE_ERROR_CODE showOpenSettingPage() override
    {
        return as(m_bIsInitializeSource, [&] { return attached(write(OpenProperty, uint8_t(1))); });
    }
    VISTRELLE_ERROR_CODE showSourceOccupied() override
    {
        return as(m_bIsInitializeSource, [&] { return attached(write(OccupyState, uint8_t(1))); });
    }
    VISTRELLE_ERROR_CODE setOccupiedId(int processId) override
    {
        return as(m_bIsInitializeSource, [&] { return attached(write(OccupyId, processId)); });
    }

private:
    template <class Make>
    VISTRELLE_ERROR_CODE init(bool& role, const char* id, std::initializer_list<Segment> own, Make make)
    {
        if (m_bIsInitializeSink || m_bIsInitializeSource) return VISTRELLE_ERROR_CODE_HAVE_INITIALIZED;
        if (!id) return VISTRELLE_ERROR_CODE_FAIL;
        for (const Segment segment : own) {
            m_own[segment] = make(std::string(id) + segments[segment].suffix, segments[segment].size);
            if (m_own[segment]) continue;
            m_own = {}; // release the role for other processes
            return VISTRELLE_ERROR_CODE_FAIL;
        }
        role = true;
        m_strCommunityId = id;
        return VISTRELLE_ERROR_CODE_SUCCESS;
    }

    VISTRELLE_ERROR_CODE uninit(bool& role)
    {
        if (!role) return VISTRELLE_ERROR_CODE_NOT_INITIALIZED;
        m_own = {};
        role = false;
        return VISTRELLE_ERROR_CODE_SUCCESS;
    }

    template <class Work>
    static VISTRELLE_ERROR_CODE as(bool role, Work work)
    {
        return role ? work() : VISTRELLE_ERROR_CODE_NOT_INITIALIZED;
    }

    // Hold the peer's memory for one access only, or it would outlive its owner.
    static Channel open(Segment segment, const std::string& id)
    {
        Channel channel = Channel::join(id + segments[segment].suffix);
        const bool sinks = segment < SourceState; // what a dead sink left may still be held by another source
        if (channel.bytes().size() < segments[segment].size || (sinks && !channel.hasOwner())) return {};
        return channel;
    }

    // Runs `work` on the segment, whichever end it belongs to.
    template <class Work>
    bool access(Segment segment, Work work) const
    {
        return m_own[segment] ? work(m_own[segment]) : work(open(segment, m_strCommunityId));
    }

    template <class Value>
    static bool write(const Channel& channel, Value value)
    {
        return channel.locked([&] { std::memcpy(channel.bytes().data(), &value, sizeof value); });
    }
    template <class Value>
    bool write(Segment segment, Value value) const
    {
        return access(segment, [&](const Channel& channel) { return write(channel, value); });
    }
    template <class Value>
    bool read(Segment segment, Value& value) const
    {
        return access(segment, [&](const Channel& channel) {
            return channel.locked([&] { std::memcpy(&value, channel.bytes().data(), sizeof value); });
        });
    }
    bool takeFlag(Segment segment, bool& flag) const
    {
        return access(segment, [&](const Channel& channel) {
            return channel.locked(
                [&] { flag = std::exchange(channel.bytes()[0], std::byte(0)) != std::byte(0); });
        });
    }

    std::array<Channel, SegmentCount> m_own;
    bool m_bIsInitializeSink = false;
    bool m_bIsInitializeSource = false;
    std::string m_strCommunityId;
};

VistrelleCommunitySDK* instanceOf(void* instance)
{
    return static_cast<VistrelleCommunitySDK*>(static_cast<IVistrelleCommunitySinkControl*>(instance));
}

} // namespace

void* createVistrelleCommunityInstance()
{
    return static_cast<IVistrelleCommunitySinkControl*>(new VistrelleCommunitySDK);
}

bool queryVistrelleCommunityInterface(void* instance, const GUID* iid, void** out)
{
    if (!iid || !out) return false;
    if (std::memcmp(iid, &IID_IVistrelleCommunitySinkControl, sizeof *iid) == 0)
        *out = instance;
    else if (std::memcmp(iid, &IID_IVistrelleCommunitySourceControl, sizeof *iid) == 0)
        *out = static_cast<IVistrelleCommunitySourceControl*>(instanceOf(instance));
    else
        return false;
    return true;
}

void disposeVistrelleCommunityInstance(void* instance)
{
    delete instanceOf(instance);
}
