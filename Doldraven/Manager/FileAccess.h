// Looks at files that may lie on a dead network drive, which blocks whoever touches them for minutes.
//
//     const auto exists = [path] { return QFileInfo::exists(path); };
//     std::optional<bool> now = FileAccess::soon(exists);            // nothing when the drive is slow
//     FileAccess::later(exists, this, [this](bool exists) { … });    // on the GUI thread
//
// The threads are never joined, so nobody waits for the drive: neither a dialog that closes nor the program's
// end.
#pragma once
#include "Doldraven/Manager/JobQueue.h"
#include <QCoreApplication>
#include <QFileInfo>
#include <QPointer>
#include <future>
#include <optional>

namespace FileAccess {

inline QThreadPool& threads()
{
    static QThreadPool& pool = JobQueue::makePool();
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

// Passes the result to `done`, unless `context` was deleted in the meantime.
template <class Job, class Done>
void later(Job job, QObject* context, Done done)
{
    threads().start([job = std::move(job), context = QPointer(context), done = std::move(done)] {
        QMetaObject::invokeMethod(
            QCoreApplication::instance(),
            [context, done, result = job()] {
                if (context) done(result);
            },
            Qt::QueuedConnection);
    });
}

} // namespace FileAccess
