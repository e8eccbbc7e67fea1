// Works on the audio of all graphs together: which of them is monitored, the audio that belongs to a camera,
// and the look-ups by name for remote control. CSceneManager owns it and forwards to it.
//
// A scene keeps the audio that a camera brought along as long as one of its two halves shows the camera. What
// the user has removed does not come back.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include <QObject>
#include <memory>

class AudioNotificationClient;
class CGraphManager;
class DeviceSettingController;
class ProgramOutput;
class SceneRegistry;
class SceneSelection;

class SceneAudio : public QObject {
    Q_OBJECT

public:
    // All three must outlive this object.
    SceneAudio(const SceneRegistry& scenes, const SceneSelection& selection, const ProgramOutput& program);
    ~SceneAudio() override;
    void shutdown();
    void watch(CGraphManager* graph);

    CGraphManager* graph(const QString& graphId) const;
    QList<CGraphManager*> graphs() const; // the default audio graph, then the landscape scenes

    void updateMonitoring();
    void stopMonitoring();
    bool isDefaultSpeakerUnused() const;

    bool findPair(const QString& videoDeviceId, QString& containerId, QString& audioId) const;
    bool addPair(const QString& graphId, const QString& videoDeviceId);
    QString pairOf(const QString& graphId, const QString& videoDeviceId) const;
    void releasePair(const QString& graphId, const QString& videoDeviceId, const QString& audioId,
                     const QString& successorId);
    void announcePair(const QString& graphId, const QString& audioId);
    void rebuildPair(const QString& videoDeviceId);

    QList<AudioInputInfo> inputs() const;
    std::optional<AudioInputInfo> findByName(const QString& name) const;
    QString displayName(const QString& deviceId, const QString& graphId) const;
    // Null unless the graph holds the device. An empty graph id means the default audio graph.
    const DeviceSettingController* settings(const QString& deviceId, const QString& graphId) const;

signals:
    void pairChanged(const QString& containerId, const QString& audioId, bool insert, int channels,
                     int sampleRate);
    void dolbyUnsupported(); // once per run

private:
    QList<CGraphManager*> shownGraphs() const; // the default audio graph and the edited scene
    // The landscape scene and its portrait twin, as far as they show the camera.
    QList<CGraphManager*> halvesWith(const QString& videoDeviceId, const QString& graphId) const;
    void onDolbySourceChange(const QString& videoDeviceId, const QString& containerId, bool dolby);
    void reportUndecodable();

    const SceneRegistry& m_scenes;
    const SceneSelection& m_selection;
    const ProgramOutput& m_program;
    std::unique_ptr<AudioNotificationClient> m_outputFormats;
    bool m_dolbyFailureReported = false;
};
