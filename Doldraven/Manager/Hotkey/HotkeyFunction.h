// Reports the keys that the user presses anywhere on the desktop, with the codes that Qt gives them in a key
// event. No program loses a key by it. Lives on the GUI thread; without an X display it reports nothing.
#pragma once
#include <QObject>
#include <QSocketNotifier>
#include <memory>

namespace vc::keyboard {
class Watch;
}

class HotkeyFunction : public QObject {
    Q_OBJECT

public:
    HotkeyFunction();
    ~HotkeyFunction() override;

signals:
    // Modifier keys are not reported by themselves, nor are repeats of a key that is held down.
    // `time` is the timestamp of the QKeyEvent, if one of this program's windows receives the key.
    void globalKeyPressed(int key, Qt::KeyboardModifiers held, quint64 time);

private:
    void readKeys();

    std::unique_ptr<vc::keyboard::Watch> m_keys;
    std::unique_ptr<QSocketNotifier> m_notifier;
};
