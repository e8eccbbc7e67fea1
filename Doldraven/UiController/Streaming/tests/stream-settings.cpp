// The streaming page and its editor, driven through the settings dialog.
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "Doldraven/UiController/Streaming/DialogEditCdnSetting.h"
#include "Doldraven/UiController/Streaming/StreamPlatforms.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "tests/ui/UiTest.h"
#include <QComboBox>
#include <QLineEdit>
#include <QMenu>
#include <QPlainTextEdit>

using namespace uitest;

namespace {

void choose(QWidget& editor, const char* name, const QString& text)
{
    auto& box = find<QComboBox>(editor, name);
    ASSERT_TRUE(box.isVisible()) << name;
    ASSERT_GE(box.findText(text), 0) << qPrintable(text);
    box.setCurrentText(text);
}

class StreamSettings : public testing::Test {
protected:
    void SetUp() override
    {
        SettingsGroup().clear();
        settings.setCurrentProfile("P");
    }

    void open()
    {
        dialog.openMultiCdnTab();
        show(dialog);
    }

    // Chooses an entry in the menu of the first row and answers the dialog that this opens.
    void useMenu(const char* actionName, std::function<void(QWidget&)> answer)
    {
        ModalAnswer menu([&](QWidget& popup) { uitest::choose(popup, actionName); });
        ModalAnswer opened(std::move(answer));
        click(dialog, "btnTargetMenu");
        ASSERT_TRUE(opened.wait());
    }

