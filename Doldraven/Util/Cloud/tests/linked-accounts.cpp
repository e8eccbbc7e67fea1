#include "Doldraven/Util/Cloud/tests/CloudTest.h"
#include <QNetworkReply>

namespace {

class LinkedAccounts : public CloudTest {
protected:
    CloudResult link(CDN_TYPE platform)
    {
        return resultOf<CloudResult>(
            [&](const auto& done) { cloud.loginThirdPartyRequestId(platform, id, done); });
    }

    bool isStored() const { return !settings.getVerticalProfileList(false).isEmpty(); }

    QString token() const
    {
        QString token, refreshToken;
        int expiry = 0;
        settings.getStreamProfileInfo2TokenAndExpireOn(id, token, refreshToken, expiry);
        return token;
    }

    const QString id = "1700000000000";
};

TEST_F(LinkedAccounts, StoresTheAccountOfEachPlatform)
{
    const struct {
        CDN_TYPE platform;
        const char *requestType, *provider;
    } cases[] = {{CDN_TWITCH, "qvx_twitch_login", "TWITCH"},
                 {CDN_YOUTUBE, "qvx_youtube_login", "GOOGLE"},
                 {CDN_FACEBOOK, "qvx_facebook_login", "FACEBOOK"},
                 {CDN_SOOP, "qvx_soop_login", "SOOP"},
                 {CDN_KICK, "qvx_kick_login", "KICK"}};
    service.agreedBefore = true;
    for (std::size_t count = 0; const auto& expected : cases) {
        EXPECT_EQ(link(expected.platform).code, CloudResult::PlatformLinked);
        const auto pages = [&] { return service.requests("/api/v2/qvx/authorize"); };
        ++count;
        ASSERT_TRUE(uitest::waitFor([&] { return pages().size() == count; }));
        const auto page = pages().back();
        EXPECT_EQ(page.field("request_type"), expected.requestType);
        EXPECT_FALSE(page.field("client_secret"));

        QString accountId, name, mail, refreshToken, soopToken;
        int expiry = 0;
        settings.getStreamProfileInfo2AccoutIdAndName(id, accountId, name, mail);
        EXPECT_EQ(accountId, QString(expected.provider) + "-id");
        EXPECT_EQ(name, QString("Ada on ") + expected.provider);
        EXPECT_EQ(mail.toStdString(), service.email);
        settings.getStreamProfileInfo2TokenAndExpireOn(id, accountId, refreshToken, expiry);
        EXPECT_TRUE(accountId.startsWith("access-") && refreshToken.startsWith("refresh-"));
        EXPECT_EQ(expiry, 1900000000);
        settings.getStreamProfileInfo2SoopPlatformToken(id, soopToken, refreshToken);
        EXPECT_EQ(soopToken.isEmpty(), expected.platform != CDN_SOOP);
    }
    QStringList pages;
    for (const FbPageInfo& page : cloud.getFbPageList()) pages << page.id + ' ' + page.name;
    EXPECT_EQ(pages, QStringList({"-1 Personal", "Kitchen-id Kitchen", "Garden-id Garden"}));
}

TEST_F(LinkedAccounts, StoreNothingWhenAnyStepFails)
{
    const struct {
        const char* path;
        Reply reply;
        int code, error;
    } cases[] = {
        {"/api/v2/qvx/authentication/request/id/", {.body = "{}"}, CloudResult::NoRequestId, 3170},
        {"/api/v2/qvx/authentication/request/id/", {500, "{}"}, CloudResult::ServerError, 401},
        {"/api/v2/qvx/authentication/request/id/",
         {.body = "<html></html>"},
         CloudResult::ServerError,
         QNetworkReply::ProtocolFailure},
        {"/api/v2/qvx/platform/accounts/",
         {.body = R"({"accounts":[{"id":"1","provider":"GOOGLE","username":"x"},{"provider":"SOOP"}]})"},
         CloudResult::NoPlatformAccount,
         3163},
        {"/api/v2/qvx/platform/token/", {401, "{}"}, CloudResult::NoSoopToken, 3169},
        {"/api/v2/qvx/pages/*", {500, "{}"}, CloudResult::NoFacebookPages, 3168},
    };
    for (const auto& expected : cases) {
        vc::harness::CloudService fresh;
        fresh.install(vc::paths::config());
        fresh.agreedBefore = true;
        fresh.on(expected.path, expected.reply);
        const CloudResult result =
            link(expected.code == CloudResult::NoFacebookPages ? CDN_FACEBOOK : CDN_SOOP);
        EXPECT_EQ(result.code, expected.code) << expected.path;
        EXPECT_EQ(result.error, expected.error) << expected.path;
        EXPECT_FALSE(isStored()) << expected.path;
    }
}

// The user is still in the browser while the program has moved on.
TEST_F(LinkedAccounts, ALinkThatWasEndedStoresNothingLater)
{
    std::function<void()> endLink; // runs before the last reply
    service.on("/api/v2/qvx/platform/accounts/", [&](const auto&) {
        QMetaObject::invokeMethod(&context, endLink, Qt::BlockingQueuedConnection);
        return Reply{.body = R"({"accounts":[{"id":"1","provider":"TWITCH","username":"x"}]})"};
    });
    service.agreedBefore = true;
    QSignalSpy results(&cloud, &CorvellCloud::sendResult), ends(&cloud, &CorvellCloud::checkFinished);
    auto editor = std::make_unique<QObject>();
    bool called = false;
    endLink = [&] { editor.reset(); };
    cloud.loginThirdPartyRequestId(CDN_TWITCH, id, {editor.get(), [&](const auto&) { called = true; }});
    ASSERT_TRUE(uitest::waitFor([&] { return ends.size() == 1; }));
    EXPECT_FALSE(isStored() || called);

    results.clear();
    endLink = [&] { cloud.finishQuery(CloudResult::LinkTimeout, CloudResult::LinkTimeout, false); };
    std::optional<int> code;
    cloud.loginThirdPartyRequestId(CDN_TWITCH, id,
                                   {&context, [&](const auto& result) { code = result.code; }});
    ASSERT_TRUE(uitest::waitFor([&] { return code.has_value(); }));
    EXPECT_EQ(code, CloudResult::LinkTimeout);
    EXPECT_TRUE(results.isEmpty());
    EXPECT_EQ(ends.size(), 2);
    // This reply arrives after the one that the link was waiting for.
    service.on("/api/v2/qvx/pages/*", {.body = "{}", .delay = std::chrono::milliseconds(500)});
    resultOf<CloudResult>([&](const auto& done) { cloud.getFacebookUserAndPages(id, done); });
    EXPECT_FALSE(isStored());
}

TEST_F(LinkedAccounts, GetTheirOwnStreamAddresses)
{
    ASSERT_EQ(link(CDN_TWITCH).code, CloudResult::PlatformLinked);
    const StreamAddressRequest request{.targetId = id,
                                       .accountId = "TWITCH-id",
                                       .platform = CDN_TWITCH,
                                       .resolution = "1920x1080",
                                       .frameRate = "30fps",
                                       .title = "Tea & cake"};
    const auto fetch = [&](const StreamAddressRequest& wanted) {
        return resultOf<StreamAddress>([&](const auto& done) { cloud.getLiveStreamUrl(wanted, done); });
    };
    // Two targets may share an account.
    std::optional<QString> otherKey;
    cloud.getLiveStreamUrl(request, {&context, [&](const auto& address) { otherKey = address.key; }});
    const StreamAddress address = fetch(request);
    ASSERT_TRUE(uitest::waitFor([&] { return otherKey.has_value(); }));
    EXPECT_EQ(address.url.toStdString(), service.rtmpUrl);
    EXPECT_TRUE(address.key.startsWith("twitch-"));
    EXPECT_NE(otherKey, address.key);
    const auto sent = service.requests("/api/v2/qvx/streams/key/").back();
    EXPECT_EQ(sent.field("title"), "Tea & cake");
    EXPECT_EQ(sent.field("resolution"), "1920x1080");
    EXPECT_FALSE(sent.field("page_id"));

    const StreamAddress direct = resultOf<StreamAddress>(
        [&](const auto& done) { cloud.getSoopLiveStreamUrl({.token = "t", .platform = CDN_SOOP}, done); });
    EXPECT_TRUE(direct.key.startsWith("direct-"));
    EXPECT_EQ(service.requests("/broad/rtmp").at(0).field("platform_type"), "Quorvane");

    // The platform's first entry counts, even if it is incomplete.
    service.on("/api/v2/qvx/streams/key/",
               {.body = R"({"streams":[{"provider":"TWITCH","rtmp_url":"rtmp://a"},
                           {"provider":"TWITCH","rtmp_url":"rtmp://a","stream_key":"b"}]})"});
    EXPECT_FALSE(fetch(request).ok());
    // Not even with a new token.
    service.on("/api/v2/qvx/streams/key/", {401, "{}"});
    EXPECT_EQ(fetch(request).failure.code, CloudResult::LinkExpired);
    EXPECT_EQ(service.requests("/api/v2/qvx/token/refresh/").size(), 1u);
}

