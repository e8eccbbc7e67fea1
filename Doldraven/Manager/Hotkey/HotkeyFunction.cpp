#include "Doldraven/Manager/Hotkey/HotkeyFunction.h"
#include "platform/keyboard/keyboard.h"
#include "ui/AutoLogger.h"
#include <X11/keysym.h>

namespace {

// Keys without a character, and those of the keypad while Num Lock is off.
constexpr struct {
    unsigned symbol;
    unsigned keypadSymbol;
    Qt::Key key;
} namedKeys[] = {
    {XK_BackSpace, 0, Qt::Key_Backspace},
    {XK_Return, XK_KP_Enter, Qt::Key_Return},
    {XK_Insert, XK_KP_Insert, Qt::Key_Insert},
    {XK_Delete, XK_KP_Delete, Qt::Key_Delete},
    {XK_Pause, 0, Qt::Key_Pause},
    {XK_Print, 0, Qt::Key_Print},
    {XK_Sys_Req, 0, Qt::Key_SysReq},
    {XK_Clear, XK_KP_Begin, Qt::Key_Clear},
    {XK_Home, XK_KP_Home, Qt::Key_Home},
    {XK_End, XK_KP_End, Qt::Key_End},
    {XK_Left, XK_KP_Left, Qt::Key_Left},
    {XK_Up, XK_KP_Up, Qt::Key_Up},
    {XK_Right, XK_KP_Right, Qt::Key_Right},
    {XK_Down, XK_KP_Down, Qt::Key_Down},
    {XK_Page_Up, XK_KP_Page_Up, Qt::Key_PageUp},
    {XK_Page_Down, XK_KP_Page_Down, Qt::Key_PageDown},
};

// 0 for a key that cannot be a shortcut.
int keyOf(unsigned symbol)
{
    if (symbol >= XK_a && symbol <= XK_z) return int(symbol - XK_a + Qt::Key_A);
    if (symbol >= XK_space && symbol <= XK_asciitilde) return int(symbol);
    if (symbol >= XK_F1 && symbol <= XK_F35) return int(symbol - XK_F1 + Qt::Key_F1);
    // The keypad's digits and operators, in the order of ASCII.
    if (symbol >= XK_KP_Multiply && symbol <= XK_KP_9) return int(symbol - XK_KP_0 + Qt::Key_0);
    for (const auto& named : namedKeys)
        if (symbol == named.symbol || symbol == named.keypadSymbol) return named.key;
    return 0;
}

Qt::KeyboardModifiers modifiersOf(const vc::keyboard::KeyPress& press)
{
    const bool keypad = press.symbol >= XK_KP_Space && press.symbol <= XK_KP_9;
    return (press.shift ? Qt::ShiftModifier : Qt::NoModifier) |
           (press.control ? Qt::ControlModifier : Qt::NoModifier) |
           (press.alt ? Qt::AltModifier : Qt::NoModifier) | (keypad ? Qt::KeypadModifier : Qt::NoModifier);
}

} // namespace

HotkeyFunction::HotkeyFunction()
{
    const AutoLogger trace("HotkeyFunction::HotkeyFunction");
    try {
        m_keys = std::make_unique<vc::keyboard::Watch>();
    } catch (const std::runtime_error& error) {
        UI_LOG(Warning) << "There are no global shortcuts:" << error.what();
        return;
    }
    m_notifier = std::make_unique<QSocketNotifier>(m_keys->descriptor(), QSocketNotifier::Read);
    connect(m_notifier.get(), &QSocketNotifier::activated, this, &HotkeyFunction::readKeys);
}

HotkeyFunction::~HotkeyFunction() = default;

void HotkeyFunction::readKeys()
{
    while (const auto press = m_keys->next())
        if (const int key = keyOf(press->symbol))
            emit globalKeyPressed(key, modifiersOf(*press), press->time);
    if (m_keys->isBroken()) m_notifier->setEnabled(false);
}
