#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/OnAir/StoredOutputSettings.h"
#include "Doldraven/mainwindow/OnAir/StreamAddresses.h"
#include "platform/paths/paths.h"
#include "tests/harness/cloud.h"
#include "tests/ui/UiTest.h"

using namespace uitest;

namespace {

class StreamAddressesTest : public testing::Test {
protected:
    StreamAddressesTest()
    {
        SettingsGroup().clear();
        service.agreedBefore = true;
        service.install(vc::paths::config());
    }
    ~StreamAddressesTest() override { std::filesystem::remove(vc::paths::config() / "endpoints.ini"); }

    void link(const QString& id, CDN_TYPE platform)
    {
        std::optional<int> code;
        CorvellCloud::getInstance()->loginThirdPartyRequestId(
            platform, id, {&context, [&](const CloudResult& result) { code = result.code; }});
        require([&] { return code == CloudResult::PlatformLinked; }, "the link");
        settings.setStreamProfileInfo2(id, platform, "Ada", "", "", 6000, "1280x720", 25, "H.264");
    }

    static void fetch(StreamAddresses& addresses)
    {
        QSignalSpy fetched(&addresses, &StreamAddresses::fetched);
        addresses.fetch();
        require([&] { return !fetched.isEmpty(); }, "the addresses");
    }

    vc::harness::CloudService service;
    const vc::harness::Browser browser;
    GlobalSettingController& settings = *GlobalSettingController::getInstance();
    QObject context;
};

TEST_F(StreamAddressesTest, RenewATokenThatHasRunOut)
{
    link("1", CDN_TWITCH);
    link("2", CDN_SOOP);
    settings.setStreamProfileInfo2("3", CDN_RTMP, "Studio", "rtmp://a.b/c", "k", 6000, "1280x720", 30,
                                   "H.264");
    QString token, refreshToken;
    int expiry = 0;
    settings.getStreamProfileInfo2TokenAndExpireOn("1", token, refreshToken, expiry);
    settings.setStreamProfileInfo2TokenAndExpireOn("1", "run out", refreshToken, unsigned(expiry));

    StreamAddresses addresses(buildStreamTargetList(), nullptr);
    EXPECT_EQ(addresses.readyTargets().size(), 1);
    fetch(addresses);
    ASSERT_TRUE(addresses.isComplete());
    EXPECT_TRUE(addresses.targets()[0].strKey.startsWith("twitch-"));
    EXPECT_TRUE(addresses.targets()[1].strKey.startsWith("direct-"));
    const auto requests = service.requests("/api/v2/qvx/streams/key/");
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[1].field("frame_rate"), "60fps");
    EXPECT_EQ(requests[1].field("description"), "");

    // The refresh token no longer works either: the account has to be linked again.
    settings.setStreamProfileInfo2TokenAndExpireOn("1", "run out", "run out", unsigned(expiry));
    StreamAddresses refused(buildStreamTargetList(), nullptr);
    fetch(refused);
    EXPECT_EQ(refused.failureOf(refused.targets()[0])->code, CloudResult::LinkExpired);
    EXPECT_FALSE(refused.failureOf(refused.targets()[1]));

    // Anything else can be over at the next attempt.
    const std::pair<vc::harness::WebService::Reply, int> renewals[] = {
        {{400, "{}"}, CloudResult::LinkExpired},
        {{500, "{}"}, CloudResult::ServerError},
        {{.body = "{}"}, CloudResult::ServerError},
        {{.body = "<html>Welcome to our hotel</html>"}, CloudResult::ServerError}};
    for (const auto& [reply, code] : renewals) {
        service.on("/api/v2/qvx/token/refresh/", reply);
        StreamAddresses failed(buildStreamTargetList(), nullptr);
        fetch(failed);
        EXPECT_EQ(failed.failureOf(failed.targets()[0])->code, code) << reply.status << reply.body;
    }
}

// At the start of the program, every token is being renewed when the user goes live at once.
TEST_F(StreamAddressesTest, WaitForARenewalThatIsUnderWay)
{
    link("1", CDN_TWITCH);
    link("2", CDN_KICK);
    for (const char* id : {"1", "2"}) {
        QString token, refreshToken;
        int expiry = 0;
        settings.getStreamProfileInfo2TokenAndExpireOn(id, token, refreshToken, expiry);
        settings.setStreamProfileInfo2TokenAndExpireOn(id, "run out", refreshToken, unsigned(expiry));
    }
    StreamAddresses addresses(buildStreamTargetList(), nullptr);
    StreamAddresses::renewTokens();
    fetch(addresses);
    EXPECT_TRUE(addresses.isComplete());
    EXPECT_EQ(service.requests("/api/v2/qvx/token/refresh/").size(), 2u);
}

TEST_F(StreamAddressesTest, TheStartOfTheProgramRenewsEveryLinkedTarget)
{
    link("1", CDN_TWITCH);
    link("VerticalProfiles/2", CDN_YOUTUBE);
    settings.setStreamProfileInfo2("3", CDN_RTMP, "Studio", "rtmp://a.b/c", "k", 6000, "1280x720", 30,
                                   "H.264");
    QSignalSpy renewed(CorvellCloud::getInstance(), &CorvellCloud::updateStreamKeyAndRefresh);
    StreamAddresses::renewTokens();
    ASSERT_TRUE(waitFor([&] { return renewed.size() == 2; }));
    EXPECT_TRUE(renewed[0][1].toBool() && renewed[1][1].toBool());
}

} // namespace