TEST_F(LinkedAccounts, RenewTheirTokensOnceAtATimeAndNeverReviveATarget)
{
    service.agreedBefore = true;
    ASSERT_EQ(link(CDN_TWITCH).code, CloudResult::PlatformLinked);
    const auto renew = [&] {
        return resultOf<CloudResult>([&](const auto& done) { cloud.updateStreamToken(id, done); }).code;
    };
    const QString before = token();
    cloud.updateStreamToken(id);
    EXPECT_EQ(renew(), CloudResult::PlatformLinked);
    EXPECT_NE(token(), before);
    EXPECT_EQ(service.requests("/api/v2/qvx/token/refresh/").size(), 1u);

    service.on("/api/v2/qvx/token/refresh/", {500, "{}"});
    const QString kept = token();
    EXPECT_EQ(renew(), CloudResult::ServerError);
    EXPECT_EQ(token(), kept);

    service.on("/api/v2/qvx/token/refresh/", {.body = R"({"access_token":"a","refresh_token":"b"})"});
    std::optional<int> late;
    cloud.updateStreamToken(id, {&context, [&](const CloudResult& result) { late = result.code; }});
    settings.removeStreamProfileKey(id);
    ASSERT_TRUE(uitest::waitFor([&] { return late.has_value(); }));
    EXPECT_NE(late, CloudResult::PlatformLinked);
    EXPECT_FALSE(isStored());
}

