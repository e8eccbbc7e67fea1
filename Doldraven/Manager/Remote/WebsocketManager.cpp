#include "Doldraven/Manager/Remote/WebsocketManager.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Remote/IRemoteStudio.h"
#include "Doldraven/Manager/Remote/RemoteInputs.h"
#include "Doldraven/Manager/Remote/RemoteRequests.h"
#include "Doldraven/Manager/Remote/RemoteServer.h"
#include "Doldraven/Manager/Remote/RemoteWatch.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/AutoLogger.h"

using namespace RemoteProtocol;

namespace {

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

QString storedPassword()
{
    return settings().getWebSocketPassword().trimmed();
}

QJsonObject describeScene(const QString& sceneId, const QString& sceneName = {})
{
    const QString name = sceneName.isEmpty()
                             ? CSceneManager::singleton()->getSceneName(GraphId::toHorizontal(sceneId))
                             : sceneName;
    return {{"sceneName", name}, {"sceneUuid", sceneId}};
}

QJsonObject describeItem(const QString& graphId, const QString& deviceId, const QString& name)
{
    QJsonObject item = describeScene(graphId);
    item["sourceName"] = name;
    item["sourceUuid"] = name;
    item["sceneItemId"] = deviceId;
    return item;
}

QJsonObject describeOutput(bool active, const char* state)
{
    return {{"outputActive", active}, {"outputState", QString("OBS_WEBSOCKET_OUTPUT_%1").arg(state)}};
}

} // namespace

WebsocketManager* WebsocketManager::singleton()
{
    static WebsocketManager* const manager = new WebsocketManager;
    return manager;
}

// Nothing runs at the start, so failed starts are not reported as stops.
WebsocketManager::WebsocketManager()
    : m_states{{"StreamStateChanged", describeOutput(false, "STOPPED")},
               {"RecordStateChanged", describeOutput(false, "STOPPED")}}
{
}

WebsocketManager::~WebsocketManager() = default;

void WebsocketManager::setStudio(IRemoteStudio* studio)
{
    m_studio = studio;
    if (!studio) stop("Vireocast is closing");
}

// The server

void WebsocketManager::refreshServerForSupportedDevices()
{
    const DeviceManager* const devices = DeviceManager::singleton();
    if (!m_server) {
        ensurePassword();
        m_server = std::make_unique<RemoteServer>();
        m_watch = std::make_unique<RemoteWatch>(*this);
        connect(m_server.get(), &RemoteServer::requested, this, &WebsocketManager::messageHandlerWhenRunning);
        reloadWebSocketAuthFromSettings();
        connect(devices, &DeviceManager::deviceChange_AfterDeviceControllerInit, this,
                &WebsocketManager::refreshServerForSupportedDevices);
    }
    if (!mayListen())
        stop("No device supports remote control");
    else if (!isServerListening())
        ensureServerListeningOnPort(quint16(settings().getWebSocketPort()));
}

// A cable that comes loose must not take the controls from somebody who is on air.
bool WebsocketManager::mayListen() const
{
    return m_studio && (DeviceManager::singleton()->hasRemoteControlDevice() ||
                        (isServerListening() && m_studio->isOnAir()));
}

bool WebsocketManager::ensureServerListeningOnPort(quint16 port)
{
    if (!m_server || !mayListen()) return false;
    if (m_server->port() == port) return true;
    m_server->closeClients("WebSocket server restarting");
    const bool listening = m_server->listen(port);
    m_port = listening ? port : 0;
    if (listening)
        UI_LOG(Info) << "Remote control listens on port" << port;
    else
        UI_LOG(Error) << "Remote control cannot listen on port" << port << m_server->errorString();
    return listening;
}

bool WebsocketManager::setPort(int port)
{
    if (!m_server || quint16(port) == 0) return false;
    m_server->closeClients("WebSocket port changed");
    return ensureServerListeningOnPort(quint16(port));
}

void WebsocketManager::stop(const QString& reason)
{
    if (!m_server) return;
    m_server->closeClients(reason);
    m_server->stopListening();
}

bool WebsocketManager::isServerListening() const
{
    return m_server && m_server->port() != 0;
}

int WebsocketManager::listeningPort() const
{
    return m_port;
}

void WebsocketManager::reloadWebSocketAuthFromSettings()
{
    if (!m_server) return;
    m_server->closeClients("WebSocket security settings changed");
    QString password = storedPassword();
    if (!settings().getWebSocketAuthRequired()) return m_server->setSecret({});
    // A password that cannot be read must not open the door.
    if (password.isEmpty()) password = RemoteSecret::randomText();
    m_server->setSecret(RemoteSecret(password));
}

