#include "Doldraven/Manager/Hotkey/Hotkey.h"
#include "Doldraven/Manager/Hotkey/HotkeyFunction.h"
#include "platform/keyboard/keyboard.h"
#include "tests/harness/process.h"
#include "tests/ui/UiTest.h"
#include <xkbcommon/xkbcommon-keysyms.h>
// The header uses a C++ keyword as a name.
#define explicit explicit_
#include <xcb/xkb.h>
#undef explicit

using vc::harness::outputOf;

namespace {

struct Press {
    int key = 0;
    Qt::KeyboardModifiers modifiers = {};
    bool operator==(const Press&) const = default;
    friend void PrintTo(const Press& press, std::ostream* out)
    {
        *out << std::hex << press.key << " with " << press.modifiers.toInt();
    }
};

// Records each key that the focused window receives.
class FocusedWindow : public QWidget {
public:
    std::vector<Press> presses;

protected:
    void keyPressEvent(QKeyEvent* event) override
    {
        if (event->key() < Qt::Key_Shift || event->key() > Qt::Key_ScrollLock)
            presses.push_back({event->key(), event->modifiers()});
    }
};

void lockLayout(int index)
{
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> x(xcb_connect(nullptr, nullptr),
                                                                         &xcb_disconnect);
    free(xcb_xkb_use_extension_reply(x.get(), xcb_xkb_use_extension(x.get(), 1, 0), nullptr));
    const auto request = xcb_xkb_latch_lock_state_checked(x.get(), XCB_XKB_ID_USE_CORE_KBD, 0, 0, true,
                                                          std::uint8_t(index), 0, false, 0);
    ASSERT_EQ(xcb_request_check(x.get(), request), nullptr);
}

class Keyboard : public testing::Test {
protected:
    void SetUp() override
    {
        QObject::connect(&keyboard, &HotkeyFunction::globalKeyPressed,
                         [this](int key, Qt::KeyboardModifiers held) {
                             heard.push_back({key, held});
                         });
        uitest::show(window);
        window.activateWindow();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    }

    void press(const char* keys)
    {
        heard.clear();
        window.presses.clear();
        outputOf({"xdotool", "key", keys});
        EXPECT_TRUE(uitest::waitFor([&] { return !heard.empty() && !window.presses.empty(); })) << keys;
    }

    HotkeyFunction keyboard;
    FocusedWindow window;
    std::vector<Press> heard;
};

// The settings page stores what Qt reports to its fields, so both must agree on every key.
TEST_F(Keyboard, ReportsWhatAFieldWouldStoreAndTakesNoKey)
{
    for (const char* layout : {"us", "de"}) {
        SCOPED_TRACE(layout);
        outputOf({"setxkbmap", layout});
        for (const char* keys : {"r", "ctrl+r", "ctrl+alt+Home", "shift+F1", "1", "shift+1", "period",
                                 "shift+comma", "space", "BackSpace", "Delete", "Home", "shift+Page_Up",
                                 "Pause", "KP_Home", "KP_Add", "ctrl+KP_Insert"}) {
            press(keys);
            EXPECT_EQ(heard, window.presses) << keys;
        }
    }
}

TEST_F(Keyboard, AnotherAlphabetKeepsTheLatinShortcuts)
{
    for (const char* layouts : {"ru,us", "in,us", "ge,us", "am,us"}) {
        outputOf({"setxkbmap", layouts});
        press("27"); // the key code of R
        EXPECT_EQ(heard, std::vector<Press>{{Qt::Key_R}}) << layouts;
    }
    outputOf({"setxkbmap", "us"});
}

// The French layout has A where the American one has Q.
TEST_F(Keyboard, AChordIsTypedOnTheActiveLayout)
{
    outputOf({"setxkbmap", "us,fr"});
    for (const int layout : {0, 1, 0}) {
        lockLayout(layout);
        window.presses.clear();
        const vc::keyboard::Keysym chord[] = {XKB_KEY_Control_L, XKB_KEY_a};
        EXPECT_TRUE(vc::keyboard::sendChord(chord));
        EXPECT_TRUE(uitest::waitFor([&] { return !window.presses.empty(); }));
        EXPECT_EQ(window.presses, (std::vector<Press>{{Qt::Key_A, Qt::ControlModifier}})) << layout;
    }
    outputOf({"setxkbmap", "us"});
}

// A repeat would stop the recording that the press has started.
TEST_F(Keyboard, AHeldKeyIsReportedOnce)
{
    outputOf({"xdotool", "keydown", "F1"});
    EXPECT_TRUE(uitest::waitFor([&] { return window.presses.size() > 3; }));
    outputOf({"xdotool", "keyup", "F1"});
    EXPECT_EQ(heard, std::vector<Press>{{Qt::Key_F1}});
}

TEST(Hotkey, TheMatchWithTheMostModifiersWins)
{
    using enum Hotkey::Function;
    auto* settings = GlobalSettingController::getInstance();
    settings->setHotkeyRecord(Qt::Key_F2, int(Qt::ControlModifier));
    settings->setHotkeySnapshot(Qt::Key_1, int(Qt::KeypadModifier));
    settings->setHotkeySourceRecord(Qt::Key_Enter, int(Qt::KeypadModifier));
    settings->setHotkeyVrrSwitch(0, 0);
    for (const Hotkey& each : Hotkey::all()) (settings->*each.allow)(true);

    const struct {
        int key;
        Qt::KeyboardModifiers held;
        int function;
    } cases[] = {
        {Qt::Key_F2, Qt::NoModifier, Stream},
        {Qt::Key_F2, Qt::ControlModifier, Record},
        {Qt::Key_F2, Qt::ShiftModifier, Stream},
        {Qt::Key_F2, Qt::ControlModifier | Qt::ShiftModifier, Record},
        {Qt::Key_1, Qt::KeypadModifier, Snapshot},
        {Qt::Key_1, Qt::NoModifier, 0},
        {Qt::Key_Return, Qt::KeypadModifier, SourceRecord},
        {Qt::Key_Return, Qt::NoModifier, 0},
        {0, Qt::NoModifier, 0},
    };
    for (const auto& each : cases) {
        const Hotkey* const found = Hotkey::find(each.key, each.held);
        EXPECT_EQ(found ? found->function : 0, each.function) << each.key << " " << each.held.toInt();
    }
    settings->setHotkeyRecordAllow(false);
    EXPECT_EQ(Hotkey::find(Qt::Key_F2, Qt::ControlModifier)->function, Stream);
}

} // namespace
