#include "platform/tasks/priority.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Sink/Mp4Repair.h"
#include "qvxsdk/Sink/RecordJournal.h"
#include <chrono>
#include <csignal>
#include <qvxsdk/Sink/QvxUnfinishedRecords.h>

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "UnfinishedRecords";

// A file that would exceed a size limit must not end the process.
void ignoreSizeLimit()
{
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGXFSZ);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

// A file that is missing with its folder is probably on a drive that is not connected, and waits for it.
bool isGone(const RecordJournal::Entry& entry)
{
    namespace fs = std::filesystem;
    constexpr auto patience = std::chrono::days(90);
    std::error_code error;
    if (fs::exists(entry.recording, error) || error) return false;
    return fs::exists(entry.recording.parent_path(), error) ||
           fs::last_write_time(entry.file, error) + patience < fs::file_time_type::clock::now();
}

} // namespace

void QvxUnfinishedRecords::complete(QvxList<QvxString>& completed, const std::stop_token& stop)
{
    // Before this thread gives way: a recording that begins waits for the journal's lock.
    const std::vector<RecordJournal::Entry> abandoned = RecordJournal::takeAbandoned();
    vc::tasks::yieldToOthers();
    ignoreSizeLimit();
    for (const RecordJournal::Entry& entry : abandoned) {
        if (stop.stop_requested()) return;
        const vc::Descriptor file = RecordJournal::open(entry);
        const Mp4RepairResult result = file ? repairMp4(file.get(), stop) : Mp4RepairResult::Postponed;
        QVX_LOG(INFO, "%s: %s", entry.recording.c_str(),
                result == Mp4RepairResult::Complete      ? "completed"
                : result == Mp4RepairResult::NotPossible ? "has no index that could be completed"
                                                         : "cannot be completed now");
        if (result == Mp4RepairResult::Postponed && !isGone(entry)) continue;
        ::unlink(entry.file.c_str());
        if (result != Mp4RepairResult::Complete) continue;
        QvxString path;
        path.setString(entry.recording.c_str());
        completed.pushBack(path);
    }
}

} // namespace QVXSDK::Sink
