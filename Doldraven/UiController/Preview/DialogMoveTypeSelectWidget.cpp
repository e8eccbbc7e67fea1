#include "Doldraven/UiController/Preview/DialogMoveTypeSelectWidget.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "ui/Build.h"
#include <QBoxLayout>
#include <QPushButton>

DialogMoveTypeSelectWidget::DialogMoveTypeSelectWidget(QWidget* parent)
    : ToolPopup("DialogMoveTypeSelectWidget", "LAB_DRAG_MOVES", 170, parent),
      m_frame(Build::iconButton("btnOutter", "popupTool", "LAB_FIXED_MOVING_FRAME")),
      m_video(Build::iconButton("btnInner", "popupTool", "LAB_FIXED_MOVING_VIDEO"))
{
    setNeedsSelection(false);
    restoreButton()->setObjectName("restoreButton");
    restoreButton()->hide();

    auto* row = new QHBoxLayout;
    body()->addLayout(row);
    for (QPushButton* button : {m_frame, m_video}) {
        button->setFixedSize(69, 36);
        button->setCheckable(true);
        button->setAutoExclusive(true);
        row->addWidget(button);
    }
    m_frame->setChecked(true);
    connect(m_video, &QPushButton::toggled, this, [this](bool pan) {
        restoreButton()->setVisible(pan);
        emit moveModeStateChanged(pan);
        hide();
    });
}

void DialogMoveTypeSelectWidget::setCheckState(bool pan)
{
    (pan ? m_video : m_frame)->setChecked(true);
}

void DialogMoveTypeSelectWidget::restoreDefaults()
{
    const SceneEditor scene = SceneEditor::current();
    const auto source = scene.selectedSource();
    if (source && scene.graph()->restoreEptzPosition(source->nSourceId))
        emit CSceneManager::singleton()->sourcePreviewRectChange();
}
