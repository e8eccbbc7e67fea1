#include "ui/widgets/ByHotkeyTextbox.h"
#include "ui/AutoLogger.h"
#include "ui/Texts.h"

namespace {

constexpr Qt::KeyboardModifiers allThree = Qt::ShiftModifier | Qt::ControlModifier | Qt::AltModifier;
constexpr Qt::KeyboardModifiers keptModifiers = allThree | Qt::KeypadModifier;

bool isModifier(int key)
{
    return key == Qt::Key_Shift || key == Qt::Key_Control || key == Qt::Key_Alt;
}

bool within(int key, Qt::Key first, Qt::Key last)
{
    return key >= first && key <= last;
}

} // namespace

ByHotkeyTextbox::ByHotkeyTextbox(QWidget* parent) : QLineEdit(parent)
{
    // Only key presses may change the text.
    setContextMenuPolicy(Qt::NoContextMenu);
    setAttribute(Qt::WA_InputMethodEnabled, false);
    setAcceptDrops(false);
}

void ByHotkeyTextbox::SetCurrentKey(unsigned key, unsigned modifiers)
{
    AutoLogger trace("ByHotkeyTextbox::SetCurrentKey");
    if (key == 0) return ShowEmptyKeySetting();
    QKeyEvent press(QEvent::KeyPress, key, Qt::KeyboardModifiers::fromInt(modifiers) & keptModifiers);
    keyPressEvent(&press);
    CheckKey();
}

void ByHotkeyTextbox::CheckKey()
{
    AutoLogger trace("ByHotkeyTextbox::CheckKey");
    if (m_currentKey < 0) {
        ShowEmptyKeySetting();
        emit ForceSaveUnknownKey(this);
    } else if (isModifier(m_currentKey)) {
        ShowErrorKeySetting();
    } else {
        emit NeedCheckKey(this);
    }
}

void ByHotkeyTextbox::ShowSameKeyError()
{
    showMessage("LAB_ERROR_ALREADY");
}

void ByHotkeyTextbox::ShowRegKeyFailMsg()
{
    showMessage("LAB_ERROR_CANTNOT_USE");
}

void ByHotkeyTextbox::ShowEmptyKeySetting()
{
    showMessage("LAB_ERROR_EMPTY_KEY");
}

void ByHotkeyTextbox::ShowErrorKeySetting()
{
    showMessage("LAB_ERROR_ADD_CHARACTERS");
}

void ByHotkeyTextbox::showMessage(const char* textId)
{
    m_currentKey = -1;
    SetTextAndToolTip(uiText(textId));
    emit UpdateKey(this);
}

bool ByHotkeyTextbox::CheckKeyAvalable(const QKeyEvent* event)
{
    const int key = event->key();
    const bool usable = isModifier(key) || within(key, Qt::Key_Space, Qt::Key_QuoteLeft) ||
                        within(key, Qt::Key_BraceLeft, Qt::Key_AsciiTilde) ||
                        within(key, Qt::Key_Return, Qt::Key_PageDown) || within(key, Qt::Key_F1, Qt::Key_F35);
    return usable && !event->modifiers().testFlags(allThree);
}

QString ByHotkeyTextbox::GetKeyText(const QKeyEvent* event)
{
    const int key = event->key();
    const Qt::KeyboardModifiers held = event->modifiers();
    QStringList parts;
    if (held & Qt::ControlModifier || key == Qt::Key_Control) parts << "Ctrl";
    if (held & Qt::AltModifier || key == Qt::Key_Alt) parts << "Alt";
    if (held & Qt::ShiftModifier || key == Qt::Key_Shift) parts << "Shift";
    if (held & Qt::KeypadModifier && within(key, Qt::Key_0, Qt::Key_9))
        parts << "Num" + QString(QChar(key));
    else if (!within(key, Qt::Key_Shift, Qt::Key_ScrollLock))
        parts << QKeySequence(key).toString().replace("Return", "Enter");
    return parts.isEmpty() ? QString() : " " + parts.join(" + ");
}

void ByHotkeyTextbox::SetTextAndToolTip(const QString& text)
{
    setText(text);
    setCursorPosition(0); // shows the beginning of a text that is too long
    setToolTip(text);
}

// Every key is meant for the box, also the present shortcut of something else.
bool ByHotkeyTextbox::event(QEvent* event)
{
    if (event->type() != QEvent::ShortcutOverride) return QLineEdit::event(event);
    event->accept();
    return true;
}

void ByHotkeyTextbox::keyPressEvent(QKeyEvent* event)
{
    if (event->isAutoRepeat() || event->key() == 0) return;
    if (!CheckKeyAvalable(event)) return ShowEmptyKeySetting();
    m_keyEvent = std::make_unique<QKeyEvent>(event->type(), event->key(), event->modifiers() & keptModifiers);
    m_currentKey = event->key();
    SetTextAndToolTip(GetKeyText(event));
}

void ByHotkeyTextbox::focusOutEvent(QFocusEvent* event)
{
    QLineEdit::focusOutEvent(event);
    CheckKey();
}
