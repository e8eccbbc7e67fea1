// The shortcut page of the settings dialog: for each function of Hotkey.h its shortcut and a switch. Changes
// are stored at once and work from the next key press on.
#pragma once
#include <QWidget>

class ByHotkeyTextbox;
class QCheckBox;
struct Hotkey;

class WidgetHotkeyPage : public QWidget {
    Q_OBJECT
public:
    explicit WidgetHotkeyPage(QWidget* parent = nullptr);
};

class widgetHotkeyItem : public QWidget {
    Q_OBJECT
public:
    // `hotkey` must have static lifetime.
    explicit widgetHotkeyItem(const Hotkey& hotkey, QWidget* parent = nullptr);

protected:
    void showEvent(QShowEvent* event) override;

private:
    void showStored();
    void storeKeys();

    const Hotkey& m_hotkey;
    QCheckBox* m_switch;
    ByHotkeyTextbox* m_keys;
};
