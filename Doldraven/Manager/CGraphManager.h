// The application's handle on one media graph: a scene, its portrait twin, a program output or the default
// audio graph. CSceneManager creates and owns all of them; they live on the GUI thread, and no operation
// waits for a slow SDK call.
//
//     graph->createGraph(thumbnail, 1920, 1080, 60, false, 2, -1);
//     graph->runGraph(true);
//     graph->addImageToGraph(deviceId, name, path);   // or restoreNextSource(), addTextToGraph(), ...
//
// This class only forwards. The state belongs to the classes in Graph/, which are created and destroyed
// with the SDK graph, so no id outlives the graph that issued it. Without a graph every operation returns
// false, -1 or an empty value. Source changes are stored in the profile that the graph was created for.
#pragma once
#include "Doldraven/Manager/Graph/GraphFormat.h"
#include "Doldraven/Manager/GraphTypes.h"
#include "Doldraven/Manager/Output/GraphOutputs.h"
#include <QList>
#include <QMap>
#include <QObject>
#include <QPointer>
#include <QWidget>
#include <functional>
#include <memory>
#include <qvxsdk/Source/QvxCaptureTarget.h>

class CameraSources;
class GraphAudio;
class GraphLink;
class PreviewWindows;
class SdkGraph;
class SourceWatchdog;
class VideoSources;
struct GraphSettings;
struct SourceRequest;
namespace QVXSDK::Source::Controller {
class QvxSourceController;
}

class CGraphManager : public QObject {
    Q_OBJECT

public:
    using OverlayInfo = QVXSDK::Graph::Mixer::QvxVideoOverlayInfo;
    using ScreenInfo = QVXSDK::Source::QvxScreenInfo;
    using WindowInfo = QVXSDK::Source::QvxWindowInfo;

    CGraphManager(const QString& graphId, const QString& profileId, QObject* parent = nullptr);
    ~CGraphManager() override;

    // Life cycle

    // Replaces an existing graph. A landscape scene needs `previewWidget` (its thumbnail; null reuses the
    // last one). `order` is the scene's position in the list, -1 to keep the stored one.
    bool createGraph(QWidget* previewWidget, int width, int height, float fps, bool hdr, int channels,
                     int order);
    // Returns 0, -1 without a graph or when it already runs, else the SDK's error. `startPreview` turns the
    // thumbnail on.
    int runGraph(bool startPreview);
    // Returns at once; the SDK graph is destroyed on a worker. Stored settings stay.
    bool deleteGraph();

    const QString& graphId() const { return m_graphId; }
    bool hasGraph() const { return m_graph != nullptr; }
    bool isGraphRunning() const { return m_running; }
    QSize canvasSize() const { return m_format.size; } // -1 x -1 without a graph
    float fps() const { return m_format.fps; }         // -1 without a graph
    const std::shared_ptr<SdkGraph>& sdkGraph() const { return m_graph; }
    void setAudioMixerLatency(int milliseconds);

    // Recording and streaming

    GraphOutputs& outputs() { return m_outputs; }
    bool isRecording() const { return m_outputs.isRecording(); }
    bool isRecordPausing() const { return m_outputs.isRecordPausing(); }
    bool isMultiStreaming() const { return m_outputs.isMultiStreaming(); }
    bool isStreaming() const { return isMultiStreaming(); }

    // Previews. They need a running graph with video; `window` is a native window id.

    bool addPreview(WId window);
    bool removePreview(WId window);
    // Starts or stops drawing into the widget given to createGraph().
    void setThumbnailEnabled(bool enabled);

    // Other graphs as sources. The other graph must be running.

    // Takes video and audio of `source` in place of the current graph source.
    bool addGraphSourceToGraph(CGraphManager* source);
    bool removeGraphSourceFromGraph();
    bool addHorizontalGraphAudioSourceToGraph(CGraphManager* scene);
    bool removeHorizontalGraphAudioSourceFromGraph();
    bool addDefaultAudioGraphSourceToGraph(CGraphManager* defaultAudio);
    bool removeDefaultAudioGraphSourceFromGraph();

    // Video sources. An add or update returns false only when the (new) device id is taken. A source that
    // cannot be opened is added as a placeholder and returns by itself when its screen, window or file does.

    bool addMonitorToGraph(const QString& deviceId, const QString& name, const ScreenInfo& screen,
                           bool hideCursor, bool forceSdr);
    bool addWindowToGraph(const QString& deviceId, const QString& name, const WindowInfo& window);
    bool addImageToGraph(const QString& deviceId, const QString& name, const QString& path);
    // Text and style come from the source's stored settings.
    bool addTextToGraph(const QString& deviceId, const QString& name);
    // Avatars are drawn by a separate component, so a stored one is accepted but adds no source.
    bool addVtuberToGraph(const QString& deviceId, const QString& name, const QString& path,
                          const QString& arCameraPath);

