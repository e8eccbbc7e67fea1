// The functions that have a global shortcut, and the rule that finds the one which a key press starts.
//
//     if (const Hotkey* hotkey = Hotkey::find(key, modifiers)) run(hotkey->function);
//
// Keys and modifiers are Qt's. Nothing is cached, so a changed shortcut works from the next press on.
#pragma once
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include <QKeyCombination>
#include <span>

struct Hotkey {
    enum Function { Record = 100, Stream = 200, VrrSwitch = 300, SourceRecord = 400, Snapshot = 500 };
    static constexpr Qt::KeyboardModifiers usedModifiers =
        Qt::ShiftModifier | Qt::ControlModifier | Qt::AltModifier | Qt::KeypadModifier;

    Function function;
    const char* textId;
    const char* analyticsEvent;
    Qt::Key defaultKey;
    int (GlobalSettingController::*storedKey)() const;
    int (GlobalSettingController::*storedModifiers)() const;
    void (GlobalSettingController::*store)(int key, int modifiers);
    bool (GlobalSettingController::*isAllowed)() const;
    void (GlobalSettingController::*allow)(const bool& allow);

    int key() const;
    Qt::KeyboardModifiers modifiers() const;

    // In the order of the settings page.
    static std::span<const Hotkey> all();
    // Of the shortcuts that are switched on and match, the one with the most modifiers: Ctrl+F2 must not also
    // start what plain F2 does. Further modifiers may be held. Null if none matches.
    static const Hotkey* find(int key, Qt::KeyboardModifiers held);
};
