// Remote control: a server for clients of the obs-websocket protocol, such as stream decks and phones.
//
//     WebsocketManager::singleton()->setStudio(window);
//     WebsocketManager::singleton()->refreshServerForSupportedDevices();   // once the program has started
//
// It begins to listen when a device with the capability "SupportRemoteControl" is attached, and ends when
// there is none and nothing records or streams. It asks every client for the stored password unless the user
// has switched that off. One per process, on the GUI thread.
//
// This class only forwards: RemoteServer keeps the connections, RemoteRequests the requests, and RemoteWatch
// reports sources and volumes. The emit… operations send an event to all clients; those about a state drop
// repeats.
#pragma once
#include "Doldraven/Manager/Remote/RemoteProtocol.h"
#include <QMap>
#include <QObject>
#include <memory>

class IRemoteStudio;
class RemoteServer;
class RemoteWatch;

class WebsocketManager : public QObject {
    Q_OBJECT
public:
    static WebsocketManager* singleton();

    // What the requests act on. Null closes all connections.
    void setStudio(IRemoteStudio* studio);

    // Starts or stops the server as the attached devices demand. The first call creates it, and from then on
    // it follows them by itself. Call it when the last recording or stream has ended.
    void refreshServerForSupportedDevices();
    // Whether there is such a device, or the server goes on without one. The settings show its page then.
    bool mayListen() const;
    // Returns false if it may not, or when the port is taken.
    bool ensureServerListeningOnPort(quint16 port);
    // Closes all connections and listens on another port.
    bool setPort(int port);
    bool isServerListening() const;
    int listeningPort() const; // 0 when the last attempt to listen has failed
    // Closes all connections. Later ones need the password that is stored now.
    void reloadWebSocketAuthFromSettings();
    // Stores a random password, unless there is one or the user has decided to need none.
    static void ensurePassword();

    void emitSceneCreated(const QString& sceneId);
    void emitSceneRemoved(const QString& sceneId, const QString& sceneName);
    void emitSceneListChanged(); // the scenes of a profile or mode were loaded
    void emitCurrentProgramSceneChanged(const QString& sceneId);
    void emitCurrentPreviewSceneChanged(const QString& sceneId);
    void emitSceneItemCreated(const QString& graphId, const QString& deviceId, const QString& name,
                              int sourceId);
    void emitSceneItemRemoved(const QString& graphId, const QString& deviceId, const QString& name);
    void emitInputCreated(const QString& name, const QString& inputId, const QString& kind);
    void emitInputRemoved(const QString& name, const QString& inputId);
    void emitInputVolumeChanged(const QString& name, double volume, const QString& inputId);
    void emitInputMuteStateChanged(const QString& name, bool muted, const QString& inputId);
    void emitStreamStateChanged(bool active);
    void emitRecordStateChanged(bool active, bool paused);

signals:
    // Requests for the effects of a source. The receiver calls `done` once it has acted.
    void effectOnOff(const QString& effectId, const QString& graphId, const QString& deviceId, bool on,
                     const std::function<void(bool success)>& done);
    void effectUpdateSetting(const QString& effectId, const QString& graphId, const QString& deviceId,
                             const QJsonObject& settings, const std::function<void(bool success)>& done);

private:
    WebsocketManager();
    ~WebsocketManager() override;
    void messageHandlerWhenRunning(const QString& type, const QJsonObject& data, const RemoteReply& reply);
    void stop(const QString& reason);
    void send(int intent, const QString& type, const QJsonObject& data);
    void sendSceneList();
    void sendState(int intent, const QString& type, const QJsonObject& data);

    IRemoteStudio* m_studio = nullptr;
    std::unique_ptr<RemoteServer> m_server;
    std::unique_ptr<RemoteWatch> m_watch;
    int m_port = 0;
    QMap<QString, QJsonObject> m_states; // the last event of each type
};