    // These replace a source by a new one with the same center and z-order.
    bool updateMonitorToGraph(const QString& oldDeviceId, const QString& newDeviceId, const QString& name,
                              const ScreenInfo& screen, bool hideCursor, bool forceSdr);
    bool updateWindowToGraph(const QString& oldDeviceId, const QString& newDeviceId, const QString& name,
                             const WindowInfo& window);
    bool updateImageToGraph(const QString& oldDeviceId, const QString& newDeviceId, const QString& name,
                            const QString& path);
    // The same for any kind.
    bool addVideoSource(const QString& deviceId, const SourceRequest& request);
    bool updateVideoSource(const QString& oldDeviceId, const QString& newDeviceId,
                           const SourceRequest& request);
    // Shows the text and style that are now stored for a text source.
    bool reloadText(const QString& deviceId);
    bool setCursorHidden(const QString& deviceId, bool hidden); // of a screen

    bool removeDeviceFromGraph(const QString& deviceId, bool deleteSetting, bool notify);
    // Adds one stored source that the graph lacks, looking up its screen or window; false when none is left.
    // Opening a source takes tens of milliseconds, so call it once per turn of the event loop.
    bool restoreNextSource();

    QMap<QString, GraphVideoSourceInfo> videoSources() const; // by device id
    QString getDeviceIdBySourceId(int sourceId) const;
    QString getVideoDeviceIdBySourceId(int sourceId) const { return getDeviceIdBySourceId(sourceId); }
    bool isVideoSourceAvailable(int sourceId) const; // false for a placeholder
    // Valid until the source is removed or rebuilt; do not keep it.
    const QVXSDK::Source::Controller::QvxSourceController* getSourceController(int sourceId) const;

    // Cameras and capture cards. A device is opened once, on a worker; its other sources are copies. The
    // record exists at once, and videoSourceRebuilt() follows whenever the device opens, fails, leaves or
    // returns. removeDeviceFromGraph() takes a camera's fill copies along. CSceneManager::setCaptureMode()
    // opens a device in another mode.

    // Returns false only when the graph already has this source.
    bool addDeviceToGraph(const QString& deviceId);
    // While on, the arrival of an audio input does not restart the opening of its source.
    void setForceAddOneDevice(bool on);
    int getChildType(int sourceId, const QString& deviceId) const; // either argument; 0 when unknown

    // Electronic pan, tilt and zoom of a source without a fill mode. `zoom` is in percent, from 100;
    // `move` is a drag in canvas pixels.
    bool getEptzPosition(int sourceId, int& zoom, QPointF& position) const;
    bool updateEptzZoom(int sourceId, int zoom, const QPointF& move);
    bool restoreEptzPosition(int sourceId);

    // Fill modes of a camera that is turned by a quarter. Each switches the stored fill mode and stores the
    // layout; it adds the copies (FillId) that the mode needs and removes the others.
    bool setDeviceCropAndFill(const QString& deviceId, int percent, QRect rect);
    bool setDeviceBlurFill(const QString& deviceId);
    bool setDeviceBlurMode(const QString& fillDeviceId, int percent, int level, QRect rect, bool save);
    bool setDeviceBlurLevel(const QString& fillDeviceId, int level);
    bool setDeviceCopyFill(const QString& deviceId);
    // Removes the copies and returns to the layout that the camera had without a fill mode.
    bool leaveFillMode(const QString& deviceId);

    // Layout

    // Back to front.
    void getOrderedOverlayInfo(QList<OrderedSourceInfo>& list) const;
    // Clamps `info` in place (minimum size, partly on the canvas) and applies it. `deviceId` may be empty.
    bool setVideoOverlayInfo(int sourceId, OverlayInfo& info, const QString& deviceId, bool save);
    // Applies the stored rectangle, order, rotation, crop and visibility again.
    bool reloadSourceOverlay(const QString& deviceId, int sourceId);
    // Each move is (current z-order, new z-order); all sources are renumbered from 1.
    bool moveOverlayOrder(const QList<QPair<int, int>>& moves, bool save);
    // Puts up to two companions (-1 for none) directly beneath a source.
    bool arrangeFillModeOrder(int mainSourceId, int firstCompanionId, int secondCompanionId, bool save);
    bool setSourceHidden(const QString& deviceId, bool hidden); // applies and stores

    // Audio sources. The record exists at once; the device is opened on a worker, and audioSourceAdd()
    // follows when that has succeeded or failed. An add returns false when the source already works.

