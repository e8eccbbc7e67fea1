#include "Doldraven/mainwindow/Frame/ToolRow.h"
#include "Doldraven/Util/Settings/Profiles.h"
#include "Doldraven/mainwindow/OnAir/OnAirBar.h"
#include "ui/Build.h"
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
};

constexpr Mode modes[] = {
    {PROFILE_LANDSCAPE, "rbHorizontal", "btnHorizonSourceControlSwitch", 30},
    {PROFILE_PORTRAIT, "rbVertical", "btnVerticalSourceControlSwitch", 30},
    {PROFILE_DUAL, "rbDual", "btnDualModeSwitch", 40},
    {PROFILE_VOICE, "rbVoice", "btnVoiceModeSwitch", 30},
};

class PopupSwitch : public QCheckBox {
public:
    using QCheckBox::QCheckBox;

protected:
    void nextCheckState() override {}
};

template <class Button>
Button* addTool(QWidget* strip, const char* name, const char* cssClass, const char* toolTipId)
{
    auto* button = Build::iconButton<Button>(name, cssClass, toolTipId);
    button->setFixedSize(toolSize);
    button->setAttribute(Qt::WA_StyledBackground); // draws the icon twice, which gives it firm edges
    strip->layout()->addWidget(button);
    return button;
}

} // namespace

ToolRow::ToolRow(QWidget* parent) : QWidget(parent)
{
    Build::style(this, "topLayer", "Hex1F1F1F");
    setFixedHeight(toolSize.height());

    // As wide as the feature strip, so that the preview tools start above the preview.
    auto* left = Build::style(new QWidget(this), "widgetLeft");
    left->setFixedWidth(324);
    auto* leftRow = Build::row(left);
    leftRow->addSpacing(48);
    leftRow->addWidget(m_modes = createModeButtons());
    leftRow->addStretch();

    auto* row = Build::row(this);
    row->addWidget(left);
    row->addWidget(m_toolStrip = createPreviewTools());
    row->addStretch();
    row->addWidget(m_onAirBar = new OnAirBar(this));

    connect(&m_modeButtons, &QButtonGroup::idClicked, this,
            [this](int id) { emit profileChosen(BUILT_IN_PROFILES[id]); });
}

QWidget* ToolRow::createModeButtons()
{
    auto* group = Build::style(new QWidget(this), "widgetProfile");
    group->setFixedHeight(32);
    auto* row = Build::row(group, {6, 0, 6, 0}, 6);
    for (const Mode& mode : modes) {
        if (row->count() > 0) {
            auto* separator = new QLabel(group);
            separator->setObjectName("line" + QString::number(mode.id));
            separator->setFixedSize(1, 20);
            row->addWidget(separator);
            if (mode.id == PROFILE_DUAL) m_dualSeparator = separator;
        }
        auto* button = Build::iconButton<QRadioButton>(mode.name, mode.cssClass, BUILT_IN_PROFILES[mode.id]);
        button->setFixedSize(mode.width, 20);
        m_modeButtons.addButton(button, mode.id);
        row->addWidget(button);
    }
    return group;
}

QWidget* ToolRow::createPreviewTools()
{
    auto* strip = Build::style(new QWidget(this), "horizontalWidgetNormalTool");
    Build::row(strip, {}, 1);
    m_tools.dragMode = addTool<PopupSwitch>(strip, "dragModeCheckBox", "btnMouseMoveMode", "LAB_FIXED_DRAG");
    m_tools.zoom = addTool<PopupSwitch>(strip, "dialogForZoom", "btnZoomDialog", "LAB_ZOOM");
    m_tools.transform =
        addTool<PopupSwitch>(strip, "videoSettingCheckBox", "btnSourceRectAdjust", "LAB_TAB_TRANSFORM");
    m_tools.director =
        addTool<QCheckBox>(strip, "cbModeSwitch", "btnDirectorModeSwitch", "LAB_DIRECTOR_MODE");
    m_tools.previewWindow =
        addTool<QPushButton>(strip, "btnPreviewWindow", "btnPreviewWindow", "LAB_VIDEO_PREVIEW_WINDOWS");
    m_tools.fullScreen = addTool<QPushButton>(strip, "btnFullScreen", "btnFullScreen", "LAB_TIP_FULLSCREEN");
    m_tools.grid = addTool<QCheckBox>(strip, "cbGridLineSwitch", nullptr, "LAB_GRID");
    // It comes and goes with the selection; as the last one, it moves no other tool.
    m_tools.fillMode = addTool<PopupSwitch>(strip, "cbbFillModeCtrl", nullptr, "LAB_VERTICAL_FIT");
    m_tools.fillMode->hide();
    return strip;
}

void ToolRow::showLayout(WindowLayout layout, bool withTools)
{
    const bool director = layout == WindowLayout::Director;
    m_tools.director->setChecked(director);
    Texts::bindToolTip(m_tools.director, director ? "LAB_EASY_MODE" : "LAB_DIRECTOR_MODE");
    for (QWidget* tool :
         std::initializer_list<QWidget*>{m_tools.director, m_tools.previewWindow, m_tools.fullScreen})
        tool->setVisible(layout != WindowLayout::Dual);

    const bool voice = layout == WindowLayout::Voice;
    m_toolStrip->setVisible(withTools && !voice);
    m_onAirBar->showLayout(layout);
}

void ToolRow::setDualModeOffered(bool offered)
{
    m_modeButtons.button(PROFILE_DUAL)->setVisible(offered);
    m_dualSeparator->setVisible(offered);
}

void ToolRow::showProfile(const QString& profile)
{
    // An exclusive group would refuse to uncheck its last button.
    m_modeButtons.setExclusive(false);
    for (const Mode& mode : modes)
        m_modeButtons.button(mode.id)->setChecked(mode.id == builtInProfileMode(profile));
    m_modeButtons.setExclusive(true);
}
