#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "ui/AutoLogger.h"
#include "ui/Background.h"
#include <qvxsdk/QvxCore.h>

using namespace QVXSDK;

namespace {

QThreadPool& workers()
{
    static QThreadPool& pool = Background::makePool();
    return pool;
}

} // namespace

std::shared_ptr<SdkGraph> SdkGraph::create(const Graph::QvxGraphFeature& feature, QvxResult& result)
try {
    const auto destroyOnWorker = [](SdkGraph* graph) { workers().start([graph] { delete graph; }); };
    std::shared_ptr<SdkGraph> graph(new SdkGraph(feature), destroyOnWorker);
    result = graph->m_graph.createGraph();
    return result == SUCCESS ? graph : nullptr;
} catch (const QvxInitException& error) {
    UI_LOG(Error) << "Cannot construct a graph:" << error.what();
    result = FAILED;
    return nullptr;
}

SdkGraph::SdkGraph(const Graph::QvxGraphFeature& feature)
    : m_callbacks(std::make_unique<SourceCallbacks>()), m_graph(feature), m_jobs(workers())
{
}

SdkGraph::~SdkGraph()
{
    // This fails only for a graph that was never built.
    std::ignore = m_graph.destroyGraph();
}

void SdkGraph::post(std::function<void(QvxGraph&)> job)
{
    m_jobs.post(shared_from_this(), [this, job = std::move(job)] { job(m_graph); });
}

void SdkGraph::waitForAll()
{
    workers().waitForDone();
}
