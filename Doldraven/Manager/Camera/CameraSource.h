// One source of a graph that shows a Camera. Its record always has an SDK source, which follows the camera's
// state: the device itself, a reference to it, the placeholder, or an invisible stand-in while it opens.
#pragma once
#include "Doldraven/Manager/Camera/CaptureRules.h"
#include "Doldraven/Manager/Graph/VideoSources.h"
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessorParam.h>

class Camera;

class CameraSource {
public:
    // Adds the record to `sources`, which must outlive this object.
    CameraSource(VideoSources& sources, const QString& id);
    ~CameraSource();
    Q_DISABLE_COPY_MOVE(CameraSource)

    // Removes the record. A main source hands the device to a copy, unless it keeps its settings and is added
    // again before the event loop runs.
    void remove(bool deleteSetting, bool notify);
    // Exchanges the SDK source for the one that the camera's state asks for.
    void refresh();
    void inheritEffects(const CameraSource& from);

    const QString& id() const { return m_id; }
    const QString& graphId() const { return m_sources.settings().graphId; }
    const std::shared_ptr<SdkGraph>& graph() const { return m_sources.graph(); }
    DeviceSettingController& settings() const { return m_sources.settings().video(m_id); }
    CaptureMode storedMode() const;
    // Also adapts the layout to the new size. A format of -1 keeps the stored one.
    void storeMode(const CaptureMode& mode);

private:
    enum class Content { None, Blank, Placeholder, Device, Reference };

    Content wantedContent() const;
    void describeDevice();
    void placeFirstTime(QSize size);
    void storeOpenedMode();
    int show(Content content, const SourceLayout::Overlay& overlay);
    void release(Content content, int sourceId);

    VideoSources& m_sources;
    const QString m_id;
    Camera& m_camera;
    bool m_joined = true;
    Content m_content = Content::None;
    int m_sourceId = -1;
    std::shared_ptr<SdkGraph> m_referencedGraph; // must outlive the reference
};

// Keeps a camera undistorted, and the same part of it in view, when its capture size has changed.
void adaptLayout(VideoSources& sources, const QString& id, QSize before, QSize now);

// Enables, changes or, for level 0, disables the blur of a fill background. `level` is in percent.
void applyCopyBlurLevel(int level, QVXSDK::Source::Processor::QvxVideoProcessorParam& param);
