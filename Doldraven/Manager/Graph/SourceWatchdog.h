// Brings placeholders back: every three seconds it looks for the screens, windows and files they stand for.
#pragma once
#include <QTimer>
#include <memory>

class SdkGraph;
class VideoSources;

class SourceWatchdog : public QObject {
public:
    // `sources` must outlive this object.
    SourceWatchdog(std::shared_ptr<SdkGraph> graph, VideoSources& sources);

    void check();

private:
    std::shared_ptr<SdkGraph> m_graph;
    VideoSources& m_sources;
    QTimer m_timer;
};
