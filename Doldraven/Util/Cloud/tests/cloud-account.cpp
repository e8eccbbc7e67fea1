#include "Doldraven/Util/Cloud/tests/CloudTest.h"
#include <QNetworkReply>
#include <QUuid>

namespace {

class CloudAccount : public CloudTest {
protected:
    CloudResult login(const std::string& password)
    {
        return resultOf<CloudResult>([&](const auto& done) {
            cloud.loginQuorvaneByPassword(QString::fromStdString(service.email),
                                          QString::fromStdString(password), done);
        });
    }

    CloudResult renew()
    {
        return resultOf<CloudResult>([&](const auto& done) {
            const auto [access, refresh] = tokens();
            cloud.loginQuorvaneByToken(access, refresh, done);
        });
    }

    std::pair<QString, QString> tokens() const
    {
        QString access, refresh;
        account.getTokens(access, refresh);
        return {access, refresh};
    }

    QStringList userInfo() const
    {
        QString email, name, country, birthday;
        account.getUserInfo(email, name, country, birthday);
        return {email, name, country, birthday};
    }
};

TEST_F(CloudAccount, SignsInRenewsAndSignsOut)
{
    QSignalSpy results(&cloud, &CorvellCloud::sendResult), ends(&cloud, &CorvellCloud::checkFinished);
    EXPECT_EQ(login(service.password).code, CloudResult::SignedIn);
    EXPECT_TRUE(account.getLoginState());
    EXPECT_EQ(account.getLoginType(), "Quorvane");
    EXPECT_EQ(userInfo(), QStringList({"ada@example.org", "Ada L.", "Taiwan", "1990-12-10"}));
    EXPECT_EQ(results.takeFirst(), QVariantList({1150, 0}));
    EXPECT_EQ(ends.size(), 1);

    // As after a restart. Two presses of a button must not use the same refresh token twice.
    account.setLoginState(false);
    const auto before = tokens();
    cloud.loginQuorvaneByToken(before.first, before.second);
    EXPECT_EQ(renew().code, CloudResult::SignedIn);
    EXPECT_TRUE(account.getLoginState());
    EXPECT_EQ(service.requests("/api/v2/qvx/token/refresh/").size(), 1u);
    EXPECT_NE(tokens().second, before.second);

    // A sign-in that is under way when the user signs out must not bring the account back.
    service.on("/api/v2/qvx/login/", {.body = "{}", .delay = std::chrono::milliseconds(500)});
    std::optional<int> late;
    cloud.loginQuorvaneByPassword("a@b.c", "password",
                                  {&context, [&](const auto& result) { late = result.code; }});
    const QString accessToken = tokens().first;
    cloud.logout();
    account.clear();
    ASSERT_TRUE(uitest::waitFor([&] { return late.has_value(); }));
    EXPECT_EQ(late, CloudResult::SessionEnded);
    EXPECT_EQ(service.requests("/api/v2/qvx/logout/").at(0).headers["authorization"],
              "Bearer " + accessToken.toStdString());
    EXPECT_EQ(tokens(), (std::pair<QString, QString>()));
}

TEST_F(CloudAccount, ReportsWhatALoginReplyMeans)
{
    const auto refusal = [](const char* message) {
        return Reply{400, std::string(R"({"data":{"status":400,"message":")") + message + "\"}}"};
    };
    const struct {
        Reply reply;
        int code, error;
    } cases[] = {
        {refusal("Wrong"), CloudResult::WrongPassword, 0},
        {refusal("login_user_not_exist"), CloudResult::NoSuchAccount, 0},
        {refusal("The account you are trying to use does not exist"), CloudResult::NoSuchAccount, 0},
        {{.body = R"({"account_id":7})"}, CloudResult::WrongPassword, 0},
        {{401, "{}"}, CloudResult::ServerError, QNetworkReply::AuthenticationRequiredError},
        {{500, "{}"}, CloudResult::ServerError, QNetworkReply::InternalServerError},
        {{.body = "<html>Welcome to our hotel</html>"},
         CloudResult::ServerError,
         QNetworkReply::ProtocolFailure},
        {{302, ""}, CloudResult::ServerError, QNetworkReply::ProtocolFailure},
    };
    for (const auto& expected : cases) {
        service.on("/api/v2/qvx/login/", expected.reply);
        const CloudResult result = login(service.password);
        EXPECT_EQ(result.code, expected.code) << expected.reply.body;
        EXPECT_EQ(result.error, expected.error) << expected.reply.body;
        EXPECT_FALSE(account.getLoginState());
        EXPECT_TRUE(tokens().first.isEmpty());
    }
    EXPECT_TRUE(service.requests("/api/v2/qvx/user-profile/").empty());
}

TEST_F(CloudAccount, KeepsTheTokensUnlessTheServerRefusesThem)
{
    const struct {
        Reply reply;
        bool kept;
    } cases[] = {
        {{500, "{}"}, true},
        {{.body = "<html>Welcome to our hotel</html>"}, true},
        {{401, "{}"}, false},
        {{400, "{}"}, false},
        {{.body = R"({"access_token":"a","refresh_token":""})"}, false},
    };
    for (const auto& expected : cases) {
        account.setTokens("old", "older");
        service.on("/api/v2/qvx/token/refresh/", expected.reply);
        EXPECT_EQ(renew().code, expected.kept ? CloudResult::ServerError : CloudResult::WrongPassword);
        EXPECT_EQ(tokens().second, expected.kept ? "older" : "") << expected.reply.status;
    }
    account.setTokens("old", "older");
    service.stop();
    EXPECT_EQ(renew().code, CloudResult::ServerError);
    EXPECT_EQ(tokens().second, "older");
}

TEST_F(CloudAccount, CreatesAnAccountAndSignsInToIt)
{
    const auto create = [&] {
        return resultOf<CloudResult>([&](const auto& done) {
                   cloud.createQuorvaneAccount(QString::fromStdString(service.email),
                                               QString::fromStdString(service.password), "Ada & Co", "tw", {},
                                               done);
               })
            .code;
    };
    QSignalSpy results(&cloud, &CorvellCloud::sendResult);
    EXPECT_EQ(create(), CloudResult::SignedIn);
    EXPECT_EQ(results.takeFirst().first(), CloudResult::AccountCreated);
    const auto request = service.requests("/api/v2/qvx/register/").at(0);
    EXPECT_EQ(request.field("name"), "Ada & Co");
    EXPECT_EQ(request.field("client_id"), "Global-client");
    EXPECT_FALSE(request.field("birthday"));

    service.on("/api/v2/qvx/register/", {400, R"({"status":"error","message":"Taken"})"});
    EXPECT_EQ(create(), CloudResult::AccountCreationFailed);
}

TEST_F(CloudAccount, ChoosesTheServerByLanguageAndTestSetting)
{
    const auto clientId = [&] {
        std::ignore = login("wrong");
        return *service.requests("/api/v2/qvx/login/").back().field("client_id");
    };
    settings.setAppLanguage("zh_TW");
    EXPECT_EQ(clientId(), "Global-client");
    settings.setAppLanguage("zh_CN");
    EXPECT_EQ(clientId(), "China-client");
    SettingsGroup({}, "ServerInfo").set("API_SERVER", "yes");
    EXPECT_EQ(clientId(), "Global-client");
    SettingsGroup({}, "ServerInfo").remove("API_SERVER");
}

TEST_F(CloudAccount, SignsInThroughTheBrowserDespiteAWrongClock)
{
    // The service's clock is an hour ahead. It says so once, and then expects its own time.
    const qint64 serverTime = QDateTime::currentSecsSinceEpoch() + 3600;
    const std::string iso =
        QDateTime::fromSecsSinceEpoch(serverTime, Qt::UTC).toString(Qt::ISODate).toStdString();
    service.on("/api/v2/qvxweb/oauth/token/", [=](const auto& request) -> Reply {
        if (std::abs(std::stoll(*request.field("chktime")) - serverTime) > 60)
            return {400, R"({"data":{"message":"chktime is expired!","query":{"chktime":")" + iso + "\"}}}"};
        return {404, "{}"};
    });
    const auto checks = [&] { return service.requests("/api/v2/qvxweb/oauth/token/"); };

