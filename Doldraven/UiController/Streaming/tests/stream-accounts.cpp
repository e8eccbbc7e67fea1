// Linking platform accounts in the stream-target editor, and the stream manager.
#include "Doldraven/UiController/Streaming/DialogEditCdnSetting.h"
#include "Doldraven/UiController/Streaming/DialogStreamManager.h"
#include "Doldraven/UiController/Streaming/widgetMultiCdn.h"
#include "Doldraven/Util/Cloud/CorvellCloud.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/paths/paths.h"
#include "tests/harness/cloud.h"
#include "tests/ui/UiTest.h"
#include <QComboBox>
#include <QProgressBar>
#include <QRadioButton>

using namespace uitest;

namespace {

class StreamAccounts : public testing::Test {
protected:
    void SetUp() override
    {
        SettingsGroup().clear();
        settings.setCurrentProfile("P");
        service.install(vc::paths::config());
    }
    void TearDown() override { std::filesystem::remove(vc::paths::config() / "endpoints.ini"); }

    void add(const QString& platform)
    {
        editor.setCdnInfo({.id = id, .type = CDN_RTMP}, false);
        show(editor);
        find<QComboBox>(editor, "cbPlatform").setCurrentText(platform);
    }

    void link()
    {
        click(editor, "btnConnect");
        require([&] { return find(editor, "lineEditTitle").isVisible(); }, "the account");
    }

    bool isStored() const { return !settings.getVerticalProfileList(false).isEmpty(); }

