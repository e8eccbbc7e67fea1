#include "Doldraven/UiController/VideoEffects/WidgetColorAdustjItem.h"
#include "Doldraven/Interface/IPluginInterface.h"
#include "ui/Build.h"
#include <QCheckBox>

WidgetColorAdustjItem::WidgetColorAdustjItem(IPluginInterface& plugin, QWidget* parent)
    : WidgetEffectFunctionItem(plugin, parent)
{
    setObjectName("WidgetColorAdustjItem");
    m_hide = Build::add<QCheckBox>(static_cast<QBoxLayout*>(layout()), "btnShowHide", "showHideIcon");
    m_hide->setFixedSize(20, 20);
    m_hide->setFocusPolicy(Qt::NoFocus);
    connect(m_hide, &QCheckBox::clicked, this, [&plugin](bool hide) { plugin.setOnOff(!hide); });
    connect(&plugin, &IPluginInterface::onStateChanged, this, &WidgetColorAdustjItem::updateShowHideState);
}

void WidgetColorAdustjItem::updateShowHideState()
{
    m_hide->setChecked(!plugin().getOnOff());
}