void WebsocketManager::ensurePassword()
{
    const bool isDecided = SettingsGroup("Global").contains("WebSocketAuthRequired");
    if (!storedPassword().isEmpty() || (isDecided && !settings().getWebSocketAuthRequired())) return;
    settings().setWebSocketPassword(Admission::randomPassword());
    settings().setWebSocketAuthRequired(true);
}

void WebsocketManager::messageHandlerWhenRunning(const QString& type, const QJsonObject& data,
                                                 const RemoteReply& reply)
{
    if (m_studio) RemoteRequests::run(type, {data, *m_studio, *this, reply});
}

// Events

void WebsocketManager::send(int intent, const QString& type, const QJsonObject& data)
{
    if (m_server) m_server->broadcast(intent, type, data);
}

void WebsocketManager::sendState(int intent, const QString& type, const QJsonObject& data)
{
    if (std::exchange(m_states[type], data) != data) send(intent, type, data);
}

void WebsocketManager::emitSceneCreated(const QString& sceneId)
{
    QJsonObject scene = describeScene(sceneId);
    scene["isGroup"] = false;
    send(Scenes, "SceneCreated", scene);
    sendSceneList();
}

void WebsocketManager::emitSceneRemoved(const QString& sceneId, const QString& sceneName)
{
    QJsonObject scene = describeScene(sceneId, sceneName);
    scene["isGroup"] = false;
    send(Scenes, "SceneRemoved", scene);
    sendSceneList();
    if (m_watch) m_watch->checkLater();
}

void WebsocketManager::emitSceneListChanged()
{
    sendSceneList();
    if (m_watch) m_watch->checkLoaded();
}

void WebsocketManager::sendSceneList()
{
    if (m_studio) send(Scenes, "SceneListChanged", {{"scenes", RemoteRequests::describeScenes()}});
}

void WebsocketManager::emitCurrentProgramSceneChanged(const QString& sceneId)
{
    sendState(Scenes, "CurrentProgramSceneChanged", describeScene(sceneId));
    if (m_watch) m_watch->checkLater(); // an input can have another volume there
}

void WebsocketManager::emitCurrentPreviewSceneChanged(const QString& sceneId)
{
    sendState(Scenes, "CurrentPreviewSceneChanged", describeScene(sceneId));
}

void WebsocketManager::emitSceneItemCreated(const QString& graphId, const QString& deviceId,
                                            const QString& name, int sourceId)
{
    QJsonObject item = describeItem(graphId, deviceId, name);
    item["sceneItemIndex"] = sourceId;
    send(SceneItems, "SceneItemCreated", item);
}

void WebsocketManager::emitSceneItemRemoved(const QString& graphId, const QString& deviceId,
                                            const QString& name)
{
    send(SceneItems, "SceneItemRemoved", describeItem(graphId, deviceId, name));
}

void WebsocketManager::emitInputCreated(const QString& name, const QString& inputId, const QString& kind)
{
    QJsonObject input = RemoteInput{name, inputId.isEmpty() ? name : inputId, kind}.toJson();
    input["inputKindCaps"] = 0;
    input["inputSettings"] = QJsonObject();
    input["defaultInputSettings"] = QJsonObject();
    send(Inputs, "InputCreated", input);
}

void WebsocketManager::emitInputRemoved(const QString& name, const QString& inputId)
{
    send(Inputs, "InputRemoved", RemoteInput::identify(name, inputId));
}

void WebsocketManager::emitInputVolumeChanged(const QString& name, double volume, const QString& inputId)
{
    QJsonObject input = RemoteInput::identify(name, inputId);
    input["inputVolumeMul"] = volume;
    input["inputVolumeDb"] = CSceneManager::volumePercentToDb(qRound(volume * 100));
    send(Inputs, "InputVolumeChanged", input);
}

void WebsocketManager::emitInputMuteStateChanged(const QString& name, bool muted, const QString& inputId)
{
    QJsonObject input = RemoteInput::identify(name, inputId);
    input["inputMuted"] = muted;
    send(Inputs, "InputMuteStateChanged", input);
}

void WebsocketManager::emitStreamStateChanged(bool active)
{
    sendState(Outputs, "StreamStateChanged", describeOutput(active, active ? "STARTED" : "STOPPED"));
}

void WebsocketManager::emitRecordStateChanged(bool active, bool paused)
{
    const char* const state = !active ? "STOPPED" : paused ? "PAUSED" : "STARTED";
    sendState(Outputs, "RecordStateChanged", describeOutput(active, state));
}
