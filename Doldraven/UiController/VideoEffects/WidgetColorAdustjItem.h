// A row of the background removal dialog: the plug-in's name and an eye that switches its effect on and off.
#pragma once
#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"

class QCheckBox;

class WidgetColorAdustjItem : public WidgetEffectFunctionItem {
    Q_OBJECT
public:
    explicit WidgetColorAdustjItem(IPluginInterface& plugin, QWidget* parent = nullptr);

    void refresh() override { updateShowHideState(); }

private:
    void updateShowHideState();

    QCheckBox* m_hide; // checked while the effect is off
};
