#include "Doldraven/UiController/Preview/WidgetSceneAddBtn.h"
#include "Doldraven/UiController/Preview/WidgetSceneItem.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QPushButton>

WidgetSceneAddBtn::WidgetSceneAddBtn(QWidget* parent) : QWidget(parent)
{
    setObjectName("WidgetSceneAddBtn");
    setBaseSize(WidgetSceneItem::itemSize);
    setFixedSize(WidgetSceneItem::itemSize);

    auto* button = new QPushButton(this);
    button->setObjectName("btnAddScene");
    button->setFocusPolicy(Qt::TabFocus);
    button->setGeometry(WidgetSceneItem::thumbnailRect);
    Look::setClass(button, "addSceneBtn");
    Texts::bindToolTip(button, "LAB_ADD_SCENE");
    connect(button, &QPushButton::clicked, this, &WidgetSceneAddBtn::addBtnClick);
}

QSize WidgetSceneAddBtn::sizeHint() const
{
    return WidgetSceneItem::itemSize;
}
