// The source that a plug-in edits, and where its values are stored. A plain value.
#pragma once
#include "Doldraven/Interface/IPluginGraph.h"
#include "ui/SettingsGroup.h"
#include <optional>

namespace QVXSDK::Source::Processor {
class QvxAudioProcessorParam;
}

struct SourceBinding {
    using AudioParam = QVXSDK::Source::Processor::QvxAudioProcessorParam;

    PluginGraph graph;
    int sourceId = -1;
    QString deviceId;
    QString devicePath;
    QString root, sub; // see IPluginInterface::initSettingControllerPath()

    // The application's record of the source; `kind` is "Audio" or "Video". Nothing without a source or path.
    VC_API std::optional<SettingsGroup> settings(const char* kind) const;

    // Changes the source's audio effects with one write. `edit` runs on the graph's worker, so that a stalled
    // source cannot block the window; a failure there is logged. Returns false if the graph is gone.
    VC_API bool editAudio(std::function<void(AudioParam&)> edit) const;
};
