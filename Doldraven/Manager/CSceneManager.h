// Starts the SDK and owns every graph: the scenes with their portrait twins, the program outputs and the
// default audio graph. It knows which scene is on air (the main graph), which is being edited and which
// source is selected, and its signals keep the panels up to date. One per process, on the GUI thread.
//
//     scenes->startDefaultAudioGraph(&code);          // after DeviceManager::finishInit
//     scenes->startMainGraph(preview, 1920, 1080, 60, 2);
//     scenes->addGraph(id);                           // then create, fill and run getGraph(id)
//     scenes->setCurrentGraph(id, nullptr, false);    // on air: previews and running outputs follow
//     ...
//     scenes->shutdown();
//
// This class only forwards; each section names the class that does the work. Keep graph ids, not
// CGraphManager pointers.
#pragma once
#include "Doldraven/Manager/CGraphManager.h"
#include <QObject>
#include <functional>
#include <memory>

class CardRecordings;
class DeviceLights;
class EncoderProbe;
class ProgramOutput;
class SceneAudio;
class ScenePreviews;
class SceneRegistry;
class SceneSelection;
class SourceRecordings;
class VirtualDevices;
struct CaptureMode;
namespace CaptureRules {
struct Offer;
}

class CSceneManager : public QObject {
    Q_OBJECT

public:
    static constexpr int MaxScenes = 10;

    static CSceneManager* singleton();
    // Deletes all graphs, waits until their files are complete and stops the SDK. Blocks; call it last.
    void shutdown();
    // Only completes the recordings, for a process that cannot get as far as shutdown(). Blocks.
    void completeFiles();

    static QString toVerticalGraphId(const QString& id) { return GraphId::toVertical(id); }
    static QString toHorizontalGraphId(const QString& id) { return GraphId::toHorizontal(id); }
    // The volume slider's scale: 100 % is 0 dB, 0 % is -96 dB.
    static float volumePercentToDb(int percent);

    // ---- Scenes: SceneRegistry. In dual-stream mode a scene's twin is added, created, run and removed with
    // it.

    // Registers a graph manager and gives it a slot. Returns false when the id exists.
    bool addGraph(const QString& graphId);
    bool removeGraph(const QString& graphId, bool deleteStoredScene);
    bool removeAllGraph();                                 // includes the default audio graph
    CGraphManager* getGraph(const QString& graphId) const; // scenes and twins; null when unknown
    QList<CGraphManager*> getAllGraphList() const;         // scenes in their order, then twins
    QStringList getSceneOrder() const;                     // the ids of the scenes, from left to right
    // Rearranges the scenes. A load lists them before it adds them.
    void setSceneOrder(const QStringList& sceneIds);
    QString getSceneName(const QString& graphId) const; // "Scene1" to "Scene10"; empty without a slot
    QString getGraphIdBySceneName(const QString& sceneName) const;
    void setIsLoadingScene(bool loading);
    bool isLoadingScene() const { return m_loadingScene; }

    // ---- Program output: ProgramOutput

    // Sets the format of all graphs and the main preview. Returns false when already started.
    bool startMainGraph(QWidget* widget, int width, int height, float fps, int audioChannels);
    bool stopMainGraph();                                        // deletes every graph
    bool isMainGraphLocked() const { return m_mainGraphLocked; } // true inside the two above
    QSize getMainGraphSize() const;                              // -1 x -1 while stopped
    float getMainGraphFps() const;
    int getAudioChannel() const;
    // HDR recording mode takes effect with the next startMainGraph(), and never in dual-stream mode.
    void setHdrPreview(bool on) { m_hdrPreview = on; }
    bool isHdrPreview() const { return m_hdrPreview; }
    bool isMainGraphHdr() const;

    // Puts a running scene on air and, unless scenes are being loaded, makes it the edited scene.
    // `extraPreview` shows it as well. With `loading`, the default audio graph is not connected to the scene.
    bool setCurrentGraph(const QString& graphId, QWidget* extraPreview = nullptr, bool loading = false);
    QString getCurrenMainGraphId() const;
    CGraphManager* getMainGraph() const;
    CGraphManager* getMainGraphVertical() const;

