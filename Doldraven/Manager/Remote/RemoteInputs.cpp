#include "Doldraven/Manager/Remote/RemoteInputs.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"

QString RemoteInput::kindOf(GRAPH_SOURCE_TYPE type)
{
    switch (type) {
    case GRAPH_SOURCE_MONITOR:
        return "monitor_capture";
    case GRAPH_SOURCE_WINDOW:
        return "window_capture";
    case GRAPH_SOURCE_IMAGE:
        return "image_source";
    case GRAPH_SOURCE_TEXT:
        return "text";
    case GRAPH_SOURCE_AUDIO_DEVICE:
    case GRAPH_SOURCE_DESKTOP_AUDIO:
        return "audio";
    case GRAPH_SOURCE_VIDEO_DEVICE:
        break;
    }
    return "video";
}

QList<RemoteInput> RemoteInput::all()
{
    QList<RemoteInput> inputs;
    const auto add = [&](const RemoteInput& input) {
        if (std::ranges::find(inputs, input.deviceId, &RemoteInput::deviceId) == inputs.end())
            inputs.append(input);
    };
    const CSceneManager* const scenes = CSceneManager::singleton();
    for (const CGraphManager* const graph : scenes->getAllGraphList()) {
        const SceneEditor scene(graph->graphId());
        for (const OrderedSourceInfo& source : scene.sources())
            if (!SceneEditor::isFillCopy(source))
                add({scene.nameOf(source), source.strDeviceId, kindOf(source.type)});
    }
    for (const AudioInputInfo& audio : scenes->getSceneList())
        add({audio.strName, audio.strDeviceId, kindOf(GRAPH_SOURCE_AUDIO_DEVICE)});
    return inputs;
}

QList<AudioEditor> RemoteInput::audioOf(const QString& deviceId)
{
    QList<AudioEditor> sources = AudioEditor::sourcesWith(deviceId);
    std::ranges::stable_partition(sources, [](const AudioEditor& source) {
        return source.graphId == CSceneManager::singleton()->getCurrenMainGraphId();
    });
    return sources;
}

QJsonObject RemoteInput::identify(const QString& name, const QString& deviceId)
{
    return {{"inputName", name}, {"inputUuid", deviceId}, {"inputId", deviceId}};
}

QJsonObject RemoteInput::toJson() const
{
    QJsonObject json = identify(name, deviceId);
    json["inputKind"] = kind;
    json["unversionedInputKind"] = kind;
    return json;
}
