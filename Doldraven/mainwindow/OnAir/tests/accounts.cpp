// Going live with linked accounts: the scripted cloud service hands out the addresses of a local RTMP server.
#include "Doldraven/UiController/Account/DialogLoginWindow.h"
#include "Doldraven/UiController/Account/DialogUserInfo.h"
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "Doldraven/UiController/Streaming/DialogStreamManager.h"
#include "Doldraven/Util/Cloud/UserAccountController.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/StreamControl.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "platform/paths/paths.h"
#include "tests/harness/cloud.h"
#include "tests/harness/rtmp.h"
#include "ui/Texts.h"
#include <QElapsedTimer>
#include <QTableWidget>

using namespace journey;
using namespace uitest;
using vc::harness::Media;
using vc::harness::WebService;

namespace {

class Accounts : public testing::Test {
protected:
    Accounts() { service.install(vc::paths::config()); }
    ~Accounts() override { std::filesystem::remove(vc::paths::config() / "endpoints.ini"); }

    static void storeTarget(const QString& id, CDN_TYPE platform)
    {
        auto* settings = GlobalSettingController::getInstance();
        settings->setStreamProfileInfo2(id, platform, "Ada", "", "", 800, "640x360", 30, "H.264");
        settings->setStreamProfileInfo2AccoutIdAndName(id, id, "Ada", "");
        settings->setStreamProfileInfo2TokenAndExpireOn(id, "token", "refresh", 1900000000);
    }

    static void goLive(const RunningApp& app)
    {
        click(app.window(), "streamFuncBtn");
        click(waitForDialog(uiText("LAB_STREAM_SET")), "btnRed");
    }

