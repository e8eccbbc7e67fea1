#include "plugins/frame/SourceBinding.h"
#include "ui/AutoLogger.h"
#include <QCoreApplication>
#include <QPointer>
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

QvxResult editAudioOf(const QvxSourceController* controller,
                      const std::function<void(SourceBinding::AudioParam&)>& edit)
{
    if (const auto* microphone = dynamic_cast<const QvxAudioSourceController*>(controller))
        return readEditWrite(*microphone, edit);
    if (const auto* desktop = dynamic_cast<const QvxDesktopAudioSourceController*>(controller))
        return readEditWrite(*desktop, edit);
    return controller ? NOT_SUPPORTED : UNKNOWN_SOURCE_ID;
}

bool post(const SourceBinding& source, std::function<QvxResult(Graph::QvxGraph&)> job,
          SourceBinding::Done done)
{
    const auto target = source.graph.lock();
    if (!target || source.sourceId < 0) return false;
    target->post([job = std::move(job), done = std::move(done), id = source.sourceId](Graph::QvxGraph& api) {
        const QvxResult result = job(api);
        if (result != SUCCESS)
            UI_LOG(Error) << "Cannot change the effects of source" << id << ", result =" << result;
        if (done) done(result);
    });
    return true;
}

// Calls `job` with the source's controller, which is null when the source is gone.
bool post(const SourceBinding& source, std::function<QvxResult(const QvxSourceController*)> job,
          SourceBinding::Done done)
{
    return post(
        source,
        [job = std::move(job), id = source.sourceId](Graph::QvxGraph& api) {
            return job(api.getSourceController(id));
        },
        std::move(done));
}

SourceBinding::Done onGuiThread(QObject* context, SourceBinding::Done done)
{
    return [context = QPointer(context), done = std::move(done)](QvxResult result) {
        QMetaObject::invokeMethod(
            QCoreApplication::instance(),
            [context, done, result] {
                if (context) done(result);
            },
            Qt::QueuedConnection);
    };
}

auto videoJob(std::function<QvxResult(const QvxVideoSourceController&)> call)
{
    return [call = std::move(call)](const QvxSourceController* controller) {
        const auto* const video = dynamic_cast<const QvxVideoSourceController*>(controller);
        if (video) return call(*video);
        return controller ? NOT_SUPPORTED : UNKNOWN_SOURCE_ID;
    };
}

auto videoEdit(std::function<void(SourceBinding::VideoParam&)> edit)
{
    return videoJob([edit = std::move(edit)](const QvxVideoSourceController& controller) {
        SourceBinding::VideoParam before;
        if (const QvxResult result = controller.getVideoProcessorParam(before); result != SUCCESS)
            return result;
        SourceBinding::VideoParam after = before;
        edit(after);
        const QvxResult result = controller.setVideoProcessorParam(after);
        if (result != SUCCESS) std::ignore = controller.setVideoProcessorParam(before);
        return result;
    });
}

} // namespace

std::optional<SettingsGroup> SourceBinding::settings(const char* kind) const
{
    if (deviceId.isEmpty() || root.isEmpty()) return std::nullopt;
    const auto record =
        SettingsGroup(root.toStdString()).group(sub.toStdString()).group(kind).child(deviceId);
    return record.contains("SceneChildType") ? std::optional(record) : std::nullopt; // every source has one
}

bool SourceBinding::editAudio(std::function<void(AudioParam&)> edit) const
{
    return post(*this,
                [edit = std::move(edit)](const QvxSourceController* controller) {
                    return editAudioOf(controller, edit);
                },
                {});
}

bool SourceBinding::editVideo(std::function<void(VideoParam&)> edit) const
{
    return post(*this, videoEdit(std::move(edit)), {});
}

bool SourceBinding::editVideo(std::function<void(VideoParam&)> edit, QObject* context, Done done) const
{
    return post(*this, videoEdit(std::move(edit)), onGuiThread(context, std::move(done)));
}

bool SourceBinding::callVideo(std::function<QvxResult(const VideoController&)> call, QObject* context,
                              Done done) const
{
    return post(*this, videoJob(std::move(call)), onGuiThread(context, std::move(done)));
}

bool SourceBinding::callGraph(std::function<QvxResult(Graph::QvxGraph&)> call, QObject* context,
                              Done done) const
{
    return post(*this, std::move(call), onGuiThread(context, std::move(done)));
}
