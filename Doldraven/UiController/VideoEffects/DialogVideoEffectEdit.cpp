#include "Doldraven/UiController/VideoEffects/DialogVideoEffectEdit.h"
#include "Doldraven/UiController/Effects/Source/WidgetDeviceSetting.h"
#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"

namespace {

QList<WidgetEffectFunctionItem*> createRows(IPluginInterface& devicePage)
{
    QList<WidgetEffectFunctionItem*> rows{new WidgetEffectFunctionItem(devicePage)};
    for (IPluginInterface* plugin : VideoPluginCoordinator::singleton()->plugins(IPluginInterface::Video))
        rows << new WidgetEffectFunctionItem(*plugin);
    return rows;
}

} // namespace

DialogVideoEffectEdit::DialogVideoEffectEdit(QWidget* parent)
    : DialogVideoEffectEdit(new WidgetDeviceSetting, parent)
{
}

DialogVideoEffectEdit::DialogVideoEffectEdit(WidgetDeviceSetting* devicePage, QWidget* parent)
    : CameraEffectDialog(createRows(*devicePage), {1127, 462}, parent), m_devicePage(devicePage)
{
    setObjectName("DialogVideoEffectEdit");
    devicePage->setParent(this); // last, so that it outlives its row
}

bool DialogVideoEffectEdit::isOffered(const IPluginInterface& plugin) const
{
    return &plugin == m_devicePage || CameraEffectDialog::isOffered(plugin);
}

void DialogVideoEffectEdit::bindOwnPlugins(const EffectTarget& target)
{
    m_devicePage->setScene(scene().graphId());
    VideoPluginCoordinator::bind(*m_devicePage, target);
}

void DialogVideoEffectEdit::done(int result)
{
    m_devicePage->exchangeAudio();
    CameraEffectDialog::done(result);
}
