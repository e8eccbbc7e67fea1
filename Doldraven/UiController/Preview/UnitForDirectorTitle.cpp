#include "Doldraven/UiController/Preview/UnitForDirectorTitle.h"
#include "ui/Build.h"
#include "ui/Clicks.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>

UnitForDirectorTitle::UnitForDirectorTitle(QWidget* parent) : QWidget(parent)
{
    setObjectName("hWidgetForDirect");
    setFixedHeight(32);
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins({});
    grid->setSpacing(0);

    const auto addName = [grid](int column, const char* objectName, const char* textId) {
        auto* label = new QLabel;
        label->setObjectName(objectName);
        label->setAlignment(Qt::AlignCenter);
        label->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
        Look::setClass(label, "groupTitle");
        Texts::bind(label, textId);
        grid->addWidget(label, 0, column);
        return label;
    };
    m_editTitle = addName(0, "labelEditPage", "LAB_EDIT_SCREEN");
    addName(1, "labelPreviewPage", "LAB_LIVE_SCREEN");

    auto* button = new QPushButton;
    button->setObjectName("cbDirectorSwitching");
    button->setMinimumSize(100, 32);
    button->setFocusPolicy(Qt::TabFocus);
    button->setLayoutDirection(Qt::RightToLeft); // the arrow follows the text
    button->setIcon(Look::icon("ic_next"));
    button->setIconSize({20, 20});
    Look::setClass(button, "normalBtn");
    Texts::bind(button, "LAB_TRANSITION_EFFECT");
    connect(button, &QPushButton::clicked, this, &UnitForDirectorTitle::transitionClicked);
    Clicks::ignoreSecondClick(button); // it would take the scene off the air again
    grid->addWidget(button, 0, 0, 1, 2, Qt::AlignCenter);
}

void UnitForDirectorTitle::setEditsProgram(bool editsProgram)
{
    Texts::bind(m_editTitle, editsProgram ? "LAB_LIVE_SCREEN" : "LAB_EDIT_SCREEN");
}
