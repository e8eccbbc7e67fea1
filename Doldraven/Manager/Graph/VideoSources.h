// The video sources of one graph: their records, their SDK sources and their stored settings.
// A source that cannot be opened is a placeholder image with the same record and layout.
#pragma once
#include "Doldraven/Manager/Graph/SourceLayout.h"
#include "Doldraven/Manager/Graph/SourceRequest.h"
#include <QDeadlineTimer>
#include <QObject>

class SdkGraph;

class VideoSources : public QObject {
    Q_OBJECT

public:
    VideoSources(std::shared_ptr<SdkGraph> graph, QSize canvas, float fps, GraphSettings settings);
    ~VideoSources() override;

    const SourceLayout::Records& records() const { return m_records; }
    SourceLayout& layout() { return m_layout; }

    bool add(const QString& deviceId, const SourceRequest& request);
    bool replace(const QString& oldDeviceId, const QString& newDeviceId, const SourceRequest& request);
    bool remove(const QString& deviceId, bool deleteSetting, bool notify);
    bool restoreOneOf(const QStringList& storedIds); // false when there is none left to add
    bool reloadText(const QString& deviceId);
    bool setCursorHidden(const QString& deviceId, bool hidden);

    // Opens a placeholder's stored source when it is available again.
    void revive(const QString& deviceId, const CaptureTargets& targets);

    // For cameras, which keep their SDK sources themselves.

    const std::shared_ptr<SdkGraph>& graph() const { return m_graph; }
    const GraphSettings& settings() const { return m_settings; }
    void put(const GraphVideoSourceInfo& record); // adds or replaces it
    void forget(const QString& deviceId, bool deleteSetting, bool notify);
    // Each returns the source id, or -1.
    int open(QVXSDK::Source::QvxSourceProperty* property, const SourceLayout::Overlay& overlay);
    int openPlaceholder(SourceLayout::Overlay overlay);
    int openBlank(SourceLayout::Overlay overlay);

signals:
    void added(int sourceId, GRAPH_SOURCE_TYPE type);
    void removed(int sourceId);
    void rebuilt(int oldSourceId, int newSourceId);

private:
    std::optional<SourceRequest> storedRequest(const QString& deviceId,
                                               const std::function<CaptureTargets()>& listTargets) const;
    QSize sizeOf(const QString& deviceId, const SourceRequest& request) const;
    SourceLayout::Overlay overlayFor(const QString& deviceId, const SourceRequest& request);
    int openProgramImage(const SourceLayout::Overlay& overlay, bool isStandIn);
    void close(int sourceId);
    void insert(const QString& deviceId, const SourceRequest& request, const SourceLayout::Overlay& overlay);
    void record(const QString& deviceId, const SourceRequest& request, int sourceId, SourceState state);
    void replacePlaceholder(const QString& deviceId, const SourceRequest& request, int sourceId);
    void revivePicture(const QString& deviceId);
    void openPicture(const QString& deviceId, const SourceRequest& request);

    // Its share is being restored, or its file is being looked at.
    bool isExpected(const QString& deviceId, const SourceRequest& request) const;

    void onSourceLost(int sourceId);
    void onShareChanged(const QString& shareId);
    void showPlaceholder(const QString& deviceId);
    void onWindowRenamed(int sourceId, const QString& title);
    void onResized(int sourceId, QSize size);

    std::shared_ptr<SdkGraph> m_graph;
    const float m_fps;
    const GraphSettings m_settings;
    SourceLayout::Records m_records;
    QMap<QString, ScreenShares::Share> m_shares; // by device id
    // The pictures whose files are being looked at, and when the user is told that this takes long.
    QMap<QString, QDeadlineTimer> m_slowPictures; // by device id
    SourceLayout m_layout;
};
