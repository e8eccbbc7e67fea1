#include "Doldraven/Manager/Graph/SourceWatchdog.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/VideoSources.h"

using namespace std::chrono_literals;

SourceWatchdog::SourceWatchdog(std::shared_ptr<SdkGraph> graph, VideoSources& sources)
    : m_graph(std::move(graph)), m_sources(sources)
{
    connect(&m_timer, &QTimer::timeout, this, &SourceWatchdog::check);
    m_timer.start(3s);
}

void SourceWatchdog::check()
{
    const auto isMissing = [](const GraphVideoSourceInfo& record) {
        return record.state() != SourceState::Open && record.nSourceType != GRAPH_SOURCE_VIDEO_DEVICE;
    };
    if (std::ranges::none_of(m_sources.records(), isMissing)) return;
    // Listing the windows takes several round trips to the display for each of them.
    m_graph->post([](SdkGraph::QvxGraph&) { return CaptureTargets::list(); }, this,
                  [this](const CaptureTargets& targets) {
                      for (const QString& deviceId : m_sources.records().keys())
                          m_sources.revive(deviceId, targets);
                  });
}
