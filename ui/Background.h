// Runs `call`, which may take long, on another thread, and then `done` with its result on the caller's.
#pragma once
#include <QFutureWatcher>
#include <QtConcurrentRun>

// Nothing more happens when `context` is deleted first. QFuture::then() crashes in that case before Qt 6.5.
template <class Call, class Done>
void runInBackground(QObject* context, Call call, Done done)
{
    auto* const watcher = new QFutureWatcher<std::invoke_result_t<Call>>(context);
    QObject::connect(watcher, &QFutureWatcherBase::finished, context, [watcher, done = std::move(done)] {
        watcher->deleteLater();
        done(watcher->result());
    });
    watcher->setFuture(QtConcurrent::run(std::move(call)));
}
