#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceCallbacks.h"
#include "ui/AutoLogger.h"
#include <QThreadPool>
#include <qvxsdk/QvxCore.h>

using namespace QVXSDK;

namespace {

// Jobs mostly wait for the SDK, so the pool is sized for the number of graphs, not of cores.
QThreadPool& workers()
{
    static QThreadPool* const pool = [] {
        auto* const pool = new QThreadPool;
        pool->setMaxThreadCount(64);
        return pool;
    }();
    return *pool;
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
    : m_callbacks(std::make_unique<SourceCallbacks>()), m_graph(feature)
{
}

SdkGraph::~SdkGraph()
{
    // This fails only for a graph that was never built.
    std::ignore = m_graph.destroyGraph();
}

void SdkGraph::post(std::function<void(QvxGraph&)> job)
{
    const std::lock_guard lock(m_mutex);
    m_jobs.push_back(std::move(job));
    if (!std::exchange(m_working, true)) workers().start([self = shared_from_this()] { self->runJobs(); });
}

void SdkGraph::runJobs()
{
    while (true) {
        std::unique_lock lock(m_mutex);
        m_working = !m_jobs.empty();
        if (!m_working) return;
        const auto job = std::move(m_jobs.front());
        m_jobs.pop_front();
        lock.unlock();
        job(m_graph);
    }
}

bool SdkGraph::allIdle()
{
    return workers().activeThreadCount() == 0;
}

void SdkGraph::waitForAll()
{
    workers().waitForDone();
}
