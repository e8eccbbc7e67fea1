#include "Doldraven/Manager/Hotkey/Hotkey.h"

namespace {

using Settings = GlobalSettingController;

constexpr Hotkey hotkeys[] = {
    {Hotkey::Record, "LAB_START_OR_STOP_RECORD", "RecordHotkey", Qt::Key_F1, &Settings::getHotkeyRecordKey,
     &Settings::getHotkeyRecordModifiers, &Settings::setHotkeyRecord, &Settings::getHotkeyRecordAllow,
     &Settings::setHotkeyRecordAllow},
    {Hotkey::Stream, "LAB_START_OR_STOP_STREAM", "StreamHotkey", Qt::Key_F2, &Settings::getHotkeyStream,
     &Settings::getHotkeyStreamModifiers, &Settings::setHotkeyStream, &Settings::getHotkeyStreamAllow,
     &Settings::setHotkeyStreamAllow},
    {Hotkey::VrrSwitch, "LAB_VRR_HOTKEY", "VrrModeHotkey", Qt::Key_F3, &Settings::getHotkeyVrrSwitch,
     &Settings::getHotkeyVrrSwitchModifiers, &Settings::setHotkeyVrrSwitch,
     &Settings::getHotkeyVrrSwitchAllow, &Settings::setHotkeyVrrSwitchAllow},
    {Hotkey::SourceRecord, "LAB_VRR_REC_HOTKEY", "SrcRecordHotkey", Qt::Key_F5,
     &Settings::getHotkeySourceRecord, &Settings::getHotkeySourceRecordModifiers,
     &Settings::setHotkeySourceRecord, &Settings::getHotkeySourceRecordAllow,
     &Settings::setHotkeySourceRecordAllow},
    {Hotkey::Snapshot, "LAB_SNAPSHOT_HOTKEY", "SnapshotHotkey", Qt::Key_F6, &Settings::getHotkeySnapshotKey,
     &Settings::getHotkeySnapshotModifiers, &Settings::setHotkeySnapshot, &Settings::getHotkeySnapshotAllow,
     &Settings::setHotkeySnapshotAllow},
};

// The keypad's Enter differs from the other one only by its modifier.
int withOneEnter(int key)
{
    return key == Qt::Key_Enter ? Qt::Key_Return : key;
}

} // namespace

int Hotkey::key() const
{
    return (GlobalSettingController::getInstance()->*storedKey)();
}

Qt::KeyboardModifiers Hotkey::modifiers() const
{
    const int stored = (GlobalSettingController::getInstance()->*storedModifiers)();
    return Qt::KeyboardModifiers::fromInt(stored) & usedModifiers;
}

std::span<const Hotkey> Hotkey::all()
{
    return hotkeys;
}

const Hotkey* Hotkey::find(int key, Qt::KeyboardModifiers held)
{
    const Hotkey* best = nullptr;
    for (const Hotkey& each : hotkeys) {
        if (!(GlobalSettingController::getInstance()->*each.isAllowed)()) continue;
        const Qt::KeyboardModifiers needed = each.modifiers();
        if (key == 0 || withOneEnter(each.key()) != withOneEnter(key) || (held & needed) != needed) continue;
        if (!best || qPopulationCount(unsigned(needed)) > qPopulationCount(unsigned(best->modifiers())))
            best = &each;
    }
    return best;
}
