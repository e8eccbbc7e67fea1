// Runs calls that may block for minutes, such as a look at a file on a dead network drive.
//
//     const auto exists = [path] { return QFileInfo::exists(path); };
//     std::optional<bool> now = Background::soon(exists);            // nothing when the drive is slow
//     Background::later(exists, this, [this](bool exists) { … });    // on this object's thread
//
// The threads are never joined, so nobody waits for the call: neither a dialog that closes nor the program's
// end, which does wait for the threads of QThreadPool::globalInstance().
#pragma once
#include <QFileInfo>
#include <QFutureWatcher>
#include <QThreadPool>
#include <QtConcurrentRun>
#include <future>
#include <optional>

namespace Background {

// Its jobs mostly wait, so there may be many more threads than cores. It is never destroyed.
inline QThreadPool& makePool()
{
    auto* const pool = new QThreadPool;
    pool->setMaxThreadCount(64);
    return *pool;
}

inline QThreadPool& threads()
{
    static QThreadPool& pool = makePool();
    return pool;
}

// Waits only as long as the user does not notice. Ordinary files take a millisecond.
template <class Job>
auto soon(Job job) -> std::optional<std::invoke_result_t<Job>>
{
    using namespace std::chrono_literals;
    const auto task = std::make_shared<std::packaged_task<std::invoke_result_t<Job>()>>(std::move(job));
    auto result = task->get_future();
    threads().start([task] { (*task)(); });
    if (result.wait_for(80ms) != std::future_status::ready) return std::nullopt;
    return result.get();
}

// Returns false for a slow drive, too.
inline bool hasFolder(const QString& path)
{
    return soon([path] { return QFileInfo(path).isDir(); }).value_or(false);
}

// Passes the result to `done`, unless `context` was deleted in the meantime. QFuture::then() crashes in that
// case before Qt 6.5.
template <class Job, class Done>
void later(Job job, QObject* context, Done done, QThreadPool& pool = threads())
{
    auto* const watcher = new QFutureWatcher<std::invoke_result_t<Job>>(context);
    QObject::connect(watcher, &QFutureWatcherBase::finished, context, [watcher, done = std::move(done)] {
        watcher->deleteLater();
        done(watcher->result());
    });
    watcher->setFuture(QtConcurrent::run(&pool, std::move(job)));
}

} // namespace Background