    GlobalSettingController& settings = *GlobalSettingController::getInstance();
    DialogAboutSetting dialog;
};

TEST_F(StreamSettings, AddsSwitchesAndDeletesACustomServer)
{
    open();
    screenshot(dialog, "settings-empty");
    ModalAnswer editor([](QWidget& form) {
        EXPECT_EQ(find<QComboBox>(form, "cbPlatform").currentText(), "RTMP") << "no account can be linked";
        screenshot(form, "target-platform");
        type(form, "lineEditChannel", "Rehearsal room");
        type(form, "lineEditUrl", "rtmp://localhost");
        find<QLineEdit>(form, "lineEditKey").insert("sec\r\n ret "); // as if pasted
        EXPECT_TRUE(find(form, "labelFormatWarning").isVisible());
        EXPECT_FALSE(find(form, "btnOk").isEnabled());
        type(form, "lineEditUrl", "");
        find<QLineEdit>(form, "lineEditUrl").insert("rtmp://127\n.0.0.1/live ");
        type(form, "lineEditBitrate", "fast");
        EXPECT_FALSE(find(form, "btnOk").isEnabled());
        type(form, "lineEditBitrate", "6"); // thought of as Mbit/s
        EXPECT_TRUE(find(form, "lbBitrateWarning").isVisible());
        EXPECT_FALSE(find(form, "btnOk").isEnabled());
        type(form, "lineEditBitrate", "2500");
        choose(form, "cbResolution", "1280x720");
        choose(form, "cbFps", "30");
        screenshot(form, "target-rtmp");
        click(form, "btnOk");
    });
    click(dialog, "btnAdd");

    const QStringList ids = settings.getVerticalProfileList(false);
    ASSERT_EQ(ids.size(), 1);
    const StreamProfileInfo2 target = settings.getStreamProfileInfo2(ids[0]);
    EXPECT_EQ(target.type, CDN_RTMP);
    EXPECT_EQ(target.serverUrl, "rtmp://127.0.0.1/live");
    EXPECT_EQ(target.key, "secret");
    EXPECT_EQ(target.bitRate, 2500);
    EXPECT_EQ(target.encoder, "H.264");
    EXPECT_TRUE(
        waitFor([&] { return visibleText(dialog).contains("RTMP(Rehearsal room)\n1280x720(fps30)"); }));

    click(dialog, "cbEnable");
    EXPECT_FALSE(settings.getStreamProfileInfo2(ids[0]).enable);

    useMenu("actionDelete", [](QWidget& box) { click(box, "btnCancel"); });
    EXPECT_EQ(settings.getVerticalProfileList(false), ids);
    useMenu("actionDelete", [](QWidget& box) { click(box, "btnRed"); });
    EXPECT_TRUE(settings.getVerticalProfileList(false).isEmpty());
    EXPECT_FALSE(visibleText(dialog).contains("Rehearsal"));
}

TEST_F(StreamSettings, OnlyOkWritesAndTheFormatSurvivesIt)
{
    settings.setStreamProfileInfo2("1", CDN_RTMP, "Old", "rtmp://a.b", "k", 3000, "1600x900", 30, "AV1");
    open();
    useMenu("actionEdit", [](QWidget& form) {
        type(form, "lineEditChannel", "Dropped");
        choose(form, "cbStreamingVideoFormat", "H.264");
        QTest::keyClick(&form, Qt::Key_Escape);
    });
    EXPECT_EQ(settings.getStreamProfileInfo2("1").channel, "Old");

    useMenu("actionEdit", [](QWidget& form) {
        // The encoder probe ends while the editor is open.
        static_cast<DialogEditCdnSetting&>(form).setVideoFormats({VideoCodec::HEVC});
        EXPECT_EQ(find<QComboBox>(form, "cbStreamingVideoFormat").count(), 3);
        EXPECT_TRUE(find(form, "labWarning_2").isVisible());
        type(form, "lineEditChannel", "New");
        click(form, "btnOk");
    });
    const StreamProfileInfo2 target = settings.getStreamProfileInfo2("1");
    EXPECT_EQ(target.channel, "New");
    EXPECT_EQ(target.key, "k");
    EXPECT_EQ(target.encoder, "AV1");
    EXPECT_EQ(target.resolution, "1600x900");
    EXPECT_EQ(target.fps, 30);
}

TEST_F(StreamSettings, ADualProfileKeepsItsPortraitTargetsOnTheirOwnTab)
{
    settings.setProfileKind("P", PROFILE_DUAL);
    settings.setStreamProfileInfo("1", "Wide", "rtmp://a.b", "k", 3000);
    settings.setStreamProfileInfo2("2", CDN_TWITCH, QString(80, 'w'), "", "", 6000, "1280x720", 30, "H.264");
    settings.setStreamProfileInfo2Enable("2", false);
    open();
    screenshot(dialog, "settings-streaming");
    click(dialog, "btnVerticalTab");
    EXPECT_FALSE(visibleText(dialog).contains("Wide"));

    ModalAnswer editor([](QWidget& form) {
        choose(form, "cbPlatform", "RTMP");
        type(form, "lineEditChannel", "Tall");
        type(form, "lineEditUrl", "RTMPS://a.b");
        type(form, "lineEditKey", "k");
        choose(form, "cbResolution", "720x1280");
        click(form, "btnOk");
    });
    click(dialog, "btnAdd");
    const QStringList ids = settings.getVerticalProfileList(true);
    ASSERT_EQ(ids.size(), 1);
    EXPECT_EQ(settings.getStreamProfileInfo2(ids[0]).resolution, "1280x720");
    EXPECT_TRUE(visibleText(dialog).contains("720x1280(fps60)"));
}

TEST_F(StreamSettings, VoiceModeHidesThePage)
{
    open();
    dialog.hide();
    settings.setProfileKind("P", PROFILE_VOICE);
    open();
    EXPECT_FALSE(find(dialog, "rbtn_1_MultiCdn").isVisible());
    EXPECT_FALSE(find(dialog, "btnAdd").isVisible());
    dialog.hide();
    settings.setProfileKind("P", PROFILE_LANDSCAPE);
    open();
    EXPECT_TRUE(find(dialog, "btnAdd").isVisible());
}

TEST_F(StreamSettings, APlatformTargetKeepsItsAccountAndLimitsItsTitle)
{
    settings.setStreamProfileInfo2("1", CDN_YOUTUBE, "Channel", "", "", 6000, "1920x1080", 60, "H.264");
    settings.setStreamProfileInfo2Title("1", "Title", "About", "UNLISTED");
    open();
    useMenu("actionEdit", [](QWidget& form) {
        auto& title = find<QPlainTextEdit>(form, "lineEditTitle");
        title.moveCursor(QTextCursor::Start);
        title.insertPlainText(QString(150, 'x'));
        EXPECT_TRUE(visibleText(form).contains("(100/100)"));
        screenshot(form, "target-youtube");
        click(form, "btnOk");
    });
    const StreamProfileInfo2 target = settings.getStreamProfileInfo2("1");
    EXPECT_EQ(target.displayName(), "YouTube(Channel)");
    EXPECT_EQ(target.title, QString(95, 'x') + "Title");
    EXPECT_EQ(target.privacy, "UNLISTED");
}

TEST(StreamTargetRule, DecidesWhatMayBeSaved)
{
    const struct {
        StreamProfileInfo2 target;
        bool ready;
        bool expected;
    } cases[] = {
        {{.channel = "c", .serverUrl = "rtmp://a.", .key = "k"}, false, true},
        {{.channel = "c", .serverUrl = "srt://a.b", .key = "k"}, false, false},
        {{.channel = "c", .serverUrl = "rtmp://a.b"}, false, false},
        {{.channel = "c", .serverUrl = "rtmp://localhost"}, true, true},
        {{.channel = "c", .bitRate = 6}, true, false},
        {{.type = CDN_TWITCH}, false, false},
        {{.type = CDN_TWITCH, .title = ""}, true, false},
        {{.type = CDN_YOUTUBE, .desc = ""}, true, false},
        {{.type = CDN_SOOP, .title = ""}, true, true},
        {{.type = CDN_KICK, .bitRate = 8000}, true, true},
        {{.type = CDN_KICK, .bitRate = 8001}, true, false},
    };
    for (const auto& entry : cases)
        EXPECT_EQ(canSaveStreamTarget(entry.target, entry.ready), entry.expected)
            << "case " << &entry - cases;
}

} // namespace
