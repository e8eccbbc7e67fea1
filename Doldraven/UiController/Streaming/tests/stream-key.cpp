// A program of its own, because a process keeps the user's encryption key once it has loaded it.
#include "Doldraven/UiController/Streaming/DialogEditCdnSetting.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/paths/paths.h"
#include "tests/ui/UiTest.h"

using namespace uitest;

TEST(StreamKey, ThatCannotBeEncryptedIsReportedAndCanBeSavedLater)
{
    const auto keyFile = vc::paths::state() / "secrets.key";
    ASSERT_TRUE(std::filesystem::create_directories(keyFile));
    const auto& settings = *GlobalSettingController::getInstance();
    DialogEditCdnSetting editor;
    editor.setCdnInfo({.id = "1", .channel = "Studio", .serverUrl = "rtmp://a.b", .key = "secret"}, false);
    show(editor);

    ModalAnswer message("btnRed");
    click(editor, "btnOk");
    EXPECT_TRUE(message.text().contains("could not be stored securely"));
    EXPECT_TRUE(settings.getVerticalProfileList(false).isEmpty());
    ASSERT_TRUE(editor.isVisible());

    std::filesystem::remove(keyFile);
    click(editor, "btnOk");
    EXPECT_EQ(settings.getStreamProfileInfo2("1").key, "secret");
}