TEST_F(LinkedAccounts, ReadTheirPagesWithANewToken)
{
    service.agreedBefore = true;
    ASSERT_EQ(link(CDN_FACEBOOK).code, CloudResult::PlatformLinked);
    const auto pages = [&] {
        return resultOf<CloudResult>([&](const auto& done) { cloud.getFacebookUserAndPages(id, done); }).code;
    };
    service.on("/api/v2/qvx/pages/*", [old = "Bearer " + token().toStdString()](const auto& request) {
        const bool hasRunOut = request.headers.at("authorization") == old;
        return hasRunOut ? Reply{401, "{}"} : Reply{.body = R"({"pages":[{"id":"1","name":"Kitchen"}]})"};
    });
    EXPECT_EQ(pages(), CloudResult::PlatformLinked);
    EXPECT_EQ(cloud.getFbPageList().size(), 2);

    service.on("/api/v2/qvx/pages/*", {401, "{}"});
    service.on("/api/v2/qvx/token/refresh/", {500, "{}"});
    EXPECT_EQ(pages(), CloudResult::NoFacebookPages);
    service.on("/api/v2/qvx/token/refresh/", {401, "{}"});
    EXPECT_EQ(pages(), CloudResult::LinkExpired);
}

TEST_F(LinkedAccounts, AMissingBrowserIsReportedAtOnce)
{
    const QByteArray path = qgetenv("PATH");
    qputenv("PATH", "/nowhere");
    EXPECT_EQ(link(CDN_TWITCH).code, CloudResult::NoBrowser);
    EXPECT_EQ(resultOf<CloudResult>([&](const auto& done) {
                  cloud.loginThirdParty("id", "qvx_google_login", done);
              }).code,
              CloudResult::NoBrowser);
    qputenv("PATH", path);
}

TEST_F(LinkedAccounts, ASilentServiceEndsEveryRequest)
{
    service.on("*", {.silent = true});
    std::optional<int> login, linked;
    cloud.loginQuorvaneByPassword("a", "b", {&context, [&](const auto& result) { login = result.error; }});
    cloud.loginThirdPartyRequestId(CDN_KICK, id,
                                   {&context, [&](const auto& result) { linked = result.error; }});
    ASSERT_TRUE(uitest::waitFor([&] { return login && linked; }));
    EXPECT_EQ(login, QNetworkReply::TimeoutError);
    EXPECT_EQ(linked, QNetworkReply::TimeoutError);
}

} // namespace