    // Builds and runs the audio-only graph with the microphone, and with the speaker that older settings have
    // there. Returns 0, -4 when there is no microphone, else the SDK's error. See also SourceEvents.
    int createDefaultMicGraph(int channels);
    // A Dolby card brings its bitstream endpoint along, and is copied when another graph has it open.
    bool addAudioDeviceToGraph(const QString& deviceId);
    bool addAudioSinkDeviceToGraph(const QString& deviceId);
    bool addDefaultAduioSpeakerToGraph();
    bool removeAudioDeviceFromGraph(const QString& deviceId, bool deleteSetting);
    // Opens `newDeviceId` in the place of a source of the same kind. The old source stays until the new one
    // works or has failed, which `done` is told when this returns true.
    bool replaceAudioDevice(const QString& oldDeviceId, const QString& newDeviceId,
                            std::function<void(bool success)> done = {});
    bool rebuildAudioDevice(const QString& deviceId);       // closes the device and opens it again
    void onNeedUpdateAudioSpeaker(const QString& deviceId); // the format of this output changed

    QMap<QString, GraphAudioSourceInfo> audioSources() const; // by device id
    // In the order of their rows; the microphones of the default audio graph come first.
    void getOrderedAudioInfo(QList<OrderedSourceInfo>& list) const;
    void getAlreadyAddedAudioDeviceList(QList<QString>& list) const; // appends
    bool getAudioDeviceSourceId(const QString& deviceId, int& sourceId) const;
    int getFirstAudioDeviceSourceId() const; // of a microphone; -1 for none
    bool setAudioDeviceOrder(const QString& deviceId, int order);

    // These apply and store "AudioLevel" (0 to 100), "AudioMute" and "AudioMonitor". A copy and its original
    // share all three. They also work while the device is being opened or is unplugged.
    bool setAudioLevel(const QString& deviceId, int percent);
    bool setAudioMute(const QString& deviceId, bool mute);
    bool setMonitorAudioDevice(const QString& deviceId, bool monitor);
    // Turns monitoring on by the application's own choice. Refuses while the default output is captured,
    // which would put the source into the mix twice.
    bool forceMonitorAudioDevice(const QString& deviceId);
    // Lets the sources play on the default output as stored (true), or silences all of them there.
    bool monitorAllAudioSourceWhenChangeGraph(bool monitor);

    // Switches the noise detectors as the settings now say, without interrupting the audio.
    void rebuildAudioDeviceForNoiseNotify();
    // Noise suppression delays a source, so the mixer waits longer while any source uses it.
    void setAudioDeviceNoiseRemoval(const QString& deviceId, bool enable);

public slots:
    // Looks for the screens, windows and files of placeholders. Runs every 3 s by itself.
    void onTimerCheckSourceStatus();

signals:
    void graphCreated(const GraphFormat& format);
    void graphStateChange(GRAPH_STATE state);
    void videoSourceAdd(CGraphManager* graph, int sourceId, GRAPH_SOURCE_TYPE type);
    void videoSourceRemove(int sourceId);
    // A source was replaced by its placeholder or came back, under a new source id.
    void videoSourceRebuilt(int oldSourceId, int newSourceId);
    void audioSourceAdd(int sourceId, bool isDefaultMic, GRAPH_SOURCE_TYPE type);
    void audioSourceRemove(int sourceId, bool isDefaultMic);
    // A microphone arrived and replaced the placeholder of the default audio graph.
    void defaultMicNeedForceUpdate(const QString& deviceId);
    // A microphone was opened or removed. `channels` is -1 when it does not work.
    void emitUpdateAudioDeviceInfo(const QString& containerId, const QString& deviceId, bool insert,
                                   int channels, int sampleRate);

private:
    int buildGraph(const GraphFormat& format);
    bool link(GraphLink* input, CGraphManager* source);
    GraphSettings settings() const;
    void connectAudio();

    const QString m_graphId;
    const QString m_profileId;
    QPointer<QWidget> m_previewWidget;
    GraphFormat m_format;
    bool m_running = false;

    std::shared_ptr<SdkGraph> m_graph;
    GraphOutputs m_outputs;
    std::unique_ptr<PreviewWindows> m_previews;
    std::unique_ptr<GraphLink> m_graphSource;
    std::unique_ptr<GraphLink> m_horizontalAudio;
    std::unique_ptr<GraphLink> m_defaultAudio;
    std::unique_ptr<VideoSources> m_video;
    std::unique_ptr<CameraSources> m_cameras;
    std::unique_ptr<SourceWatchdog> m_watchdog;
    std::unique_ptr<GraphAudio> m_audio;
};
