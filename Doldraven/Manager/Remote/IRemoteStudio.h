// The interface through which remote control uses the main window, which implements it. None of these opens a
// dialog or waits. `done` is called once, maybe at once.
#pragma once
#include <QString>
#include <functional>
#include <optional>

struct RemoteOutputStatus {
    bool active = false; // also while paused
    bool paused = false;
    bool reconnecting = false; // a stream of which a server does not answer
    qint64 elapsedMs = 0;
    QString path; // of a recording
};

class IRemoteStudio {
public:
    using Done = std::function<void(bool success)>;

    virtual ~IRemoteStudio() = default;

    // The scenes must be loaded for all that follows.
    virtual bool areScenesLoaded() const = 0;

    // Something records or streams, be it the program or a single source.
    virtual bool isOnAir() const = 0;

    // A start succeeds once the output runs, a stop once its files are complete or if there is nothing to
    // stop.
    virtual void startStreamFromWebSocket(const Done& done) = 0;
    virtual void stopStreamFromWebSocket(const Done& done) = 0;
    virtual void startRecordFromWebSocket(const Done& done) = 0;
    virtual void stopRecordFromWebSocket(const Done& done) = 0;
    virtual void pauseRecordFromWebSocket(const Done& done) = 0;
    virtual void resumeRecordFromWebSocket(const Done& done) = 0;
    virtual RemoteOutputStatus streamStatus() const = 0;
    virtual RemoteOutputStatus recordStatus() const = 0; // of the last recording while none runs

    virtual bool createSceneBySceneName(const QString& sceneId) = 0;
    virtual bool removeSceneBySceneId(const QString& sceneId) = 0;
    virtual bool setCurrentSceneBySceneId(const QString& sceneId) = 0;
    // Director mode: the scene that is prepared for the next transition. Empty in other modes.
    virtual QString previewSceneId() const = 0;
    virtual bool setPreviewSceneBySceneId(const QString& sceneId) = 0;

    // Whether an effect is on; nothing if it is not offered for that source.
    virtual std::optional<bool> isEffectOn(const QString& effectId, const QString& graphId,
                                           const QString& deviceId) const = 0;

    virtual void openFromWebSocket() = 0;
    // After the response. The person at the computer is asked first if that ends a recording or stream.
    virtual void closeFromWebSocket() = 0;
};
