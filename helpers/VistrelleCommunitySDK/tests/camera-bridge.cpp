#include "VistrelleCommunitySDK.h"
#include "platform/channel/tests/peers.h"

namespace {

constexpr char camera[] = "Vireocast Virtual Camera";
constexpr auto ok = VISTRELLE_ERROR_CODE_SUCCESS, absent = VISTRELLE_ERROR_CODE_NOT_ATTACHED,
               noRole = VISTRELLE_ERROR_CODE_NOT_INITIALIZED;

// An instance with both of its interfaces, as the SDK and the camera ask for them.
struct End {
    End()
    {
        EXPECT_TRUE(
            queryVistrelleCommunityInterface(instance, &IID_IVistrelleCommunitySinkControl, (void**)&sink));
        EXPECT_TRUE(queryVistrelleCommunityInterface(instance, &IID_IVistrelleCommunitySourceControl,
                                                     (void**)&source));
    }
    ~End() { disposeVistrelleCommunityInstance(instance); }
    void* instance = createVistrelleCommunityInstance();
    IVistrelleCommunitySinkControl* sink = nullptr;
    IVistrelleCommunitySourceControl* source = nullptr;
};

class CameraBridge : public ChannelTest {
protected:
    VISTRELLE_COMMUNITY_STATE state = VISTRELLE_COMMUNITY_STATE_FORMAT_CHANGED;
    VistrelleVideoInfo info = {1, 2, 3, 4};
    bool flag = false;
    int process = 5;
};

TEST_F(CameraBridge, CarriesStateBothWays)
{
    End sink, source;
    ASSERT_EQ(sink.sink->initSinkSharedMemoryId(camera), ok);
    EXPECT_EQ(sink.sink->getSourceState(state), ok);
    EXPECT_EQ(state, VISTRELLE_COMMUNITY_STATE_IDLE);
    EXPECT_EQ(sink.sink->getSourceVideoInfo(info), absent);
    EXPECT_EQ(info.nWidth, 1);

    ASSERT_EQ(source.source->initSourceSharedId(camera), ok);
    EXPECT_EQ(source.source->setSourceVideoInfo({1280, 720, 333333, 0}), ok);
    EXPECT_EQ(source.source->setSinkState(VISTRELLE_COMMUNITY_STATE_FORMAT_CHANGED), ok);
    EXPECT_EQ(source.source->setSourceSelfState(VISTRELLE_COMMUNITY_STATE_RUNNING), ok);
    EXPECT_EQ(sink.sink->getSinkSelfState(state), ok);
    EXPECT_EQ(state, VISTRELLE_COMMUNITY_STATE_FORMAT_CHANGED);
    EXPECT_EQ(sink.sink->getSourceState(state), ok);
    EXPECT_EQ(state, VISTRELLE_COMMUNITY_STATE_RUNNING);
    EXPECT_EQ(sink.sink->getSourceVideoInfo(info), ok);
    EXPECT_TRUE(info.nWidth == 1280 && info.nHeight == 720 && info.nFrameTimeInterval == 333333);

    EXPECT_EQ(sink.sink->isSourceOccupied(flag, process), ok);
    EXPECT_TRUE(!flag && process == 0);
    EXPECT_EQ(source.source->setOccupiedId(4711), ok);
    EXPECT_EQ(source.source->showSourceOccupied(), ok);
    for (const bool expected : {true, false}) { // each report is delivered once; the id stays
        EXPECT_EQ(sink.sink->isSourceOccupied(flag, process), ok);
        EXPECT_TRUE(flag == expected && process == 4711);
    }
    for (const auto ask : {+[](End& end) { return end.source->showOpenSettingPage(); },
                           +[](End&) { return End().sink->openOtherSinkSettingPage(camera); }}) {
        EXPECT_EQ(ask(source), ok);
        EXPECT_EQ(ask(source), ok);
        for (const bool expected : {true, false}) {
            EXPECT_EQ(sink.sink->getOpenSettingPage(flag), ok);
            EXPECT_EQ(flag, expected);
        }
    }
    EXPECT_EQ(source.source->uninitSourceSharedMemory(), ok);
    EXPECT_EQ(sink.sink->getSourceState(state), ok);
    EXPECT_EQ(state, VISTRELLE_COMMUNITY_STATE_IDLE);
}

TEST_F(CameraBridge, AKilledEndIsGone)
{
    End source, next;
    ASSERT_EQ(source.source->initSourceSharedId(camera), ok);
    EXPECT_EQ(source.source->getSinkState(state), absent);
    EXPECT_EQ(state, VISTRELLE_COMMUNITY_STATE_IDLE);
    Peer program([](auto ready) {
        End sink;
        ready(sink.sink->initSinkSharedMemoryId(camera) == ok &&
              sink.sink->setSinkSelfState(VISTRELLE_COMMUNITY_STATE_RUNNING) == ok);
        stay();
    });
    ASSERT_TRUE(program.answer());
    EXPECT_EQ(source.source->getSinkState(state), ok);
    EXPECT_EQ(state, VISTRELLE_COMMUNITY_STATE_RUNNING);
    EXPECT_EQ(next.sink->initSinkSharedMemoryId(camera), VISTRELLE_ERROR_CODE_FAIL);
    EXPECT_EQ(End().sink->initSinkSharedMemoryId("another camera"), ok);

    program.end(SIGKILL);
    EXPECT_EQ(source.source->getSinkState(state), absent);
    EXPECT_EQ(source.source->setSinkState(state), absent);
    EXPECT_EQ(source.source->showOpenSettingPage(), absent);
    EXPECT_EQ(source.source->showSourceOccupied(), absent);
    EXPECT_EQ(source.source->setOccupiedId(1), absent);
    EXPECT_EQ(End().sink->openOtherSinkSettingPage(camera), absent);
    EXPECT_EQ(next.sink->initSinkSharedMemoryId(camera), ok);
    EXPECT_EQ(source.source->getSinkState(state), ok);
    EXPECT_EQ(state, VISTRELLE_COMMUNITY_STATE_IDLE);
}

TEST_F(CameraBridge, AnInstancePlaysOneRole)
{
    End end;
    EXPECT_EQ(end.sink->getSinkSelfState(state), noRole);
    EXPECT_EQ(end.source->getSinkState(state), noRole);
    ASSERT_EQ(end.sink->initSinkSharedMemoryId(camera), ok);
    EXPECT_EQ(end.source->initSourceSharedId(camera), VISTRELLE_ERROR_CODE_HAVE_INITIALIZED);
    EXPECT_EQ(end.source->setOccupiedId(1), noRole);
    EXPECT_EQ(end.source->uninitSourceSharedMemory(), noRole);
    EXPECT_EQ(end.sink->uninitSinkSharedMemory(), ok);
    ASSERT_EQ(end.source->initSourceSharedId(camera), ok);
    EXPECT_EQ(end.sink->uninitSinkSharedMemory(), noRole);

    const GUID other{};
    void* untouched = this;
    EXPECT_FALSE(queryVistrelleCommunityInterface(end.instance, &other, &untouched));
    EXPECT_EQ(untouched, this);
    disposeVistrelleCommunityInstance(nullptr);
}

} // namespace
