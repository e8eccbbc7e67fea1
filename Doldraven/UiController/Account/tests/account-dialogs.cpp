// Signing in and out by the account button's dialogs, against the scripted service.
#include "Doldraven/UiController/Account/DialogLoginWindow.h"
#include "Doldraven/UiController/Account/DialogUserInfo.h"
#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include "Doldraven/Util/Cloud/UserAccountController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/paths/paths.h"
#include "tests/harness/cloud.h"
#include "tests/ui/UiTest.h"
#include <QCalendarWidget>
#include <QComboBox>
#include <QLabel>

using namespace uitest;

namespace {

constexpr char REGISTER[] = "/api/v2/qvx/register/";

class AccountDialogs : public testing::Test {
protected:
    void SetUp() override
    {
        SettingsGroup().clear();
        account.clear();
        service.install(vc::paths::config());
        show(window);
    }
    void TearDown() override { std::filesystem::remove(vc::paths::config() / "endpoints.ini"); }

    DialogLoginWindow& login() { return *DialogLoginWindow::singleton(&window); }
    DialogUserInfo& page() { return *DialogUserInfo::singleton(&window); }
    QString error() { return find<QLabel>(login(), "labError").text(); }

    void pressAccountButton() { login().checkLoginState(); }
    void enterAddress(const QString& address)
    {
        pressAccountButton();
        click(login(), "btnEmail");
        type(login(), "lineEditAccount", "a@b");
        QTest::keyClick(&find(login(), "lineEditAccount"), Qt::Key_Return);
        type(login(), "lineEditAccount", address);
        click(login(), "btnContinue01");
    }
    void requirePage()
    {
        require([this] { return page().isVisible(); }, "the account page");
        EXPECT_FALSE(login().isVisible());
    }

    vc::harness::CloudService service;
    const vc::harness::Browser browser;
    UserAccountController& account = *UserAccountController::getInstance();
    QWidget window;
};

TEST_F(AccountDialogs, SignInByPasswordAndOutAgain)
{
    enterAddress(QString::fromStdString(service.email));
    require([&] { return find(login(), "line_Login_Password").isVisible(); }, "the password page");
    EXPECT_EQ(error(), "");
    type(login(), "line_Login_Password", "12345");
    EXPECT_FALSE(find(login(), "btnContinue").isEnabled());
    type(login(), "line_Login_Password", "wrong password");
    click(login(), "btnContinue");
    require([&] { return !error().isEmpty(); }, "the error");
    EXPECT_EQ(error(), "The password is not correct. (1151-0)");
    screenshot(login(), "login-password");
    EXPECT_EQ(login().focusWidget(), &find(login(), "line_Login_Password"));
    type(login(), "line_Login_Password", QString::fromStdString(service.password));
    QTest::keyClick(&find(login(), "line_Login_Password"), Qt::Key_Return);
    requirePage();
    EXPECT_TRUE(visibleText(page()).contains("ada@example.org"));
    QTest::qWait(50); // for the layout
    screenshot(page(), "account-page");

    // As after a restart: no password is needed.
    QTest::keyClick(&page(), Qt::Key_Return);
    EXPECT_FALSE(page().isVisible());
    account.setLoginState(false);
    pressAccountButton();
    requirePage();

    // Without network the user stays signed in, even though the page cannot be shown.
    page().reject();
    account.setLoginState(false);
    service.stop();
    pressAccountButton();
    require([&] { return login().isVisible() && !error().isEmpty(); }, "the error");
    login().reject();
    service.start();
    pressAccountButton();
    requirePage();

    click(page(), "rbtn_2_Logout");
    EXPECT_FALSE(page().isVisible());
    QString access, refresh;
    account.getTokens(access, refresh);
    EXPECT_EQ(access + refresh, "");
    page().refreshInfo();
    EXPECT_FALSE(find(page(), "vInfoContainer").isVisibleTo(&page()));
    pressAccountButton();
    EXPECT_TRUE(login().isVisible());
}

TEST_F(AccountDialogs, StayClosedWhenASlowServiceAnswers)
{
    service.on("/api/v2/qvx/token/refresh/", {.status = 500, .delay = 1500ms});
    account.setTokens("old", "older");
    for (const bool dismissed : {true, false}) {
        pressAccountButton();
        require([&] { return login().isVisible(); }, "the dialog");
        if (dismissed) login().reject();
        require([&] { return find(login(), "vWLeft").isEnabled(); }, "the answer");
        EXPECT_EQ(login().isVisible(), !dismissed);
    }
}

TEST_F(AccountDialogs, SignInInTheBrowser)
{
    pressAccountButton();
    screenshot(login(), "login-first");
    EXPECT_FALSE(find(login(), "btnWeChatChina").isVisible());
    click(login(), "btnGoogleGlobal");
    requirePage();
    EXPECT_EQ(account.getLoginType(), "Google");
}

TEST_F(AccountDialogs, CreateAnAccountForANewAddress)
{
    service.on("/api/v2/qvx/login/",
               {.status = 400, .body = R"({"data":{"status":400,"message":"login_user_not_exist"}})"});
    enterAddress(" grace@sea.museum "); // pasted
    screenshot(login(), "login-email");
    require([&] { return find(login(), "lineEditName").isVisible(); }, "the page for a new account");
    type(login(), "lineEditName", "Grace");
    type(login(), "lineEditPassword", "cobol60");
    click(login(), "btnCalendar");
    auto& calendar = find<QCalendarWidget>(login(), "calendarWidget");
    calendar.setSelectedDate(QDate(1990, 12, 9));
    screenshot(*calendar.window(), "login-calendar");
    emit calendar.clicked(calendar.selectedDate());
    EXPECT_FALSE(calendar.isVisible());
    QTest::qWait(50);
    click(login(), "btnCalendar");
    QTest::keyClick(&find(calendar, "qt_calendar_calendarview"), Qt::Key_Right);
    QTest::keyClick(calendar.window(), Qt::Key_Escape);
    screenshot(login(), "login-create");

    service.on(REGISTER, {.status = 500});
    click(login(), "btnCreateAccount");
    require([&] { return !error().isEmpty(); }, "the error");
    const auto request = service.requests(REGISTER).back();
    EXPECT_NE(request.body.find("1990-12-09"), std::string::npos) << request.body;

    click(login(), "btnDeleteBirthDay");
    click(login(), "btnCreateAccount");
    require([&] { return service.requests(REGISTER).size() == 2; }, "the second request");
    EXPECT_EQ(service.requests(REGISTER).back().body.find("1990"), std::string::npos);
}

TEST_F(AccountDialogs, SayThatNoServiceIsSetUp)
{
    std::filesystem::remove(vc::paths::config() / "endpoints.ini");
    enterAddress("a@b.cloud");
    require([&] { return !error().isEmpty(); }, "the error");
    EXPECT_EQ(error(), "No account service is set up for this program.");
    EXPECT_TRUE(find(login(), "btnContinue01").isEnabled());

    const std::pair<const char*, bool> addresses[] = {
        {"A.B+c@x-y.Co", true}, {"a@b", false}, {"a b@c.de", false}, {"a@b.c", false}, {"@b.de", false}};
    for (const auto& [address, valid] : addresses)
        EXPECT_EQ(DialogLoginWindow::isEmailAddrValidate(address), valid) << address;
}

} // namespace