    // The managers exist from startMainGraph() on (the portrait one in dual-stream mode only).
    CGraphManager* getOutputGraph() const;
    CGraphManager* getOutputGraphVertical() const;
    // Returns the output graph running, with the scene on air and the default audio graph connected;
    // creates it when needed. Null on failure. Call its deleteGraph() when its last output has stopped.
    CGraphManager* runOutputGraph(bool vertical = false);
    // Feeds the output graphs from the scene on air; does nothing for those that already show it.
    bool relinkOutputGraphSource();
    // Whether recordings and snapshots include the portrait twin in dual-stream mode. No setting turns it
    // off.
    bool getIsRecordVertical() const { return true; }

    // Writes a PNG file on a worker; snapshotFinished() follows when this returns true.
    bool takeGraphSnapShot(const QString& graphId, const QString& path);

    // ---- Cameras and capture cards: CameraHub. None of these waits for a device.

    // Whether the device records by itself, and removing its sources from these graphs would end that.
    bool endsDeviceRecording(const QString& deviceId, const QStringList& graphIds) const;
    int getVideoSourceIdByDeviceId(const QString& deviceId) const; // in the edited scene; -1 when absent
    SourceFpsInfo getSourceFpsInfo(const QString& deviceId) const;
    // Opens the device again with the format, size and rate that are now stored for its main source.
    void onPluginNeedRebuild(const QString& deviceId);
    // The modes that the user may choose for a device now, whether a scene shows it or not. Without `wanted`
    // the current mode is chosen.
    CaptureRules::Offer captureOffer(const QString& deviceId, const CaptureMode* wanted = nullptr) const;
    // Opens the device in another mode, for all scenes that show it. Their sources keep everything but their
    // source id. A format of -1 keeps the current one. Returns false if no scene shows the device.
    bool setCaptureMode(const QString& deviceId, const CaptureMode& mode);
    // Reports the devices that did not come back from a mode switch as occupied.
    void checkDeviceIsOccupied();
    // Name to device id of the cameras that another program holds; each is returned once.
    QMap<QString, QString> takeOccupiedDevices();

    // ---- Lights: DeviceLights. Of every device in a scene, and of those that are added later.
    void setAllDeviceLed(int led);
    void setAllDeviceLedPattern(int pattern);

    // ---- Recording on a device's SD card: CardRecordings. An empty `deviceId` means every such device in a
    // scene. `remainTimes` receives seconds by device id. These return false when there is no scene.
    bool checkOutputGraphDeviceStatus(DeviceRecordStatus& status, QMap<QString, int>& remainTimes,
                                      const QString& deviceId = {},
                                      const QString& excludeDeviceId = {}) const;
    // DeviceController::deviceRecordStateChange() follows for each device that obeys.
    bool startOutputGraphDeviceRecord(bool start, const QString& deviceId = {});
    // Opens the devices again whose recorder was set to another codec or quality since they were opened.
    void checkDeviceRecordFormatChanged();

    // ---- Source ("VRR") recording, one device by itself, into a file of its own: SourceRecordings
    bool checkOutputGraphVrrDeviceStatus(VrrRecordStatus& status, QMap<QString, int>& remainTimes,
                                         const QString& deviceId = {},
                                         const QString& excludeDeviceId = {}) const;
    bool getOutputGraphVrrDeviceResolutionFps(const QString& deviceId, QSize& resolution,
                                              QSize& frameRate) const;
    // `done` is called later with 0, an OutputResult::Code, or -2000 when a source failed to start or stop.
    // Stopping ignores the four format arguments.
    void startOutputGraphVrrDeviceRecord(bool start, const QString& deviceId, QSize resolution,
                                         QSize frameRate, int audioChannels, bool vrr,
                                         std::function<void(int code)> done = {});
    const SourceRecordings& sourceRecordings() const { return *m_sourceRecordings; } // for its signals

    // The SD or source recording of one device; deviceRecordingChanged() announces a start or an end.
    DeviceRecordState getDeviceRecordState(const QString& deviceId) const;
    bool isAnyDeviceRecording() const;

    // ---- Encoders: EncoderProbe

