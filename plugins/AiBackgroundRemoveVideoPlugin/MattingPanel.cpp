#include "plugins/AiBackgroundRemoveVideoPlugin/MattingPanel.h"
#include "plugins/frame/EffectPanel.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/widgets/BYCombobox.h"
#include "ui/widgets/ColorButton.h"
#include <QCheckBox>

using Build::add;
using Build::addButton;
using Build::addText;
using Matting::Group;

namespace {

// Its whole row can be clicked.
class Expander : public QCheckBox {
protected:
    bool hitButton(const QPoint& position) const override { return rect().contains(position); }
};

const EffectValue& row(const char* key)
{
    return *std::ranges::find(Matting::table(), std::string_view(key), &EffectValue::key);
}

} // namespace

MattingPanel::MattingPanel(EffectPanel& panel, std::function<State(const EffectValues&)> getState)
    : QObject(&panel), m_panel(panel), m_getState(std::move(getState))
{
    panel.addSwitch(row(Matting::OnOff), "LAB_ACTIVATE");
    addAdjustments();
    addAdvanced();
    addCapture();
}

int MattingPanel::countDownSeconds() const
{
    return m_seconds->currentText().toInt();
}

void MattingPanel::addAdjustments()
{
    m_adjustments = m_panel.addSection();
    m_panel.addList(row(Matting::Mode), "LAB_KEY_MODE", {"LAB_KEY_QUALITY_MODE", "LAB_KEY_PERFORMANCE_MODE"});
    m_qualityNote = m_panel.addNote("LAB_KEY_QUALITY_MODE_DESCRIPTION");
    m_performanceNote = m_panel.addNote("LAB_KEY_PERFORMANCE_MODE_DESCRIPTION");
    m_panel.addLine();
    m_panel.addSwitch(row(Matting::Denoise), "LAB_DENOISE");
    m_panel.addLine();
    addSliders({"BackgroundRemovalLevel", "EdgeReduction", "EdgeLightness"});

    m_expander = new Expander;
    m_expander->setObjectName("cbbAdvanceFunc");
    m_expander->setFocusPolicy(Qt::TabFocus);
    Look::setClass(m_expander, "effectExpander");
    Texts::bind(m_expander, "LAB_ADJUST_ADVANCED");
    m_panel.addControl(m_expander);
}

void MattingPanel::addAdvanced()
{
    m_advanced = m_panel.addSection();
    connect(m_expander, &QCheckBox::toggled, m_advanced, &QWidget::setVisible);
    addSliders({"EdgeSmoothLevel", "SpillBalanceRed", "ColorSaturation", "SpillBalanceBlue",
                "BrillianceIntensity", "ShadowUpperBound", "ShadowLowerBound"});

    m_panel.addLine();
    addHeading("LAB_EDGE_PROTECT", "LAB_EDGE_PROTECT_I", Group::Protection,
               "restoreButton_ProtectColorSelect");
    addColor(Matting::ProtectedColor, "colorButton_ProtectColorSelect", "btnProtect");
    addSliders({"EdgeProtectionStrength"});

    m_panel.addLine();
    addHeading("LAB_SHADOWS", "LAB_SHADOWS_I", Group::Shadow, "restoreButton_Shadow");
    m_panel.addNote("LAB_FLOOR_COLOR");
    addColor(Matting::ShadowColor, "colorButton_ShadowColorSelect", "btnShadow");
    addSliders({"ShadowColorBlend", "ShadowSoften", "ShadowStregth"});
}

