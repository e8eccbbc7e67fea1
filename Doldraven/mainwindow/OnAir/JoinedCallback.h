// Joins the callbacks of one operation on several graphs.
//
//     const JoinedCallback stopped(this, [this](const OutputResult& result) { … });
//     for (CGraphManager* graph : graphs) graph->outputs().stopRecord(stopped);
//
// `done` receives the first failure, or success. It is called from the event loop once the last copy is
// gone, so also for an empty list and when a graph is destroyed before it has replied.
#pragma once
#include "Doldraven/Manager/Output/OutputResult.h"
#include <QCoreApplication>
#include <QPointer>
#include <functional>
#include <memory>
#include <qvxsdk/QvxResult.h>

class JoinedCallback {
public:
    using Done = std::function<void(const OutputResult&)>;

    JoinedCallback(QObject* context, Done done) : m_state(std::make_shared<State>())
    {
        m_state->context = context;
        m_state->done = std::move(done);
    }

    void operator()(const OutputResult& result) const
    {
        if (m_state->result.ok()) m_state->result = result;
    }
    void operator()(bool ok) const
    {
        if (!ok) (*this)(OutputResult{QVXSDK::FAILED, OutputResult::unknownError});
    }

private:
    struct State {
        // The last copy may die on a worker thread.
        ~State()
        {
            QMetaObject::invokeMethod(
                QCoreApplication::instance(),
                [context = context, done = std::move(done), result = result] {
                    if (context) done(result);
                },
                Qt::QueuedConnection);
        }

        QPointer<QObject> context;
        Done done;
        OutputResult result;
    };

    std::shared_ptr<State> m_state;
};
