#include "Doldraven/UiController/Profile/WidgetProfileItem.h"

#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QHBoxLayout>
#include <QLabel>
#include <QMenu>
#include <QPushButton>

WidgetProfileItem::WidgetProfileItem(const QString& profile, ProfileUiMode mode, QWidget* parent)
    : QWidget(parent)
{
    static const QStringList iconClasses = {"iconWide", "iconTall", "iconDual", "iconVoice"};
    auto* icon = new QLabel;
    icon->setFixedSize(20, 20);
    Look::setClass(icon, iconClasses.value(mode, iconClasses.first()));

    auto* name = new QLabel(profile);
    name->setObjectName("lbName");
    name->setTextFormat(Qt::PlainText);
    name->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    if (builtInProfileMode(profile) >= 0) Texts::bind(name, profile);

    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(12, 0, 4, 0);
    row->setSpacing(12);
    row->addWidget(icon);
    row->addWidget(name, 1);
}

QMenu* WidgetProfileItem::addMenu()
{
    QPushButton* button = Build::iconButton("btnProfileMenu", "rowMenu", "LAB_PROFILE_MENU");
    layout()->addWidget(button);

    auto* menu = new QMenu(button);
    connect(button, &QPushButton::clicked, menu,
            [button, menu] { menu->popup(button->mapToGlobal(QPoint(0, button->height()))); });
    return menu;
}