void MattingPanel::addCapture()
{
    m_panel.addSection();
    m_panel.addLine();
    m_capture = new QWidget;
    QVBoxLayout* layout = Build::column(m_capture, {}, 8);
    m_wrongSizeNote = addText(layout, "errorLabel", "LAB_BG_WRONG_SIZE");
    addText(layout, "effectLabel", "LAB_COUNTDOWN");
    m_seconds = add<BYCombobox>(layout, "cbWaitSecond");
    m_seconds->setFixedHeight(32);
    m_seconds->addItems({"3", "5", "10"});
    Texts::onLanguageChange(m_seconds, [this] { m_seconds->setAccessibleName(uiText("LAB_COUNTDOWN")); });
    m_captureNote = addText(layout, "effectDescription", "LAB_NOT_INCLUDE_PORTRAIT_DURING_BG_CAPTURE");
    m_captureButton = addButton(layout, "btnCaptureImage", "LAB_BG_CAPTURE");
    m_rangeButton = addButton(layout, "btnColorSelect", "LAB_HUE_RANGE");
    m_captureError = addText(layout, "errorLabel", "LAB_BG_CAPTURE_FAILED");
    connect(m_captureButton, &QPushButton::clicked, this, &MattingPanel::captureRequested);
    connect(m_rangeButton, &QPushButton::clicked, this, &MattingPanel::colorRangeRequested);
    m_panel.addControl(m_capture, [this](const EffectValues& values) { show(values); });
}

void MattingPanel::addSliders(const QList<const char*>& keys)
{
    for (const char* key : keys) m_panel.addSlider(row(key));
}

void MattingPanel::addHeading(const char* textId, const char* hintId, Group group, const char* restoreName)
{
    QPushButton* restore = m_panel.addHeading(textId, hintId);
    restore->setObjectName(restoreName);
    connect(restore, &QPushButton::clicked, this, [this, group] { emit restoreRequested(group); });
}

void MattingPanel::addColor(const Matting::ColorKeys& keys, const char* colorName, const char* pickName)
{
    auto* control = new QWidget;
    QVBoxLayout* column = Build::column(control, {}, 8);
    QHBoxLayout* layout = Build::row(add<QWidget>(column, {}), {}, 8);
    m_pickErrors[&keys] = addText(column, "errorLabel", "LAB_COLOR_PICTURE_FAILED");
    auto* color = add<ColorButton>(layout, colorName);
    color->setFixedSize(32, 32);
    QPushButton* pick = addButton(layout, pickName, "LAB__COLOR_EDIT");
    layout->setStretchFactor(pick, 1);
    connect(color, &ColorButton::colorChanged, this,
            [this, &keys](const QColor& chosen) { emit colorEdited(keys, chosen); });
    connect(pick, &QPushButton::clicked, this, [this, &keys] { emit colorPickRequested(keys); });
    m_panel.addControl(control, [color, &keys](const EffectValues& values) {
        const QSignalBlocker blocker(color);
        color->setColor(Matting::colorOf(values, keys));
    });
}

void MattingPanel::show(const EffectValues& values)
{
    const State state = m_getState(values);
    const bool hasBackground = state.background == Background::Usable;
    const bool isAdjustable = values.isOn() && hasBackground;
    const bool isQuality = values.integer(Matting::Mode) == Matting::Quality;
    m_adjustments->setVisible(isAdjustable);
    m_qualityNote->setVisible(isQuality);
    m_performanceNote->setVisible(!isQuality);
    m_expander->setVisible(isQuality);
    m_advanced->setVisible(isAdjustable && isQuality && m_expander->isChecked());

    m_capture->setEnabled(values.isOn() && !state.isCapturing);
    Texts::bind(m_captureButton, hasBackground ? "LAB_CAPTURE_BG_AGAIN" : "LAB_BG_CAPTURE");
    m_wrongSizeNote->setVisible(values.isOn() && state.background == Background::WrongSize);
    m_captureNote->setVisible(!hasBackground);
    m_rangeButton->setVisible(hasBackground);
    m_captureError->setVisible(state.captureResult != QVXSDK::SUCCESS);
    Texts::bind(m_captureError,
                state.captureResult == Background::NoGreen ? "LAB_BG_NO_GREEN" : "LAB_BG_CAPTURE_FAILED");
    for (const auto& [keys, error] : m_pickErrors.asKeyValueRange())
        error->setVisible(state.failedPick == keys);
}
