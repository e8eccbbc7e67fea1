#include "Doldraven/mainwindow/Hotkeys.h"
#include "Doldraven/Manager/Hotkey/Hotkey.h"
#include "Doldraven/UiController/Preview/RecordToolBars.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/SnapshotControl.h"
#include "Doldraven/mainwindow/Preview/PreviewArea.h"
#include "ui/AutoLogger.h"
#include "ui/widgets/ByHotkeyTextbox.h"
#include <QApplication>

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

// Whether the key edits the text in a field of this program.
bool isTyping(int key, Qt::KeyboardModifiers held)
{
    const QWidget* const field = QApplication::focusWidget();
    if (!field || !field->testAttribute(Qt::WA_InputMethodEnabled)) return false;
    return key < Qt::Key_F1 && key != Qt::Key_Pause && key != Qt::Key_Print &&
           !(held & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
}

} // namespace

Hotkeys::Hotkeys(OnAir& onAir, PreviewArea& previews) : m_onAir(onAir), m_previews(previews)
{
    connect(&m_keyboard, &HotkeyFunction::globalKeyPressed, this, &Hotkeys::onKeyPressed);
}

void Hotkeys::onKeyPressed(int key, Qt::KeyboardModifiers held)
{
    // The user is choosing a shortcut, perhaps the one of another function.
    if (qobject_cast<ByHotkeyTextbox*>(QApplication::focusWidget())) return;
    if (isTyping(key, held)) return;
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
