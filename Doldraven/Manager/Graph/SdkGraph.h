// One SDK graph with an ordered worker queue for the calls that are too slow for the GUI thread.
//
//     graph->api().setVideoOverlayInfo(id, overlay);                       // fast: call it directly
//     graph->post([id](QvxGraph& api) { return api.removeRecord(id); },    // slow: on the worker,
//                 this, [this](QvxResult result) { ... });                 // then on the GUI thread
//
// Ownership is shared. Queued jobs keep the graph alive; after the last owner and the last job it is
// destroyed on a worker, so dropping the pointer never blocks. Jobs of one graph run in the order in which
// they were posted; jobs of different graphs run in parallel.
#pragma once
#include "Doldraven/Interface/IPluginGraph.h"
#include "Doldraven/Manager/JobQueue.h"
#include <QCoreApplication>
#include <QObject>
#include <QPointer>
#include <functional>
#include <memory>
#include <qvxsdk/Graph/QvxGraph.h>

class SourceCallbacks;

class SdkGraph final : public IPluginGraph, public std::enable_shared_from_this<SdkGraph> {
public:
    // Creates and builds a graph that does not run yet. Returns null and sets `result` on failure.
    static std::shared_ptr<SdkGraph> create(const QVXSDK::Graph::QvxGraphFeature& feature,
                                            QVXSDK::QvxResult& result);

    QvxGraph& api() override { return m_graph; }

    // The target of this graph's source callbacks; it outlives the SDK graph.
    SourceCallbacks& callbacks() { return *m_callbacks; }

    void post(std::function<void(QvxGraph&)> job) override;

    // Passes the job's result to `done` on the GUI thread, unless `context` was deleted in the meantime.
    template <class Job, class Done>
    void post(Job job, QObject* context, Done done)
    {
        post([job = std::move(job), context = QPointer(context), done = std::move(done)](QvxGraph& api) {
            QMetaObject::invokeMethod(
                QCoreApplication::instance(),
                [context, done, result = job(api)] {
                    if (context) done(result);
                },
                Qt::QueuedConnection);
        });
    }

    // Blocks until no graph has a queued job and all released graphs are destroyed. For shutdown and tests.
    static void waitForAll();

private:
    explicit SdkGraph(const QVXSDK::Graph::QvxGraphFeature& feature);
    ~SdkGraph();

    std::unique_ptr<SourceCallbacks> m_callbacks;
    QvxGraph m_graph;
    JobQueue m_jobs;
};
