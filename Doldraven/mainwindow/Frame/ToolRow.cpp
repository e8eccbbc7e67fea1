#include "Doldraven/mainwindow/Frame/ToolRow.h"
#include "Doldraven/Util/Settings/Profiles.h"
#include "Doldraven/mainwindow/Controls.h"
#include "Doldraven/mainwindow/OnAir/OnAirBar.h"
#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>

namespace {

constexpr QSize toolSize(44, 44);

struct Mode {
    ProfileUiMode id;
    const char* name;
    const char* cssClass;
    int width;
    bool available;
};

constexpr Mode modes[] = {
    {PROFILE_LANDSCAPE, "rbHorizontal", "btnHorizonSourceControlSwitch", 30, true},
    {PROFILE_PORTRAIT, "rbVertical", "btnVerticalSourceControlSwitch", 30, true},
    {PROFILE_DUAL, "rbDual", "btnDualModeSwitch", 40, false},
    {PROFILE_VOICE, "rbVoice", "btnVoiceModeSwitch", 30, false},
};

constexpr Controls::Icon toolSwitches[] = {
    {"dragModeCheckBox", "btnMouseMoveMode", "LAB_FIXED_DRAG"},
    {"dialogForZoom", "btnZoomDialog", "LAB_ZOOM"},
    {"videoSettingCheckBox", "btnSourceRectAdjust", "LAB_TAB_TRANSFORM"},
    {"cbModeSwitch", "btnDirectorModeSwitch", "LAB_DIRECTOR_MODE"},
};

constexpr Controls::Icon toolButtons[] = {
    {"btnPreviewWindow", "btnPreviewWindow", "LAB_VIDEO_PREVIEW_WINDOWS"},
    {"btnFullScreen", "btnFullScreen", "LAB_TIP_FULLSCREEN"},
};

} // namespace

ToolRow::ToolRow(QWidget* parent) : QWidget(parent)
{
    Controls::style(this, "topLayer", "Hex1F1F1F");
    setFixedHeight(toolSize.height());

    // As wide as the feature strip, so that the preview tools start above the preview.
    auto* left = Controls::style(new QWidget(this), "widgetLeft");
    left->setFixedWidth(324);
    auto* leftRow = Controls::flushLayout<QHBoxLayout>(left);
    leftRow->addSpacing(48);
    leftRow->addWidget(m_modes = createModeButtons());
    leftRow->addStretch();

    auto* row = Controls::flushLayout<QHBoxLayout>(this);
    row->addWidget(left);
    row->addWidget(createPreviewTools());
    m_gridSwitch = Controls::iconButton<QCheckBox>({"cbGridLineSwitch", nullptr, "LAB_GRID"}, toolSize, this);
    row->addWidget(m_gridSwitch);
    row->addStretch();
    row->addWidget(m_onAirBar = new OnAirBar(this));

    connect(&m_modeButtons, &QButtonGroup::idClicked, this,
            [this](int id) { emit profileChosen(BUILT_IN_PROFILES[id]); });
}

QWidget* ToolRow::createModeButtons()
{
    auto* group = Controls::style(new QWidget(this), "widgetProfile");
    group->setFixedHeight(32);
    auto* row = new QHBoxLayout(group);
    row->setContentsMargins(6, 0, 6, 0);
    row->setSpacing(6);
    for (const Mode& mode : modes) {
        if (row->count() > 0) {
            auto* separator = new QLabel(group);
            separator->setObjectName("line" + QString::number(mode.id));
            separator->setFixedSize(1, 20);
            row->addWidget(separator);
        }
        auto* button = Controls::iconButton<QRadioButton>(
            {mode.name, mode.cssClass, BUILT_IN_PROFILES[mode.id]}, {mode.width, 20}, group);
        button->setEnabled(mode.available);
        m_modeButtons.addButton(button, mode.id);
        row->addWidget(button);
    }
    return group;
}

QWidget* ToolRow::createPreviewTools()
{
    auto* tools = Controls::style(new QWidget(this), "horizontalWidgetNormalTool");
    auto* row = Controls::flushLayout<QHBoxLayout>(tools);
    row->setSpacing(1);
    for (const auto& icon : toolSwitches)
        row->addWidget(Controls::iconButton<QCheckBox>(icon, toolSize, tools));
    for (const auto& icon : toolButtons)
        row->addWidget(Controls::iconButton<QPushButton>(icon, toolSize, tools));
    tools->setEnabled(false);
    return tools;
}

void ToolRow::showProfile(const QString& profile)
{
    // An exclusive group would refuse to uncheck its last button.
    m_modeButtons.setExclusive(false);
    for (const Mode& mode : modes)
        m_modeButtons.button(mode.id)->setChecked(mode.id == builtInProfileMode(profile));
    m_modeButtons.setExclusive(true);
}
