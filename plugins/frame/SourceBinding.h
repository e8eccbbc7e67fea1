// The source that a plug-in edits: its settings, and its effects in the SDK. A plain value.
//
// The edits run on the graph's worker, so that a stalled source cannot block the window; a failure there is
// logged. Each edit reads all effects of the source, and writes them back at once. If a video effect cannot
// be started, all stay as they were. An edit returns false if the graph is gone.
#pragma once
#include "Doldraven/Interface/IPluginGraph.h"
#include "ui/SettingsGroup.h"
#include <QObject>
#include <optional>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Source {
namespace Controller {
class QvxVideoSourceController;
}
namespace Processor {
class QvxAudioProcessorParam;
class QvxVideoProcessorParam;
} // namespace Processor
} // namespace QVXSDK::Source

struct SourceBinding : PluginSource {
    using AudioParam = QVXSDK::Source::Processor::QvxAudioProcessorParam;
    using VideoParam = QVXSDK::Source::Processor::QvxVideoProcessorParam;
    using VideoController = QVXSDK::Source::Controller::QvxVideoSourceController;
    using Done = std::function<void(QVXSDK::QvxResult)>;

    // The application's record of the source; `kind` is "Audio" or "Video". Nothing without a source or path.
    // Nothing either once the source has been removed, because a value that is stored then would bring its
    // scene back. Sources are removed on the GUI thread, so ask there and use the record at once.
    VC_API std::optional<SettingsGroup> settings(const char* kind) const;

    VC_API bool editAudio(std::function<void(AudioParam&)> edit) const;
    VC_API bool editVideo(std::function<void(VideoParam&)> edit) const;
    // `done` gets the result on the GUI thread, unless `context` was deleted in the meantime.
    VC_API bool editVideo(std::function<void(VideoParam&)> edit, QObject* context, Done done) const;
    // For everything else that a camera's controller does, such as taking a picture.
    VC_API bool callVideo(std::function<QVXSDK::QvxResult(const VideoController&)> call, QObject* context,
                          Done done) const;
    // The same for the graph around the source, such as a snapshot of the whole scene.
    VC_API bool callGraph(std::function<QVXSDK::QvxResult(IPluginGraph::QvxGraph&)> call, QObject* context,
                          Done done) const;
};
