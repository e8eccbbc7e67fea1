#include "ui/widgets/IconButton.h"
#include "ui/Look.h"
#include "ui/Texts.h"

QPushButton* iconButton(const QString& objectName, const QString& cssClass, const QString& toolTipId,
                        const QString& icon)
{
    auto* button = new QPushButton;
    button->setObjectName(objectName);
    button->setFixedSize(32, 32);
    button->setFocusPolicy(Qt::TabFocus);
    button->setAutoDefault(false);
    if (!icon.isEmpty()) {
        button->setIcon(Look::icon(icon));
        button->setIconSize({20, 20});
    }
    Look::setClass(button, cssClass);
    Texts::bindToolTip(button, toolTipId);
    return button;
}
