#include "Doldraven/mainwindow/Hotkeys.h"
#include "Doldraven/Manager/Hotkey/Hotkey.h"
#include "Doldraven/UiController/Preview/RecordToolBars.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/SnapshotControl.h"
#include "Doldraven/mainwindow/Preview/PreviewArea.h"
#include "ui/AutoLogger.h"
#include <QApplication>
#include <QKeyEvent>

namespace {

// The stored shortcut, such as "Ctrl+Shift+F1" or "Num5".
QString shortcutText(const Hotkey& hotkey)
{
    const Qt::KeyboardModifiers modifiers = hotkey.modifiers();
    const auto key = Qt::Key(hotkey.key());
    QString text = QKeySequence(QKeyCombination(modifiers & ~Qt::KeypadModifier, key)).toString();
    if (modifiers & Qt::KeypadModifier && key >= Qt::Key_0 && key <= Qt::Key_9)
        text.insert(text.size() - 1, "Num");
    return text;
}

// Whether the focused widget has a use of its own for the key, such as a field for letters and Ctrl+C.
bool isUsedByFocus(int key, Qt::KeyboardModifiers held)
{
    QWidget* const focus = QApplication::focusWidget();
    QKeyEvent question(QEvent::ShortcutOverride, key, held);
    question.ignore();
    return focus && QApplication::sendEvent(focus, &question) && question.isAccepted();
}

} // namespace

Hotkeys::Hotkeys(OnAir& onAir, PreviewArea& previews) : m_onAir(onAir), m_previews(previews)
{
    connect(&m_keyboard, &HotkeyFunction::globalKeyPressed, this, &Hotkeys::onKeyPressed);
    qApp->installEventFilter(this);
}

// The window may receive a key before it is reported here, and move the focus.
bool Hotkeys::eventFilter(QObject*, QEvent* event)
{
    if (event->type() != QEvent::KeyPress || !event->spontaneous()) return false;
    const auto& press = static_cast<const QKeyEvent&>(*event);
    if (press.timestamp() != m_lastPress.time)
        m_lastPress = {press.timestamp(), isUsedByFocus(press.key(), press.modifiers())};
    return false;
}

void Hotkeys::onKeyPressed(int key, Qt::KeyboardModifiers held, quint64 time)
{
    if (time == m_lastPress.time ? m_lastPress.used : isUsedByFocus(key, held)) return;
    const Hotkey* const hotkey = Hotkey::find(key, held);
    if (!hotkey || !m_onAir.isReady()) return;
    const QString keys = shortcutText(*hotkey);
    UI_LOG(Info) << hotkey->analyticsEvent << keys;
    run(*hotkey);
    Ga4Library::getInstance()->sendHotKeyKeyValue(hotkey->analyticsEvent, keys);
}

void Hotkeys::run(const Hotkey& hotkey)
{
    switch (hotkey.function) {
    case Hotkey::Record:
        return m_onAir.toggleRecording();
    case Hotkey::Stream:
        return m_onAir.toggleStream();
    case Hotkey::Snapshot:
        return m_onAir.snapshot().take();
    case Hotkey::SourceRecord:
        if (RecordToolBar* const bar = m_previews.showRecordBar()) bar->toggleRecording();
        return;
    case Hotkey::VrrSwitch:
        if (RecordToolBar* const bar = m_previews.showRecordBar()) bar->toggleVrr();
        return;
    }
}
