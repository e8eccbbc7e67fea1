#include "Doldraven/UiController/VideoEffects/DialogVideoEffectEdit.h"
#include "Doldraven/Manager/Audio/AudioEndpoint.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Editors/AudioEditor.h"
#include "Doldraven/Manager/Graph/InheritedSettings.h"
#include "Doldraven/UiController/Effects/Source/WidgetDeviceSetting.h"
#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"
#include "Doldraven/UiController/VideoEffects/VideoPluginCoordinator.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"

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

void DialogVideoEffectEdit::showEvent(QShowEvent* event)
{
    CameraEffectDialog::showEvent(event);
    if (!m_firstDeviceId.isEmpty()) return;
    m_firstDeviceId = deviceId();
    const DeviceSettingController& stored = scene().settings(m_firstDeviceId);
    if (stored.getAddAudio()) m_pairedAudioId = stored.getAddAudioId();
}

void DialogVideoEffectEdit::done(int result)
{
    exchangePairedAudio();
    CameraEffectDialog::done(result);
}

// The source may have got another camera meanwhile, whose own audio then takes the place of the old one's.
void DialogVideoEffectEdit::exchangePairedAudio()
{
    const CSceneManager* const scenes = CSceneManager::singleton();
    CGraphManager* const graph = scenes->getAudioGraph(scene().graphId());
    const QString audioId = std::exchange(m_pairedAudioId, {});
    if (audioId.isEmpty() || !graph || !scene().find(deviceId()) ||
        scenes->isVideoDeviceInHorizontalOrVerticalGraph(m_firstDeviceId))
        return;
    const InheritedSettings inherited(AudioEditor{graph->graphId(), audioId}.settings());
    graph->removeAudioDeviceFromGraph(audioId, true);
    if (!CSceneManager::singleton()->addPairedAudio(scene().graphId(), deviceId())) return;
    AudioEndpoint::of(scene().settings(deviceId()).getAddAudioId()).inherit(graph->graphId(), inherited);
}
