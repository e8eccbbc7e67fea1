#include "Doldraven/Manager/Hotkey/Hotkey.h"
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "tests/ui/UiTest.h"
#include "ui/Texts.h"
#include <QCheckBox>
#include <QLineEdit>

using namespace uitest;

namespace {

class ShortcutPage : public testing::Test {
protected:
    ShortcutPage()
    {
        dialog.showPage(DialogAboutSetting::Shortcuts);
        show(dialog);
        dialog.activateWindow();
    }

    QWidget& row(Hotkey::Function function) { return find(dialog, QString("hotkey%1").arg(function)); }
    QLineEdit& field(Hotkey::Function function) { return find<QLineEdit>(row(function), "txtHotkey"); }

    // Presses the keys in the field and clicks beside it.
    void enter(Hotkey::Function function, Qt::Key key, Qt::KeyboardModifiers modifiers = {})
    {
        click(field(function));
        QTest::keyClick(&field(function), key, modifiers);
        click(dialog, "LAB_SETTING_TUTORIAL");
    }

    static std::pair<int, int> stored(Hotkey::Function function)
    {
        const auto& hotkey = *std::ranges::find(Hotkey::all(), function, &Hotkey::function);
        return {hotkey.key(), hotkey.modifiers().toInt()};
    }

    struct Defaults {
        Defaults() { SettingsGroup("Global").clear(); }
    } defaults;
    DialogAboutSetting dialog;
};

TEST_F(ShortcutPage, StoresWhatIsEnteredAndSwitchedOn)
{
    EXPECT_EQ(field(Hotkey::SourceRecord).text(), " F5");
    screenshot(dialog, "settings-shortcuts");
    enter(Hotkey::Record, Qt::Key_F2, Qt::ControlModifier);
    EXPECT_EQ(stored(Hotkey::Record), std::pair(int(Qt::Key_F2), int(Qt::ControlModifier)));
    EXPECT_FALSE(GlobalSettingController::getInstance()->getHotkeyRecordAllow());
    click(row(Hotkey::Record), "labHotKeyName");
    EXPECT_TRUE(GlobalSettingController::getInstance()->getHotkeyRecordAllow());

    enter(Hotkey::Record, Qt::Key_Escape);
    EXPECT_EQ(stored(Hotkey::Record).first, Qt::Key_F2);
    dialog.hide();
    show(dialog);
    EXPECT_EQ(field(Hotkey::Record).text(), " Ctrl + F2");
}

// The other function keeps the keys, also while its shortcut is off.
TEST_F(ShortcutPage, KeysOfAnotherFunctionAreRefused)
{
    enter(Hotkey::Record, Qt::Key_F2);
    EXPECT_EQ(field(Hotkey::Record).text(), uiText("LAB_ERROR_ALREADY"));
    EXPECT_EQ(stored(Hotkey::Record).first, 0);
    EXPECT_EQ(stored(Hotkey::Stream).first, Qt::Key_F2);
    screenshot(dialog, "settings-shortcut-used");

    enter(Hotkey::Stream, Qt::Key_F1);
    click(row(Hotkey::Record), "btnHotkeyRestore");
    EXPECT_EQ(stored(Hotkey::Record).first, 0);
    click(row(Hotkey::Stream), "btnHotkeyRestore");
    click(row(Hotkey::Record), "btnHotkeyRestore");
    EXPECT_EQ(stored(Hotkey::Record).first, Qt::Key_F1);
}

} // namespace
