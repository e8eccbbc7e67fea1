#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"
#include "Doldraven/Interface/IPluginInterface.h"
#include "ui/Build.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include <QLabel>

WidgetEffectFunctionItem::WidgetEffectFunctionItem(IPluginInterface& plugin, QWidget* parent)
    : QRadioButton(parent), m_plugin(plugin)
{
    setObjectName("WidgetEffectFunctionItem");
    setFixedHeight(44);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    setFocusPolicy(Qt::TabFocus);
    Look::setClass(this, "noIndicatorRadio");

    // A label, because a button's own text cannot wrap.
    auto* label = Build::add<QLabel>(Build::row(this, {12, 0, 8, 0}), "label");
    label->setProperty("DefaultTextSize", "txt14");
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    Texts::onLanguageChange(this, [this, label] {
        label->setText(m_plugin.getName());
        setAccessibleName(label->text());
    });
}
