#include "Doldraven/Manager/Remote/RemoteRequests.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Remote/IRemoteStudio.h"
#include "Doldraven/Util/Tool.h"
#include "ui/Texts.h"

namespace RemoteRequests {
namespace {

RemoteResponse getVersion(const Context&)
{
    return QJsonObject{{"obsVersion", Tool::programVersion()},
                       {"obsWebSocketVersion", RemoteProtocol::version},
                       {"rpcVersion", RemoteProtocol::rpcVersion},
                       {"availableRequests", QJsonArray::fromStringList(names())},
                       {"supportedImageFormats", QJsonArray()},
                       {"platform", QSysInfo::kernelType()},
                       {"platformDescription", QSysInfo::prettyProductName()}};
}

RemoteResponse isRunning(const Context&)
{
    return QJsonObject{{"isRunning", true}};
}

RemoteResponse isVireocast(const Context&)
{
    return QJsonObject{{"isVireocast", true}};
}

RemoteResponse openAp(const Context& context)
{
    context.studio.openFromWebSocket();
    return {};
}

RemoteResponse closeAp(const Context& context)
{
    context.studio.closeFromWebSocket();
    return {};
}

// Outputs

QJsonObject describe(const RemoteOutputStatus& status)
{
    const QString milliseconds = QString::asprintf(".%03d", int(status.elapsedMs % 1000));
    return {{"outputActive", status.active},
            {"outputDuration", status.elapsedMs},
            {"outputTimecode", clockText(status.elapsedMs / 1000) + milliseconds}};
}

RemoteResponse getStreamStatus(const Context& context)
{
    const RemoteOutputStatus status = context.studio.streamStatus();
    QJsonObject data = describe(status);
    data["outputReconnecting"] = status.reconnecting;
    return data;
}

RemoteResponse getRecordStatus(const Context& context)
{
    const RemoteOutputStatus status = context.studio.recordStatus();
    QJsonObject data = describe(status);
    data["outputPaused"] = status.paused;
    return data;
}

using OutputAction = void (IRemoteStudio::*)(const IRemoteStudio::Done& done);

template <OutputAction action>
void control(const Context& context, const char* failure)
{
    (context.studio.*action)([reply = context.reply, failure](bool success) {
        reply(success ? RemoteResponse() : RemoteResponse(RemoteResponse::InvalidField, failure));
    });
}

void startStream(const Context& context)
{
    control<&IRemoteStudio::startStreamFromWebSocket>(context, "already streaming or invalid profile/url");
}

void stopStream(const Context& context)
{
    control<&IRemoteStudio::stopStreamFromWebSocket>(context, "stop stream failed");
}

void startRecord(const Context& context)
{
    control<&IRemoteStudio::startRecordFromWebSocket>(context, "already recording or path/setup failed");
}

void stopRecord(const Context& context)
{
    IRemoteStudio* const studio = &context.studio;
    const bool hasFile = studio->recordStatus().active;
    studio->stopRecordFromWebSocket([reply = context.reply, studio, hasFile](bool success) {
        if (!success) return reply({RemoteResponse::InvalidField, "stop record failed"});
        reply(hasFile ? RemoteResponse({{"outputPath", studio->recordStatus().path}}) : RemoteResponse());
    });
}

void pauseRecord(const Context& context)
{
    control<&IRemoteStudio::pauseRecordFromWebSocket>(context, "not recording or pause failed");
}

void resumeRecord(const Context& context)
{
    control<&IRemoteStudio::resumeRecordFromWebSocket>(context, "not paused or resume failed");
}

// The table

template <RemoteResponse (*answer)(const Context&)>
void replyWith(const Context& context)
{
    context.reply(answer(context));
}

struct Row {
    const char* name;
    void (*run)(const Context&);
    bool needsScenes = true; // refused while the scenes are loading
};

constexpr Row rows[] = {
    {"GetVersion", replyWith<getVersion>, false},
    {"IsRunning", replyWith<isRunning>, false},
    {"IsVireocast", replyWith<isVireocast>, false},
    {"OpenAp", replyWith<openAp>, false},
    {"CloseAp", replyWith<closeAp>, false},

    {"StartStream", startStream},
    {"StopStream", stopStream},
    {"GetStreamStatus", replyWith<getStreamStatus>},
    {"StartRecord", startRecord},
    {"StopRecord", stopRecord},
    {"PauseRecord", pauseRecord},
    {"ResumeRecord", resumeRecord},
    {"GetRecordStatus", replyWith<getRecordStatus>},

    {"GetSceneList", replyWith<getSceneList>},
    {"GetCurrentProgramScene", replyWith<getCurrentProgramScene>},
    {"SetCurrentProgramScene", replyWith<setCurrentProgramScene>},
    {"GetCurrentPreviewScene", replyWith<getCurrentPreviewScene>},
    {"SetCurrentPreviewScene", replyWith<setCurrentPreviewScene>},
    {"CreateScene", replyWith<createScene>},
    {"RemoveScene", replyWith<removeScene>},

    {"GetSceneItemList", replyWith<getSceneItemList>},
    {"SetSceneItemEnabled", replyWith<setSceneItemEnabled>},
    {"SetSceneItemIndex", replyWith<setSceneItemIndex>},
    {"SetSceneItemTransform", replyWith<setSceneItemTransform>},

    {"GetInputList", replyWith<getInputList>},
    {"GetSupportInputList", replyWith<getSupportInputList>},
    {"CreateInput", replyWith<createInput>},
    {"RemoveInput", replyWith<removeInput>},
    {"GetInputVolume", replyWith<getInputVolume>},
    {"SetInputVolume", replyWith<setInputVolume>},
    {"GetInputMute", replyWith<getInputMute>},
    {"SetInputMute", replyWith<setInputMute>},

    {"GetSourceFilterList", replyWith<getSourceFilterList>},
    {"SetSourceFilterEnabled", setSourceFilterEnabled},
    {"SetSourceFilterSettings", setSourceFilterSettings},
};

} // namespace

QStringList names()
{
    QStringList names;
    for (const Row& row : rows) names << row.name;
    return names;
}

void run(const QString& name, const Context& context)
{
    const auto row = std::ranges::find_if(rows, [&](const Row& row) { return name == row.name; });
    if (row == std::end(rows)) return context.reply({RemoteResponse::UnknownRequest, "Unknown request"});
    if (row->needsScenes && !context.studio.areScenesLoaded())
        return context.reply({RemoteResponse::NotReady, "The scenes are loading"});
    try {
        row->run(context);
    } catch (const RemoteResponse& failure) {
        context.reply(failure);
    }
}

// Fields

static QJsonValue require(const QJsonObject& data, const char* field, QJsonValue::Type type)
{
    const QJsonValue value = data[field];
    if (value.isUndefined()) throw RemoteResponse(RemoteResponse::MissingField, field);
    if (value.type() != type) throw RemoteResponse(RemoteResponse::InvalidField, field);
    return value;
}

QString requireText(const QJsonObject& data, const char* field)
{
    return require(data, field, QJsonValue::String).toString();
}

bool requireBool(const QJsonObject& data, const char* field)
{
    return require(data, field, QJsonValue::Bool).toBool();
}

double requireNumber(const QJsonObject& data, const char* field)
{
    return require(data, field, QJsonValue::Double).toDouble();
}

QJsonObject requireObject(const QJsonObject& data, const char* field)
{
    return require(data, field, QJsonValue::Object).toObject();
}

QString requireScene(const QJsonObject& data)
{
    const CSceneManager* const scenes = CSceneManager::singleton();
    const QString uuid = data["sceneUuid"].toString();
    const QString id = uuid.isEmpty() ? scenes->getGraphIdBySceneName(requireText(data, "sceneName")) : uuid;
    if (!scenes->getGraph(id)) throw RemoteResponse(RemoteResponse::NotFound, "scene not found");
    return id;
}

} // namespace RemoteRequests
