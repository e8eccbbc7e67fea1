#include "Doldraven/UiController/Preview/ToolPopup.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QMouseEvent>
#include <QPushButton>

ToolPopup::ToolPopup(const char* objectName, const char* titleId, int width, QWidget* parent)
    : QDialog(parent, Qt::Popup | Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint),
      m_restore(Build::iconButton("pushButtonRestore", "groupBtn", "LAB_RESTORE_DEFAULT"))
{
    setObjectName(objectName);
    Look::setClass(this, "popupFrame");
    QVBoxLayout* column = Build::column(this, {12, 6, 12, 12}, 6);
    column->setSizeConstraint(QLayout::SetFixedSize);

    auto* head = Build::add<QWidget>(column, "titleContainer");
    head->setFixedSize(width - 24, Build::controlHeight);
    QHBoxLayout* headRow = Build::row(head);
    Texts::bind(Build::add<QLabel>(headRow, "label", "groupTitle"), titleId);
    headRow->addWidget(m_restore);
    connect(m_restore, &QPushButton::clicked, this, &ToolPopup::restoreDefaults);

    auto* body = Build::add<QWidget>(column, "popupBody");
    body->setFixedWidth(head->width());
    m_bodyLayout = Build::column(body, {}, 8);
    m_noSelection = Build::add<QLabel>(column, "labelNoSelection", "rowInfo");
    Texts::bind(m_noSelection, "LAB_SELECT_SOURCE_FIRST");

    connect(CSceneManager::singleton(), &CSceneManager::currentSelectVideoSourceChange, this, [this] {
        if (isVisible()) followSelection();
    });
}

void ToolPopup::popUpBelow(QWidget* tool)
{
    m_tool = tool;
    followSelection();
    adjustSize();
    move(tool->mapToGlobal(QPoint((tool->width() - width()) / 2, tool->height() + 4)));
    setAttribute(Qt::WA_NoMouseReplay, false);
    show();
    setFocus();
}

void ToolPopup::followSelection()
{
    const bool selected = SceneEditor::current().selectedSource().has_value();
    m_restore->setEnabled(selected);
    m_bodyLayout->parentWidget()->setEnabled(selected || !m_needsSelection);
    m_noSelection->setVisible(!selected && m_needsSelection);
    dialogUpdateUi();
}

void ToolPopup::showEvent(QShowEvent*)
{
    emit visibleChanged(true);
}

void ToolPopup::hideEvent(QHideEvent*)
{
    emit visibleChanged(false);
}

// A press on the tool closes the popup; passed on, it would open it again.
void ToolPopup::mousePressEvent(QMouseEvent* event)
{
    if (m_tool && m_tool->rect().contains(m_tool->mapFromGlobal(event->globalPosition().toPoint())))
        setAttribute(Qt::WA_NoMouseReplay);
    QDialog::mousePressEvent(event);
}
