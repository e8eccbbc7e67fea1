#include "ui/widgets/BYCombobox.h"
#include "ui/PopupFixers.h"
#include <QAbstractItemView>

BYCombobox::BYCombobox(QWidget* parent) : QComboBox(parent)
{
    view()->parentWidget()->installEventFilter(new CbbPosFixerEventFilter(this));
}
