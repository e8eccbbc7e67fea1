#include "Doldraven/UiController/VideoEffects/DialogAiBackgroundRemove.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "Doldraven/UiController/VideoEffects/WidgetColorAdustjItem.h"

namespace {

QList<WidgetEffectFunctionItem*> createRows()
{
    QList<WidgetEffectFunctionItem*> rows;
    const auto* const coordinator = VideoPluginCoordinator::singleton();
    for (IPluginInterface* plugin : coordinator->plugins(IPluginInterface::BackgroundRemoval))
        rows << new WidgetColorAdustjItem(*plugin);
    return rows;
}

} // namespace

DialogAiBackgroundRemove::DialogAiBackgroundRemove(QWidget* parent)
    : CameraEffectDialog(createRows(), {1132, 722}, parent)
{
    setObjectName("DialogAiBackgroundRemove");
}
