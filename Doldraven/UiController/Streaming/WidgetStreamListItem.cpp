#include "Doldraven/UiController/Streaming/WidgetStreamListItem.h"

#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/widgets/ElidedLabel.h"
#include <QPushButton>

WidgetStreamListItem::WidgetStreamListItem(const QString& id, const QString& channel) : m_strId(id)
{
    Look::setClass(this, "checkTickIcon");
    QBoxLayout* row = Build::row(this, {52, 0, 4, 0}, 8);
    auto* name = new ElidedLabel("label", "rowName");
    name->setFullText(channel);
    name->setAttribute(Qt::WA_TransparentForMouseEvents);
    row->addWidget(name, 1);

    m_buttons = Build::add<QWidget>(row, "buttons");
    QBoxLayout* buttons = Build::row(m_buttons);
    QPushButton* edit = Build::iconButton("btnEdit", "btn_Edit", "LAB_EDIT_SOURCE");
    QPushButton* remove = Build::iconButton("btnDelete", "btn_Delete", "LAB_DELETE");
    buttons->addWidget(edit);
    buttons->addWidget(remove);
    m_buttons->hide();
    connect(edit, &QPushButton::clicked, this, [this] { emit onEditClick(m_strId); });
    connect(remove, &QPushButton::clicked, this, [this] { emit onDeleteClick(m_strId); });
}

void WidgetStreamListItem::enterEvent(QEnterEvent* event)
{
    m_buttons->show();
    QRadioButton::enterEvent(event);
}

void WidgetStreamListItem::leaveEvent(QEvent* event)
{
    m_buttons->hide();
    QRadioButton::leaveEvent(event);
}
