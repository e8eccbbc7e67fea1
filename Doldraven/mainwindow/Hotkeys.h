// Runs the functions that have a global shortcut: recording, streaming, snapshots, and the record bar of the
// selected capture card. While the user is in another program, the desktop says what a shortcut has started
// or ended.
#pragma once
#include "Doldraven/Manager/Hotkey/HotkeyFunction.h"
#include <QSet>

class OnAir;
class PreviewArea;
struct Hotkey;

class Hotkeys : public QObject {
    Q_OBJECT

public:
    Hotkeys(OnAir& onAir, PreviewArea& previews);

private:
    void onKeyPressed(int key, Qt::KeyboardModifiers held);
    void run(const Hotkey& hotkey);

    OnAir& m_onAir;
    PreviewArea& m_previews;
    HotkeyFunction m_keyboard;
    QSet<int> m_unconfirmed; // functions that were run
};
