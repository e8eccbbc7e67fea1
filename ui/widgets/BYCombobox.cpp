#include "ui/widgets/BYCombobox.h"
#include "ui/PopupFixers.h"
#include <QAbstractItemView>
#include <QStyledItemDelegate>
#include <QWheelEvent>

BYCombobox::BYCombobox(QWidget* parent) : QComboBox(parent)
{
    // The default delegate ignores the style sheet's rules for items.
    setItemDelegate(new QStyledItemDelegate(this));
    view()->parentWidget()->installEventFilter(new CbbPosFixerEventFilter(this));
}

void BYCombobox::wheelEvent(QWheelEvent* event)
{
    event->ignore();
}
