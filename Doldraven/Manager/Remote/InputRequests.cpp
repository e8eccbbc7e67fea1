// The requests about inputs and their effects.
#include "Doldraven/Interface/PluginIds.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Editors/AudioEditor.h"
#include "Doldraven/Manager/Editors/SceneEditor.h"
#include "Doldraven/Manager/Remote/IRemoteStudio.h"
#include "Doldraven/Manager/Remote/RemoteInputs.h"
#include "Doldraven/Manager/Remote/RemoteRequests.h"
#include "Doldraven/Manager/Remote/WebsocketManager.h"
#include "Doldraven/Manager/Virtual/VirtualDevices.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include <algorithm>
#include <cmath>

namespace RemoteRequests {
namespace {

CSceneManager& scenes()
{
    return *CSceneManager::singleton();
}

QString idIn(const QJsonObject& data)
{
    const QString uuid = data["inputUuid"].toString();
    return uuid.isEmpty() ? data["inputId"].toString() : uuid;
}

QString nameIn(const QJsonObject& data)
{
    return data["inputName"].toString();
}

RemoteInput requireInput(const QJsonObject& data, const QList<RemoteInput>& inputs)
{
    const QString id = idIn(data), name = nameIn(data);
    if (id.isEmpty() && name.isEmpty())
        throw RemoteResponse(RemoteResponse::MissingField, "inputName/inputId");
    const auto found = std::ranges::find_if(inputs, [&](const RemoteInput& input) {
        return id.isEmpty() ? input.name == name : input.deviceId == id;
    });
    if (found == inputs.end()) throw RemoteResponse(RemoteResponse::NotFound, "input not found");
    return *found;
}

// The cameras and capture cards that a scene may show.
QList<RemoteInput> attachedCameras()
{
    QList<RemoteInput> cameras;
    for (const VideoDeviceInfo& device : DeviceManager::singleton()->getSupportVideoDeviceList())
        if (!VirtualDevices::isOwnCamera(device.strName))
            cameras.append({device.strName, device.strId, RemoteInput::kindOf(GRAPH_SOURCE_VIDEO_DEVICE)});
    return cameras;
}

QJsonArray describe(const QList<RemoteInput>& inputs)
{
    QJsonArray array;
    for (const RemoteInput& input : inputs) array.append(input.toJson());
    return array;
}

// See RemoteInput::audioOf(). They are set together.
QList<AudioEditor> requireAudio(const QJsonObject& data, const char* valueField)
{
    QString id = idIn(data), graphId;
    const bool named = !id.isEmpty() || !nameIn(data).isEmpty();
    const bool valued = !valueField || !data[valueField].isUndefined();
    if (!named || !valued)
        throw RemoteResponse(RemoteResponse::MissingField,
                             valueField ? QString("inputName/inputId or %1").arg(valueField)
                                        : "inputName/inputId");
    if (id.isEmpty()) scenes().findAudioDeviceByNameForWebSocket(nameIn(data), id, graphId);
    const QList<AudioEditor> sources = RemoteInput::audioOf(id);
    if (sources.isEmpty()) throw RemoteResponse(RemoteResponse::NotFound, "audio input not found");
    return sources;
}

RemoteResponse changeAll(const QList<AudioEditor>& sources,
                         const std::function<bool(const AudioEditor&)>& change, const char* failure)
{
    bool changed = false;
    for (const AudioEditor& source : sources) changed |= change(source);
    return changed ? RemoteResponse() : RemoteResponse(RemoteResponse::InvalidField, failure);
}

} // namespace

RemoteResponse getInputList(const Context& context)
{
    QList<RemoteInput> inputs = RemoteInput::all();
    const QString kind = context.data["inputKind"].toString();
    if (!kind.isEmpty()) inputs.removeIf([&](const RemoteInput& input) { return input.kind != kind; });
    return QJsonObject{{"inputs", describe(inputs)}};
}

RemoteResponse getSupportInputList(const Context&)
{
    return QJsonObject{{"inputs", describe(attachedCameras())}};
}

RemoteResponse createInput(const Context& context)
{
    const SceneEditor scene(requireScene(context.data));
    const RemoteInput camera = requireInput(context.data, attachedCameras());
    if (scene.find(camera.deviceId)) return {RemoteResponse::AlreadyExists, "the scene has this input"};
    if (!scene.graph() || !scene.graph()->addDeviceToGraph(camera.deviceId))
        return {RemoteResponse::CreationFailed, "the input cannot be added"};
    if (!context.data["sceneItemEnabled"].toBool(true)) scene.setHidden(camera.deviceId, true);
    QJsonObject data = RemoteInput::identify(camera.name, camera.deviceId);
    data["sceneItemId"] = camera.deviceId;
    return data;
}

// From all scenes, or from the one that is named.
RemoteResponse removeInput(const Context& context)
{
    const QString id = requireInput(context.data, RemoteInput::all()).deviceId;
    const bool fromOne = context.data.contains("sceneName") || context.data.contains("sceneUuid");
    const QString onlyScene = fromOne ? requireScene(context.data) : QString();
    bool removed = false;
    for (const CGraphManager* const graph : scenes().getAllGraphList())
        if (!fromOne || graph->graphId() == onlyScene) removed |= SceneEditor(graph->graphId()).remove(id);
    for (const AudioEditor& source : AudioEditor::sourcesWith(id))
        if (!fromOne || source.graphId == onlyScene) removed |= source.remove();
    return removed ? RemoteResponse() : RemoteResponse(RemoteResponse::NotFound, "input not found");
}

RemoteResponse getInputVolume(const Context& context)
{
    const int level = requireAudio(context.data, nullptr).first().settings().getAudioLevel();
    return QJsonObject{{"inputVolumeMul", level / 100.0},
                       {"inputVolumeDb", CSceneManager::volumePercentToDb(level)}};
}

RemoteResponse setInputVolume(const Context& context)
{
    const bool inDb = context.data.contains("inputVolumeDb") && !context.data.contains("inputVolumeMul");
    const char* const field = inDb ? "inputVolumeDb" : "inputVolumeMul";
    const QList<AudioEditor> sources = requireAudio(context.data, field);
    const double volume = context.data[field].toDouble(NAN);
    if (!(volume <= (inDb ? 0 : 1)) || (!inDb && volume < 0)) return {RemoteResponse::InvalidField, field};
    const int level = inDb ? AudioRules::volumeDbToPercent(float(volume)) : int(std::lround(volume * 100));
    return changeAll(
        sources, [&](const AudioEditor& source) { return source.setLevel(level); }, "set audio level failed");
}

RemoteResponse getInputMute(const Context& context)
{
    return QJsonObject{{"inputMuted", requireAudio(context.data, nullptr).first().settings().getAudioMute()}};
}

RemoteResponse setInputMute(const Context& context)
{
    const QList<AudioEditor> sources = requireAudio(context.data, "inputMuted");
    const bool mute = requireBool(context.data, "inputMuted");
    return changeAll(
        sources, [&](const AudioEditor& source) { return source.setMute(mute); }, "set mute failed");
}

// Effects

namespace {

struct Filter {
    const char* name;
    const char* effectId;
    const char* command = nullptr; // the setting that starts something when a client sets it to true
};

constexpr Filter filters[] = {
    {"EffectBackgroundRemove", PluginId::BackgroundRemoval, "captureImage"},
    {"ColorLut", PluginId::ColorLut},
    {"EffectLongLeg", PluginId::LongLeg},
    {"ColorCorrection", PluginId::ColorCorrection},
};

struct FilteredSource {
    QString graphId;
    QString deviceId;
};

// In the scene that the client names, or else in the one that is being edited.
FilteredSource requireSource(const QJsonObject& data)
{
    const bool hasScene = data.contains("sceneName") || data.contains("sceneUuid");
    const SceneEditor scene = hasScene ? SceneEditor(requireScene(data)) : SceneEditor::current();
    const QString uuid = data["sourceUuid"].toString();
    const QString wanted = uuid.isEmpty() ? requireText(data, "sourceName") : uuid;
    for (const OrderedSourceInfo& source : scene.sources())
        if (source.strDeviceId == wanted || scene.nameOf(source) == wanted)
            return {scene.graphId(), source.strDeviceId};
    throw RemoteResponse(RemoteResponse::NotFound, "source not found");
}

QString requireEffect(const Context& context, const FilteredSource& source)
{
    const QString name = requireText(context.data, "filterName");
    for (const Filter& filter : filters)
        if (name == filter.name &&
            context.studio.isEffectOn(filter.effectId, source.graphId, source.deviceId))
            return filter.effectId;
    throw RemoteResponse(RemoteResponse::NotFound, "filter not found");
}

auto reportTo(const RemoteReply& reply)
{
    return [reply](bool success) {
        reply(success ? RemoteResponse() : RemoteResponse(RemoteResponse::ActionFailed, "the filter failed"));
    };
}

} // namespace

RemoteResponse getSourceFilterList(const Context& context)
{
    const FilteredSource source = requireSource(context.data);
    QJsonArray list;
    for (const Filter& filter : filters) {
        const auto on = context.studio.isEffectOn(filter.effectId, source.graphId, source.deviceId);
        if (!on) continue;
        QJsonObject settings;
        if (filter.command) settings[filter.command] = false;
        list.append(QJsonObject{{"filterName", filter.name},
                                {"filterKind", filter.name},
                                {"filterIndex", list.size()},
                                {"filterEnabled", *on},
                                {"filterSettings", settings}});
    }
    return QJsonObject{{"filters", list}};
}

void setSourceFilterEnabled(const Context& context)
{
    const FilteredSource source = requireSource(context.data);
    const QString effect = requireEffect(context, source);
    const bool enabled = requireBool(context.data, "filterEnabled");
    emit context.manager.effectOnOff(effect, source.graphId, source.deviceId, enabled,
                                     reportTo(context.reply));
}

void setSourceFilterSettings(const Context& context)
{
    const FilteredSource source = requireSource(context.data);
    const QString effect = requireEffect(context, source);
    emit context.manager.effectUpdateSetting(effect, source.graphId, source.deviceId,
                                             requireObject(context.data, "filterSettings"),
                                             reportTo(context.reply));
}

} // namespace RemoteRequests
