// The requests of remote control. Each is one row of a table, with a function that reads the fields of its
// data, acts, and returns the response. To add one, write the function in SceneRequests.cpp or
// InputRequests.cpp, declare it below, and add its row in RemoteRequests.cpp. The test remote-control fails
// for a request that `drive` in its remote-client.js does not make.
#pragma once
#include "Doldraven/Manager/Remote/RemoteProtocol.h"
#include <QJsonArray>
#include <QStringList>

class IRemoteStudio;
class WebsocketManager;

namespace RemoteRequests {

// What a request works with.
struct Context {
    const QJsonObject& data;
    IRemoteStudio& studio;
    WebsocketManager& manager;
    const RemoteReply& reply;
};

QStringList names();
void run(const QString& name, const Context& context);

// The functions below throw the response when a field is missing or names nothing.

QString requireText(const QJsonObject& data, const char* field);
bool requireBool(const QJsonObject& data, const char* field);
double requireNumber(const QJsonObject& data, const char* field);
QJsonObject requireObject(const QJsonObject& data, const char* field);
// The graph that "sceneUuid" or "sceneName" names.
QString requireScene(const QJsonObject& data);

// In strip order.
QJsonArray describeScenes();

RemoteResponse getSceneList(const Context& context);
RemoteResponse getCurrentProgramScene(const Context& context);
RemoteResponse setCurrentProgramScene(const Context& context);
RemoteResponse getCurrentPreviewScene(const Context& context);
RemoteResponse setCurrentPreviewScene(const Context& context);
RemoteResponse createScene(const Context& context);
RemoteResponse removeScene(const Context& context);

RemoteResponse getSceneItemList(const Context& context);
RemoteResponse setSceneItemEnabled(const Context& context);
RemoteResponse setSceneItemIndex(const Context& context);
RemoteResponse setSceneItemTransform(const Context& context);

RemoteResponse getInputList(const Context& context);
RemoteResponse getSupportInputList(const Context& context);
RemoteResponse createInput(const Context& context);
RemoteResponse removeInput(const Context& context);
RemoteResponse getInputVolume(const Context& context);
RemoteResponse setInputVolume(const Context& context);
RemoteResponse getInputMute(const Context& context);
RemoteResponse setInputMute(const Context& context);

RemoteResponse getSourceFilterList(const Context& context);
void setSourceFilterEnabled(const Context& context);
void setSourceFilterSettings(const Context& context);

} // namespace RemoteRequests