    // Runs once, on a worker; emitUpdateEncoderFinished() follows. All flags are false until then.
    void probeVideoEncoders();
    VideoEncoderSupport videoEncoderSupport() const;
    bool isHdrRecordSupported() const { return videoEncoderSupport().tenBit; }

    // The camera and microphone that other programs see. Once created they follow the program.
    VirtualDevices& virtualDevices() { return *m_virtualDevices; }

    // ---- Default audio graph: ProgramOutput

    // `*result` receives the code of CGraphManager::createDefaultMicGraph().
    bool startDefaultAudioGraph(int* result);
    bool stopDefaultAudioGraph();
    CGraphManager* getDefaultMicGraph() const;

    // ---- Audio across graphs: SceneAudio

    // The graph that holds the audio sources of `graphId`: the default audio graph or a landscape scene.
    CGraphManager* getAudioGraph(const QString& graphId) const;
    // Finds the audio input of a camera. Returns true when there is one that neither the default audio graph
    // nor the edited scene uses; the two ids are filled in either way.
    bool findPairAudioDevice(const QString& videoDeviceId, QString& containerId, QString& pairAudioId) const;
    // Adds that input to the scene and notes it in the camera's settings. Returns false when there is none or
    // when the scene or the default audio graph has it.
    bool addPairedAudio(const QString& graphId, const QString& videoDeviceId);
    // The input that the scene has because of this camera; empty when there is none.
    QString pairedAudio(const QString& graphId, const QString& videoDeviceId) const;
    // Call this after a camera has left a graph, with what pairedAudio() returned before. Removes the input
    // unless the other half of the scene still shows the camera, or gives its place to that of the successor.
    void releasePairedAudio(const QString& graphId, const QString& videoDeviceId, const QString& pairAudioId,
                            const QString& successorId = {});
    // Emits emitUpdateDevPairAudioInfo() again when the graph holds that input.
    void forceUpdatePairAudioInfo(const QString& graphId, const QString& pairAudioId);
    bool hasUnusedAudioSinkDevice() const; // whether the default speaker can be added
    // Only the edited scene and the default audio graph are monitored. Scene switches call this themselves.
    bool updateAllGraphAudioStatus();
    bool stopMonitorAllGraph();
    void rebuildAudioDeviceForNoiseNotify();
    void setAudioDeviceNoiseRemoval(bool inDefaultMicGraph, const QString& graphId, const QString& deviceId,
                                    bool enable);

    QList<AudioInputInfo> getSceneList() const; // the audio sources of all graphs
    QStringList getAudioDeviceListForWebSocket(const QString& deviceId) const; // the graphs that hold it
    // Prefers the edited scene, then the default audio graph.
    bool findAudioDeviceByNameForWebSocket(const QString& name, QString& deviceId, QString& graphId) const;
    bool getAudioLevelAndMuteForWebSocket(const QString& deviceId, const QString& graphId, int& level,
                                          bool& mute) const;
    QString getAudioSourceDisplayName(const QString& deviceId, const QString& graphId) const;

    // ---- Previews: ScenePreviews. The SDK draws into the native window of each widget; the widgets are
    // borrowed.

    void setMainGraphWidgetVertical(QWidget* widget);
    // Director mode shows the edited ("previous") scene in a preview of its own.
    bool startPrviousGraph(QWidget* widget);
    bool stopPreviousGraph();
    bool setCurrentPreviousGraph(const QString& graphId);
    // The detached preview window.
    bool setPreviewWindowGraph(QWidget* widget, const QString& graphId);
    void removePreviewWindowGraph(bool forget);

    // ---- Edited scene and selection: SceneSelection

    QString getCurrentGraph() const; // the edited scene's id, or its twin's while that is being edited
    CGraphManager* getPreviousGraph() const; // the edited landscape scene
    QString getPreviousGraphHorizontalId() const;
    QString getCurrentAudioGraphId() const { return getPreviousGraphHorizontalId(); }
    void setSourceControlVertical(bool vertical);
    bool isSourceControlVertical() const;

