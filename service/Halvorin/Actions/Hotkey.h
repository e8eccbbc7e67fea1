// Reads the key names and modifier flags of SEND_HOTKEY.
#pragma once
#include "platform/keyboard/keyboard.h"
#include <QJsonObject>
#include <vector>

struct Hotkey {
    explicit Hotkey(const QJsonObject& payload);

    // In the order of pressing: Shift, Ctrl, Alt, Win, the key. Empty when the key's name is unknown.
    std::vector<vc::keyboard::Keysym> chord() const;

    bool ctrl, alt, shift, win;
    QString key;
};
