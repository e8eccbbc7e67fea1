#include "plugins/frame/SourceBinding.h"
#include "ui/AutoLogger.h"
#include <qvxsdk/qvxsdk.h>

using namespace QVXSDK;
using namespace QVXSDK::Source::Controller;

namespace {

template <class Controller>
QvxResult readEditWrite(const Controller& controller,
                        const std::function<void(SourceBinding::AudioParam&)>& edit)
{
    SourceBinding::AudioParam param;
    if (const QvxResult result = controller.getAudioProcessorParam(param); result != SUCCESS) return result;
    edit(param);
    return controller.setAudioProcessorParam(param);
}

} // namespace

std::optional<SettingsGroup> SourceBinding::settings(const char* kind) const
{
    if (deviceId.isEmpty() || root.isEmpty()) return std::nullopt;
    return SettingsGroup(root.toStdString()).group(sub.toStdString()).group(kind).child(deviceId);
}

bool SourceBinding::editAudio(std::function<void(AudioParam&)> edit) const
{
    const auto target = graph.lock();
    if (!target || sourceId < 0) return false;
    // The queue keeps the graph, and so its mutex, alive while the job runs.
    target->post([edit = std::move(edit), sourceId = sourceId,
                  &mutex = target->processorMutex()](Graph::QvxGraph& api) {
        const std::lock_guard lock(mutex);
        const QvxSourceController* const controller = api.getSourceController(sourceId);
        QvxResult result = controller ? NOT_SUPPORTED : UNKNOWN_SOURCE_ID;
        if (const auto* microphone = dynamic_cast<const QvxAudioSourceController*>(controller))
            result = readEditWrite(*microphone, edit);
        else if (const auto* desktop = dynamic_cast<const QvxDesktopAudioSourceController*>(controller))
            result = readEditWrite(*desktop, edit);
        if (result != SUCCESS)
            UI_LOG(Error) << "Cannot change the audio effects of source" << sourceId
                          << ", result =" << result;
    });
    return true;
}
