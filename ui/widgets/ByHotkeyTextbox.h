// A line edit in which the user presses a key combination. The owner is notified when the box loses the focus
// and after SetCurrentKey(). Key codes and modifiers are Qt's.
#pragma once
#include "platform/api.h"
#include <QKeyEvent>
#include <QLineEdit>
#include <memory>

class VC_API ByHotkeyTextbox : public QLineEdit {
    Q_OBJECT
public:
    explicit ByHotkeyTextbox(QWidget* parent = nullptr);

    // Shows and checks a stored combination. Key 0 means none.
    void SetCurrentKey(unsigned key, unsigned modifiers);
    // The last accepted key press, or null.
    const QKeyEvent* GetCurrentKey() const { return m_keyEvent.get(); }
    // Validates the key and emits the matching signal.
    void CheckKey();

    // Each of these shows a message, leaves the box without a key and emits UpdateKey().
    void ShowSameKeyError();
    void ShowRegKeyFailMsg();
    void ShowEmptyKeySetting();
    void ShowErrorKeySetting();

    static bool CheckKeyAvalable(const QKeyEvent* event);
    // For example " Ctrl + Shift + F5", with the leading blank.
    static QString GetKeyText(const QKeyEvent* event);
    void SetTextAndToolTip(const QString& text);

signals:
    // The box holds a usable key, which the owner should check for conflicts and register.
    void NeedCheckKey(ByHotkeyTextbox* textBox);
    // The box now shows a message instead of a key.
    void UpdateKey(ByHotkeyTextbox* textBox);
    // The hotkey must be stored as having no key.
    void ForceSaveUnknownKey(ByHotkeyTextbox* textBox);

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent*) override {}
    void focusOutEvent(QFocusEvent* event) override;

private:
    void showMessage(const char* textId);

    int m_currentKey = -1;
    std::unique_ptr<QKeyEvent> m_keyEvent;
};
