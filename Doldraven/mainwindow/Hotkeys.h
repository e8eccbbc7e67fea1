// Runs the functions that have a global shortcut: recording, streaming, snapshots, and the record bar of a
// capture card.
#pragma once
#include "Doldraven/Manager/Hotkey/HotkeyFunction.h"

class OnAir;
class PreviewArea;
struct Hotkey;

class Hotkeys : public QObject {
    Q_OBJECT

public:
    Hotkeys(OnAir& onAir, PreviewArea& previews);

private:
    void onKeyPressed(int key, Qt::KeyboardModifiers held, quint64 time);
    bool eventFilter(QObject* receiver, QEvent* event) override;
    void run(const Hotkey& hotkey);

    OnAir& m_onAir;
    PreviewArea& m_previews;
    HotkeyFunction m_keyboard;
    struct {
        quint64 time = 0;
        bool used = false;
    } m_lastPress; // in a window of this program
};
