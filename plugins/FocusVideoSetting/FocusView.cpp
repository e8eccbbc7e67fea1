#include "plugins/FocusVideoSetting/FocusView.h"
#include "ui/Build.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include <QLabel>
#include <QPushButton>
#include <QSlider>

using Build::add;

namespace {

constexpr const char* modeNames[] = {"LAB_AUTO_FOCUS", "LAB_MANUAL_FOCUS", "LAB_FIXED_FOCUS"};
constexpr int repeatDelayMs = 250, repeatIntervalMs = 11;

} // namespace

FocusView::FocusView()
{
    QVBoxLayout* layout = Build::column(this, {}, 16);

    m_modeRow = add<QWidget>(layout, {});
    QVBoxLayout* modeColumn = Build::column(m_modeRow, {}, 8);
    Texts::bind(add<QLabel>(modeColumn, "focusLabel", "effectLabel"), "LAB_FOCUS_MODE");
    m_modes = add<BYCombobox>(modeColumn, "comboBoxFocus");
    m_modes->setFixedHeight(32);
    Texts::onLanguageChange(m_modes, [this] {
        m_modes->setAccessibleName(uiText("LAB_FOCUS_MODE"));
        for (int i = 0; i < m_modes->count(); ++i)
            m_modes->setItemText(i, uiText(modeNames[m_modes->itemData(i).toInt()]));
    });
    connect(m_modes, &QComboBox::currentIndexChanged, this,
            [this] { emit modeChosen(m_modes->currentData().toInt()); });

    m_levelRow = add<QWidget>(layout, "focusSubWidget2");
    QHBoxLayout* levelRow = Build::row(m_levelRow, {}, 4);
    addStepButton(levelRow, "btnAdd", "ic_focus_near", "LAB_FOCUS_NEARER", -1);
    m_level = add<QSlider>(levelRow, "focusSlider");
    m_level->setOrientation(Qt::Horizontal);
    m_level->setMinimumHeight(24);
    Texts::onLanguageChange(m_level, [this] { m_level->setAccessibleName(uiText("LAB_TAB_FOCUS")); });
    connect(m_level, &QSlider::valueChanged, this, &FocusView::levelChosen);
    addStepButton(levelRow, "btnSubstract", "ic_focus_far", "LAB_FOCUS_FARTHER", 1);

    m_refocus = Build::addButton(layout, "btnRefocus", "LAB_RE_FOCUS");
    layout->setAlignment(m_refocus, Qt::AlignLeft);
    connect(m_refocus, &QPushButton::clicked, this, &FocusView::refocusRequested);
}

// Steps once when pressed, and on and on while it is held.
void FocusView::addStepButton(QBoxLayout* row, const char* objectName, const char* icon, const char* textId,
                              int direction)
{
    QPushButton* button = Build::iconButton(objectName, "groupBtn", textId, icon);
    row->addWidget(button);
    button->setAutoRepeat(true);
    button->setAutoRepeatDelay(repeatDelayMs);
    button->setAutoRepeatInterval(repeatIntervalMs);
    connect(button, &QPushButton::pressed, this,
            [this, direction] { m_level->setValue(m_level->value() + direction * m_level->singleStep()); });
}

void FocusView::showState(const State& state)
{
    const QSignalBlocker blocker(this);
    if (m_modes->count() != state.modes.size()) {
        m_modes->clear();
        for (const Mode mode : state.modes) m_modes->addItem(uiText(modeNames[mode]), mode);
    }
    m_modes->setCurrentIndex(m_modes->findData(state.mode));
    m_modeRow->setVisible(state.modes.size() > 1);

    m_level->setRange(state.min, state.max);
    m_level->setSingleStep(state.step);
    m_level->setPageStep(state.step);
    m_level->setValue(state.level);
    m_levelRow->setVisible(state.mode == Manual);
    m_levelRow->setEnabled(state.min < state.max);
    m_refocus->setVisible(state.mode == Fixed);
}