    // The dialog that asked may be closed while the user is still in the browser.
    std::optional<int> first, second;
    const QString id = QUuid::createUuid().toString(QUuid::WithoutBraces);
    cloud.loginThirdParty("abandoned", "qvx_google_login",
                          {&context, [&](const auto& result) { first = result.code; }});
    const auto pages = [&] { return service.requests("/tw/users/social/login"); };
    ASSERT_TRUE(uitest::waitFor([&] { return pages().size() == 1; }));
    cloud.loginThirdParty(id, "qvx_weixin_login",
                          {&context, [&](const auto& result) { second = result.code; }});
    ASSERT_TRUE(uitest::waitFor([&] { return checks().size() >= 4; }));
    EXPECT_EQ(first, CloudResult::SessionEnded);
    EXPECT_FALSE(second);

    service.on("/api/v2/qvxweb/oauth/token/",
               {.body = R"({"access_token":"access-x","refresh_token":"refresh-x",
        "expires_in":1900000000,"user_id":7,"email":"ada@example.org","token_type":"Bearer","username":"Ada"})"});
    service.on("/api/v2/qvx/user-profile/",
               {.body = R"({"name":"Ada","email":"ada@example.org","country":"xx"})"});
    ASSERT_TRUE(uitest::waitFor([&] { return second.has_value(); }));
    EXPECT_EQ(account.getLoginType(), "Weixin");
    EXPECT_EQ(userInfo(), QStringList({"ada@example.org", "Ada", "", ""}));