    vc::harness::CloudService service;
    const vc::harness::Browser browser;
    GlobalSettingController& settings = *GlobalSettingController::getInstance();
    DialogEditCdnSetting editor;
    const QString id = "1700000000000";
};

TEST_F(StreamAccounts, AreLinkedInTheBrowserAndKeptWithOk)
{
    add("Twitch");
    EXPECT_FALSE(find(editor, "cbResolution").isVisible());
    click(editor, "btnConnect");
    EXPECT_FALSE(find(editor, "cbPlatform").isEnabled());
    const auto& progress = find<QProgressBar>(editor, "progressBar");
    require([&] { return progress.value() > 0 || !progress.isVisible(); }, "the progress");
    screenshot(editor, "target-linking");
    require([&] { return find(editor, "lineEditTitle").isVisible(); }, "the account");
    EXPECT_FALSE(find(editor, "btnOk").isEnabled());
    type(editor, "lineEditTitle", "Tea time");
    QTest::qWait(50); // for the layout
    screenshot(editor, "target-linked");
    click(editor, "btnOk");
    const StreamProfileInfo2 target = settings.getStreamProfileInfo2(id);
    EXPECT_EQ(target.displayName(), "Twitch(Ada on TWITCH)");
    EXPECT_EQ(target.title, "Tea time");

    // Whatever else ends the dialog leaves nothing behind, also while the link is under way.
    settings.removeStreamProfileKey(id);
    service.agreedBefore = true;
    add("KICK");
    link();
    EXPECT_TRUE(isStored());
    find<QComboBox>(editor, "cbPlatform").setCurrentText("Twitch");
    EXPECT_FALSE(isStored()) << "the account of another platform";
    link();
    QTest::keyClick(&editor, Qt::Key_Escape);
    EXPECT_FALSE(isStored());
    add("KICK");
    const QSignalSpy ends(CorvellCloud::getInstance(), &CorvellCloud::checkFinished);
    click(editor, "btnConnect");
    click(editor, "btnStop");
    EXPECT_TRUE(find(editor, "btnConnect").isVisible() && find(editor, "cbPlatform").isEnabled());
    click(editor, "btnConnect");
    QTest::keyClick(&editor, Qt::Key_Escape);
    require([&] { return ends.size() == 2; }, "the end of both links");
    EXPECT_FALSE(isStored());
}

TEST_F(StreamAccounts, AreForgottenWhenTheProgramQuitsBeforeOk)
{
    service.agreedBefore = true;
    widgetMultiCdn page;
    show(page);
    ModalAnswer quit([&](QWidget& form) {
        click(form, "btnConnect");
        require([&] { return find(form, "lineEditTitle").isVisible(); }, "the account");
        EXPECT_TRUE(isStored());
        QCoreApplication::exit();
    });
    click(page, "btnAdd");
    EXPECT_FALSE(isStored());
}

TEST_F(StreamAccounts, PostToAPageOrTheTimelineOfFacebook)
{
    service.agreedBefore = true;
    add("Facebook");
    link();
    auto& places = find<QComboBox>(editor, "cbPublish");
    EXPECT_EQ(places.currentText(), "Timeline - Personal");
    EXPECT_TRUE(find(editor, "cbbxPrivacy").isVisible());
    QTest::qWait(50);
    screenshot(editor, "target-facebook");
    places.setCurrentText("Page - Garden");
    EXPECT_FALSE(find(editor, "cbbxPrivacy").isVisible());
    type(editor, "lineEditTitle", "Roses");
    type(editor, "txtEditDescription", "How to prune them");
    click(editor, "btnOk");

    QString pageId, name;
    int kind = 0;
    settings.getStreamProfileInfo2FbPageIdAndName(id, pageId, name, kind);
    EXPECT_EQ(pageId + name + QString::number(kind), "Garden-idGarden3");

    editor.setCdnInfo(settings.getStreamProfileInfo2(id), true);
    EXPECT_FALSE(find(editor, "btnOk").isEnabled());
    show(editor);
    ASSERT_TRUE(waitFor([&] { return find(editor, "btnOk").isEnabled(); }));
    EXPECT_EQ(places.currentText(), "Page - Garden");
    editor.reject();
    EXPECT_TRUE(isStored());
}

TEST_F(StreamAccounts, ThatCannotBeLinkedAreExplained)
{
    service.on("/api/v2/qvx/platform/accounts/", {.body = "{}"});
    service.agreedBefore = true;
    add("YouTube");
    ModalAnswer failure([](QWidget& box) {
        screenshot(box, "link-failed");
        click(box, "btnCancel");
    });
    click(editor, "btnConnect");
    ASSERT_TRUE(failure.wait());
    EXPECT_TRUE(failure.text().contains("(3163)"));
    EXPECT_TRUE(find(editor, "btnConnect").isVisible());

    std::filesystem::remove(vc::paths::config() / "endpoints.ini");
    ModalAnswer notSetUp([](QWidget& box) {
        screenshot(box, "link-not-set-up");
        click(box, "btnCancel");
    });
    click(editor, "btnConnect");
    ASSERT_TRUE(notSetUp.wait());
    EXPECT_TRUE(notSetUp.text().contains("choose RTMP"));
}

TEST_F(StreamAccounts, TheStreamManagerKeepsServersAndStartsOne)
{
    QStringList started;
    bool starts = false;
    DialogStreamManager manager(
        [&](const QString& url, const QString& key, int bitRate) {
            started << url + '/' + key + ' ' + QString::number(bitRate);
            return starts;
        },
        &editor);
    show(manager);
    for (const char* name : {"Kitchen", "Garden"}) {
        if (find(manager, "btnAddStreamProfile").isVisible()) click(manager, "btnAddStreamProfile");
        type(manager, "txtChannel", name);
        type(manager, "txtServerUrl", "rtmp://localhost");
        EXPECT_FALSE(find(manager, "btnConfirmEdit").isEnabled());
        type(manager, "txtServerUrl", "rtmp://a.b/live");
        type(manager, "txtKey", name);
        screenshot(manager, "stream-manager-edit");
        click(manager, "btnConfirmEdit");
    }
    const auto rows = [&] {
        QList<QRadioButton*> rows = manager.findChildren<QRadioButton*>();
        rows.removeIf([](const QWidget* row) { return !row->isVisible(); }); // about to be deleted
        return rows;
    };
    ASSERT_EQ(rows().size(), 2);
    EXPECT_TRUE(rows()[0]->isChecked());
    click(*rows()[1]);
    QEnterEvent enter({}, {}, {});
    QApplication::sendEvent(rows()[0], &enter);
    screenshot(manager, "stream-manager");

    ModalAnswer refused("btnCancel");
    click(manager, "btnStartStream");
    ASSERT_TRUE(refused.wait());
    EXPECT_TRUE(manager.isVisible() && settings.getCurrentStreamProfile().isEmpty());
    starts = true;
    click(manager, "btnStartStream");
    EXPECT_EQ(manager.result(), QDialog::Accepted);
    EXPECT_EQ(started.last(), "rtmp://a.b/live/Garden 2500");

    show(manager);
    EXPECT_TRUE(rows()[1]->isChecked());
    click(*rows()[0]);
    QApplication::sendEvent(rows()[0], &enter);
    click(*rows()[0], "btnEdit");
    click(manager, "btnConfirmEdit");
    EXPECT_TRUE(rows()[0]->isChecked()) << "the edited one stays chosen";
    manager.reject();
    EXPECT_EQ(settings.getCurrentStreamProfile(), settings.getVerticalProfileList(false)[1]);

    show(manager);
    EXPECT_TRUE(rows()[1]->isChecked());
    QApplication::sendEvent(rows()[1], &enter);
    ModalAnswer confirmed("btnRed");
    click(*rows()[1], "btnDelete");
    ASSERT_TRUE(confirmed.wait());
    ASSERT_TRUE(waitFor([&] { return rows().size() == 1; }));
    EXPECT_EQ(settings.getVerticalProfileList(false).size(), 1);
}

} // namespace