    vc::harness::RtmpServer rtmp;
    vc::harness::CloudService service;
    const vc::harness::Browser browser;
};

TEST_F(Accounts, AreLinkedInTheBrowserAndStreamedTo)
{
    service.rtmpUrl = rtmp.url();
    const RunningApp app;
    auto* account = UserAccountController::getInstance();
    const auto& accountPage = *DialogUserInfo::singleton(&app.window());
    const auto requirePage = [&] { require([&] { return accountPage.isVisible(); }, "the account page"); };
    click(app.window(), "btnAccount");
    click(*DialogLoginWindow::singleton(&app.window()), "btnGoogleGlobal");
    requirePage();
    click(accountPage, "btnDone");
    account->setLoginState(false); // as after a restart
    click(app.window(), "btnAccount");
    requirePage();
    click(accountPage, "btnDone");

    click(app.window(), "streamFuncBtn");
    QWidget& page = *app.window().ensureAboutSettingWindow();
    ModalAnswer onPage([&](QWidget&) {
        ModalAnswer editor([&](QWidget& form) {
            click(form, "btnConnect");
            require([&] { return find(form, "lineEditTitle").isVisible(); }, "the account");
            type(form, "lineEditTitle", "Tea time");
            click(form, "btnOk");
        });
        click(page, "btnAdd");
        require([&] { return editor.answered(); }, "the target editor");
    });
    ASSERT_TRUE(onPage.wait());
    click(page, "btnQuit");

    goLive(app);
    const auto request = [&] { return service.requests("/api/v2/qvx/streams/key/"); };
    require([&] { return !request().empty(); }, "the request for an address");
    EXPECT_EQ(request()[0].field("title"), "Tea time");
    std::string key;
    for (const std::string& secret : service.secrets())
        if (secret.starts_with("twitch-")) key = secret;
    require([&] { return rtmp.recorded(key) > 100'000; }, "the stream at the address of the service");
    EXPECT_TRUE(app.window().onAir().isStreaming());
    click(app.window(), "streamStopFuncBtn");
    waitUntilUsable(app, "streamFuncBtn");
    EXPECT_EQ(Media(rtmp.recording(key)).video().width, 1920u);

    click(app.window(), "btnAccount");
    click(accountPage, "rbtn_2_Logout");
    QString access, refresh;
    account->getTokens(access, refresh);
    EXPECT_EQ(access + refresh, "");
    const auto* settings = GlobalSettingController::getInstance();
    const QStringList targets = settings->getVerticalProfileList(false);
    ASSERT_EQ(targets.size(), 1);
    int expiresOn = 0;
    settings->getStreamProfileInfo2TokenAndExpireOn(targets[0], access, refresh, expiresOn);
    EXPECT_NE(access, "") << "signing out has unlinked the target";
}

TEST_F(Accounts, ThatGetNoAddressAreNamedAndCanBeTriedAgain)
{
    std::atomic<bool> refuses = true;
    service.on("/api/v2/qvx/streams/key/", [&](const WebService::Request& request) -> WebService::Reply {
        const std::string account = *request.field("account_id");
        if (account == "KICK" && refuses) return {500, "{}"};
        return {.body = R"({"streams":[{"provider":")" + account + R"(","rtmp_url":")" + rtmp.url() +
                        R"(","stream_key":")" + account + "\"}]}",
                .delay = 500ms};
    });
    const RunningApp app;
    storeTarget("KICK", CDN_KICK);
    goLive(app);
    QWidget& failure = waitForDialog(uiText("LAB_STREAM_FAIL2"));
    screenshot(failure, "stream-no-address");
    click(failure, "btnCancel");
    waitUntilUsable(app, "streamFuncBtn");

    storeTarget("TWITCH", CDN_TWITCH);
    goLive(app);
    screenshot(waitForDialog(uiText("LAB_STREAM_LOAD")), "stream-preparing");
    QWidget& question = waitForDialog(uiText("LAB_TRY_AGAIN"));
    const auto& table = find<QTableWidget>(question, "tableWidget");
    EXPECT_EQ(table.item(0, 2)->text(), uiText("LAB_STREAM_FAIL4"));
    EXPECT_EQ(table.item(1, 2)->text(), uiText("LAB_STREAM_OK"));
    screenshot(question, "stream-incomplete");
    refuses = false;
    click(question, "btnTry");
    for (const char* key : {"TWITCH", "KICK"}) require([&] { return rtmp.recorded(key) > 0; }, key);
    EXPECT_EQ(service.requests("/api/v2/qvx/streams/key/").size(), 4u)
        << "a found address is asked for again";
    app.window().onAir().stream().stop();
    waitUntilUsable(app, "streamFuncBtn");

    refuses = true;
    goLive(app);
    click(waitForDialog(uiText("LAB_TRY_AGAIN")), "btnRed");
    require([&] { return app.window().onAir().isStreaming(); }, "the stream to the other account");
    EXPECT_EQ(app.window().onAir().stream().targets().size(), 1);
}

TEST_F(Accounts, AServiceThatStallsHoldsNeitherTheWindowNorTheExit)
{
    service.on("*", {.silent = true});
    const RunningApp app;
    storeTarget("KICK", CDN_KICK);
    qint64 longestGap = 0;
    QElapsedTimer sinceTick;
    QTimer tick;
    tick.callOnTimeout([&] { longestGap = std::max(longestGap, sinceTick.restart()); });
    goLive(app);
    QWidget& waiting = waitForDialog(uiText("LAB_STREAM_LOAD"));
    sinceTick.start();
    tick.start(5);
    letRun(2s);
    std::printf("longest gap of the event loop: %lld ms\n", longestGap);
    EXPECT_TRUE(!longForm || longestGap < 100);
    click(waiting, "btnCancel");
    waitUntilUsable(app, "streamFuncBtn");
    tick.stop();

    std::filesystem::remove(vc::paths::config() / "endpoints.ini");
    goLive(app);
    QWidget& failure = waitForDialog(uiText("LAB_CLOUD_NOT_SET_UP"));
    screenshot(failure, "stream-not-set-up");
    click(failure, "btnCancel");
}

TEST_F(Accounts, AreNotNeededByTheStreamManager)
{
    const RunningApp app;
    GlobalSettingController::getInstance()->setStreamProfileInfo(
        "1", "Studio", QString::fromStdString(rtmp.url()), "single", 900);
    DialogStreamManager manager(
        [&](const QString& url, const QString& key, int bitRate) {
            return app.window().onAir().stream().startStream(url, key, bitRate);
        },
        &app.window());
    show(manager);
    click(manager, "btnStartStream");
    require([&] { return rtmp.recorded("single") > 0; }, "the stream");
    EXPECT_EQ(app.window().onAir().stream().targets().value(0).nBitrate, 900);
}

} // namespace