    const auto page = pages().back();
    EXPECT_EQ(page.field("request_id"), id.toStdString());
    EXPECT_EQ(page.field("request_type"), "qvx_weixin_login");
    EXPECT_EQ(page.field("client_id"), "China-client");

    // A link polls at the same interval. This one begins after the sign-in and ends with its second check,
    // whose slow reply lets an earlier request arrive.
    const auto count = checks().size();
    const std::string linkChecks = "/api/v2/qvx/authentication/request/id/check/*";
    service.on(linkChecks, [&](const auto&) -> Reply {
        if (service.requests(linkChecks).size() == 1) return {404, "{}"};
        return {.body = R"({"access_token":"access-y","refresh_token":"refresh-y"})",
                .delay = std::chrono::milliseconds(500)};
    });
    EXPECT_EQ(resultOf<CloudResult>([&](const auto& done) {
                  cloud.loginThirdPartyRequestId(CDN_TWITCH, "1700000000000", done);
              }).code,
              CloudResult::PlatformLinked);
    EXPECT_EQ(checks().size(), count) << "the polling goes on after the sign-in";
    EXPECT_EQ(second, CloudResult::SignedIn);
}

TEST_F(CloudAccount, SendsNothingWithoutAService)
{
    std::filesystem::remove(vc::paths::config() / "endpoints.ini");
    EXPECT_EQ(login(service.password).code, CloudResult::NotSetUp);
    account.setTokens("old", "older");
    EXPECT_EQ(renew().code, CloudResult::NotSetUp);
    EXPECT_EQ(tokens().second, "older");
    EXPECT_EQ(resultOf<CloudResult>([&](const auto& done) {
                  cloud.loginThirdParty("id", "qvx_google_login", done);
              }).code,
              CloudResult::NotSetUp);
    EXPECT_EQ(resultOf<CloudResult>([&](const auto& done) {
                  cloud.loginThirdPartyRequestId(CDN_TWITCH, "1", done);
              }).code,
              CloudResult::NotSetUp);
    EXPECT_EQ(
        resultOf<StreamAddress>([&](const auto& done) { cloud.getLiveStreamUrl({}, done); }).failure.code,
        CloudResult::NotSetUp);
}

} // namespace
