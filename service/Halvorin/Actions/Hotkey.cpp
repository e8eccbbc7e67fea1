#include "service/Halvorin/Actions/Hotkey.h"
#include <QHash>
#include <X11/XF86keysym.h>
#include <X11/keysym.h>

using vc::keyboard::Keysym;

namespace {

bool isSet(const QJsonValue& flag)
{
    if (flag.isString()) return QStringList{"true", "1", "yes"}.contains(flag.toString().toLower());
    return flag.toBool() || flag.toDouble() != 0;
}

QHash<QString, Keysym> keyNames()
{
    // clang-format off
    QHash<QString, Keysym> keys{
        {"ENTER", XK_Return}, {"RETURN", XK_Return}, {"SPACE", XK_space}, {"TAB", XK_Tab},
        {"BACKSPACE", XK_BackSpace}, {"BACK", XK_BackSpace}, {"ESC", XK_Escape}, {"ESCAPE", XK_Escape},
        {"UP", XK_Up}, {"DOWN", XK_Down}, {"LEFT", XK_Left}, {"RIGHT", XK_Right},
        {"HOME", XK_Home}, {"END", XK_End},
        {"PAGEUP", XK_Page_Up}, {"PAGE_UP", XK_Page_Up}, {"PGUP", XK_Page_Up},
        {"PAGEDOWN", XK_Page_Down}, {"PAGE_DOWN", XK_Page_Down}, {"PGDN", XK_Page_Down},
        {"INSERT", XK_Insert}, {"INS", XK_Insert}, {"DELETE", XK_Delete}, {"DEL", XK_Delete},
        {"NUM_MULTIPLY", XK_KP_Multiply}, {"NUM_ADD", XK_KP_Add}, {"NUM_SUBTRACT", XK_KP_Subtract},
        {"NUM_DECIMAL", XK_KP_Decimal}, {"NUM_DIVIDE", XK_KP_Divide},
        {"VOLUME_MUTE", XF86XK_AudioMute}, {"VOLUME_DOWN", XF86XK_AudioLowerVolume},
        {"VOLUME_UP", XF86XK_AudioRaiseVolume}, {"MEDIA_NEXT", XF86XK_AudioNext},
        {"MEDIA_PREV", XF86XK_AudioPrev}, {"MEDIA_STOP", XF86XK_AudioStop},
        {"MEDIA_PLAY_PAUSE", XF86XK_AudioPlay}};
    // clang-format on
    for (int i = 0; i < 26; ++i) keys[QChar('A' + i)] = XK_a + i;
    for (int i = 0; i < 10; ++i) {
        keys[QString::number(i)] = XK_0 + i;
        keys["NUM_" + QString::number(i)] = XK_KP_0 + i;
    }
    return keys;
}

Keysym keysymOf(const QString& name)
{
    static const QHash<QString, Keysym> keys = keyNames();
    const int function = name.startsWith('F') ? name.mid(1).toInt() : 0;
    return function >= 1 && function <= 24 ? XK_F1 + function - 1 : keys.value(name);
}

} // namespace

Hotkey::Hotkey(const QJsonObject& payload)
    : ctrl(isSet(payload["ctrl"])), alt(isSet(payload["alt"])), shift(isSet(payload["shift"])),
      win(isSet(payload["win"])), key(payload["key"].toString())
{
}

std::vector<Keysym> Hotkey::chord() const
{
    const Keysym symbol = keysymOf(key.toUpper());
    if (!symbol) return {};
    std::vector<Keysym> keys;
    if (shift) keys.push_back(XK_Shift_L);
    if (ctrl) keys.push_back(XK_Control_L);
    if (alt) keys.push_back(XK_Alt_L);
    if (win) keys.push_back(XK_Super_L);
    keys.push_back(symbol);
    return keys;
}