    int setCurrentVideoSourceId(int sourceId); // -1 selects nothing; returns 1
    bool setCurrentVideoDeviceId(const QString& deviceId);
    void storeCurrentVideoSourceId(int sourceId); // without a signal
    int getCurrentVideoSourceId() const;
    QString getCurrentVideoDeviceId() const;
    bool setCurrentAudioSourceId(int sourceId, bool inDefaultMicGraph);
    int getCurrentAudioSourceId() const;

public slots:
    // Suspends (false) or resumes the previews of the main window, for example while it is minimized.
    // Scene switches in between take effect on resume. Thumbnails: CGraphManager::setThumbnailEnabled().
    void forceAddRemoveMainGraphPreview(bool add);
    void emitUpdateVideoDeviceList() { emit updateVideoDeviceList(false); }

signals:
    void sceneOrderChanged();  // also when a scene was added or removed
    void currentGraphChange(); // another scene is being edited
    void currentSelectVideoSourceChange();
    void currentSelectAudioSourceChange();
    void sourceControlGraphChanged(bool vertical);
    void sourcePreviewRectChange(); // emitted by whoever moves or resizes a source
    void showEditWindow(const QString& deviceId, bool forceDeNoise = false); // emitted by the add dialog
    void updateVideoDeviceList(bool needDisableVtuber = false);
    void updateAudioDeviceList(bool isDefault);
    void audioSourceAdded(int sourceId, const QString& graphId, bool isDefault); // microphones only
    // A microphone of the default audio graph or the edited scene was opened or removed, or its card changed
    // to or from Dolby. Cameras find theirs by the container id. `channels` is -1 when it does not work.
    void emitUpdateDevPairAudioInfo(const QString& containerId, const QString& audioDeviceId, bool insert,
                                    int channels, int sampleRate);
    // One of the maker's microphones hears steady noise, and the user allows the notice.
    void showNoiseDetectMsgEvent(const QString& deviceId, const QString& graphId);
    void askApShowErrorMessage(int errorCode);           // -44: Dolby audio arrives but cannot be decoded
    void graphStateChange(GRAPH_STATE state);            // of any scene
    void closeNeedInsertMicMsg(const QString& deviceId); // the missing microphone has arrived
    void snapshotFinished(const QString& path, bool success);

    // Cameras and capture cards
    // A device was opened in that graph. What is posted to the graph now is done before a scene shows it.
    void videoSourceAdded(int sourceId, const QString& graphId, const QString& deviceId, QSize size);
    void notifyDeviceOccupied();       // see takeOccupiedDevices()
    void needUpdateVideoFormatTable(); // a card's input signal has changed
    // A capture card's measured frame rate, with two decimals, and whether its input is HDR.
    void emitDevUvcOutChanged(const QString& deviceId, const QString& fps, bool hdr);
    void updatePluginSourceState(const QString& graphId, const QString& deviceId, bool hdr);
    // Also when the recording ends because its device was removed, unplugged or opened again.
    void deviceVrrRecordStateChange(const QString& graphId, const QString& deviceId, bool recording);
    void deviceRecordingChanged(); // an SD or source recording began or ended, or a card changed
    void emitSourceRecordFpsTooLow();
    void emitUpdateEncoderFinished();

private:
    CSceneManager();
    ~CSceneManager() override;
    void connectGraph(CGraphManager* graph);
    void connectCameras();
    void onSceneStateChanged(CGraphManager* scene, GRAPH_STATE state);

    std::unique_ptr<SceneRegistry> m_scenes;
    std::unique_ptr<SceneSelection> m_selection;
    std::unique_ptr<ScenePreviews> m_previews;
    std::unique_ptr<ProgramOutput> m_program;
    std::unique_ptr<DeviceLights> m_lights;
    std::unique_ptr<CardRecordings> m_cardRecordings;
    std::unique_ptr<SourceRecordings> m_sourceRecordings;
    std::unique_ptr<EncoderProbe> m_encoders;
    std::unique_ptr<SceneAudio> m_audio;
    std::unique_ptr<VirtualDevices> m_virtualDevices;
    bool m_loadingScene = false;
    bool m_mainGraphLocked = false;
    bool m_hdrPreview = false;
};
