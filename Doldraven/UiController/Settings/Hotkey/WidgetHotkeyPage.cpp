#include "Doldraven/UiController/Settings/Hotkey/WidgetHotkeyPage.h"
#include "Doldraven/Manager/Hotkey/Hotkey.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/BYMouseEventLabel.h"
#include "ui/widgets/ByHotkeyTextbox.h"
#include <QCheckBox>
#include <QPushButton>

using Build::add;
using Build::addText;

namespace {

bool isUsedByAnother(const Hotkey& hotkey, int key, Qt::KeyboardModifiers modifiers)
{
    return std::ranges::any_of(Hotkey::all(), [&](const Hotkey& other) {
        return other.function != hotkey.function && other.key() == key && other.modifiers() == modifiers;
    });
}

} // namespace

WidgetHotkeyPage::WidgetHotkeyPage(QWidget* parent) : QWidget(parent)
{
    setObjectName("WidgetHotkeyPage");
    // A click beside a field ends the entry.
    setFocusPolicy(Qt::ClickFocus);

    QVBoxLayout* column = Build::column(this, {16, 16, 16, 16}, 4);
    addText(column, "rowName", "LAB_SETTING_TUTORIAL", "LAB_SETTING_TUTORIAL");
    for (const char* step : {"LAB_MSG_HOTKEY_STEP01", "LAB_MSG_HOTKEY_STEP02", "LAB_MSG_HOTKEY_STEP03"})
        addText(column, "fieldName", step);
    if (Desktop::isWayland()) addText(column, "errorLabel", "LAB_HOTKEYS_ON_WAYLAND");
    column->addSpacing(12);
    for (const Hotkey& hotkey : Hotkey::all()) column->addWidget(new widgetHotkeyItem(hotkey));
    column->addStretch();
}

widgetHotkeyItem::widgetHotkeyItem(const Hotkey& hotkey, QWidget* parent) : QWidget(parent), m_hotkey(hotkey)
{
    setObjectName(QStringLiteral("hotkey%1").arg(hotkey.function));
    setAttribute(Qt::WA_StyledBackground);
    Look::setClass(this, "settingRow");
    QHBoxLayout* row = Build::row(this, {12, 8, 8, 8}, 8);

    m_switch = add<QCheckBox>(row, "labHotKeyName");
    Texts::onLanguageChange(m_switch, [this] { m_switch->setAccessibleName(uiText(m_hotkey.textId)); });
    // A check box does not wrap its text.
    auto* name = addText<BYMouseEventLabel>(row, "rowName", hotkey.textId);
    connect(name, &BYMouseEventLabel::MouseReleaseSignal, m_switch, &QCheckBox::toggle);
    row->setStretchFactor(name, 1);

    m_keys = add<ByHotkeyTextbox>(row, "txtHotkey");
    m_keys->setFixedSize(180, 32);
    QHBoxLayout* inside = Build::row(m_keys, {0, 0, 6, 0});
    inside->addStretch();
    auto* restore = add<QPushButton>(inside, "btnHotkeyRestore");
    restore->setFixedSize(20, 20);
    restore->setIcon(Look::icon("ic_default"));
    restore->setIconSize({16, 16});
    restore->setFocusPolicy(Qt::TabFocus);
    restore->setCursor(Qt::ArrowCursor);
    restore->setAutoDefault(false);
    Texts::bindToolTip(restore, "LAB_RESTORE_DEFAULT");
    m_keys->setTextMargins(0, 0, restore->width(), 0);

    connect(m_switch, &QCheckBox::toggled, this,
            [this](bool on) { (GlobalSettingController::getInstance()->*m_hotkey.allow)(on); });
    connect(m_keys, &ByHotkeyTextbox::NeedCheckKey, this, &widgetHotkeyItem::storeKeys);
    connect(restore, &QPushButton::clicked, this, [this] { m_keys->SetCurrentKey(m_hotkey.defaultKey, 0); });
    // The box translates only what it shows from now on.
    Texts::onLanguageChange(this, [this] { showStored(); });
}

// A refused entry leaves a message in the field, while the stored shortcut stays in use.
void widgetHotkeyItem::showEvent(QShowEvent*)
{
    showStored();
}

void widgetHotkeyItem::showStored()
{
    const QSignalBlocker noToggle(m_switch), noCheck(m_keys);
    m_switch->setChecked((GlobalSettingController::getInstance()->*m_hotkey.isAllowed)());
    m_keys->SetCurrentKey(m_hotkey.key(), m_hotkey.modifiers());
}

void widgetHotkeyItem::storeKeys()
{
    const QKeyEvent* const entered = m_keys->GetCurrentKey();
    const auto store = [this](int key, Qt::KeyboardModifiers modifiers) {
        (GlobalSettingController::getInstance()->*m_hotkey.store)(key, modifiers.toInt());
    };
    if (!isUsedByAnother(m_hotkey, entered->key(), entered->modifiers()))
        return store(entered->key(), entered->modifiers());
    m_keys->ShowSameKeyError();
    store(0, {});
}
