#include "qvxsdk/Sink/RecordJournal.h"
#include "platform/files/files.h"
#include "platform/paths/paths.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Sink/DiskWork.h"
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <memory>
#include <sys/file.h>
#include <tuple>

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "RecordJournal";

std::filesystem::path folder()
{
    const std::filesystem::path folder = vc::paths::state() / "recordings";
    std::error_code ignored;
    std::filesystem::create_directory(folder, ignored);
    return folder;
}

std::string recordingOf(const std::filesystem::path& entry)
{
    std::string path;
    std::getline(std::ifstream(entry), path, '\0');
    return path;
}

} // namespace

void RecordJournal::begin(const std::filesystem::path& recording)
{
    std::string file = folder() / "XXXXXX";
    const vc::files::FolderLock entries(folder()); // nobody finds the entry before it is locked
    std::error_code ignored;
    const std::string path = std::filesystem::absolute(recording, ignored);
    for (const auto& other : std::filesystem::directory_iterator(folder(), ignored))
        if (recordingOf(other) == path) ::unlink(other.path().c_str());
    vc::Descriptor entry(::mkostemp(file.data(), O_CLOEXEC));
    if (!entry || ::flock(entry.get(), LOCK_EX | LOCK_NB) != 0 ||
        ::write(entry.get(), path.data(), path.size()) != ssize_t(path.size())) {
        QVX_LOG(WARNING, "%s will not be repaired if it is cut off: %s", path.c_str(), std::strerror(errno));
        if (entry) ::unlink(file.c_str());
        return;
    }
    // A power cut must leave the entry, too. The recording does not wait for that: a busy disk takes seconds.
    runInBackground([stored = std::make_shared<vc::Descriptor>(::fcntl(entry.get(), F_DUPFD_CLOEXEC, 0))] {
        std::ignore = storeData(stored->get());
    });
    mEntry = {std::move(entry), file, path};
}

void RecordJournal::complete()
{
    if (mEntry.lock) ::unlink(mEntry.file.c_str());
    mEntry = {};
}

std::vector<RecordJournal::Entry> RecordJournal::takeAbandoned()
{
    std::vector<Entry> abandoned;
    const vc::files::FolderLock entries(folder());
    std::error_code error;
    for (const auto& file : std::filesystem::directory_iterator(folder(), error)) {
        // On a network drive only what is open for writing can be locked.
        Entry entry{vc::Descriptor(::open(file.path().c_str(), O_RDWR | O_CLOEXEC)), file.path(),
                    recordingOf(file)};
        if (!entry.lock || ::flock(entry.lock.get(), LOCK_EX | LOCK_NB) != 0) continue;
        if (entry.recording.empty())
            ::unlink(file.path().c_str()); // the disk was full
        else
            abandoned.push_back(std::move(entry));
    }
    return abandoned;
}

vc::Descriptor RecordJournal::open(const Entry& entry)
{
    vc::Descriptor file(::open(entry.recording.c_str(), O_RDWR | O_CLOEXEC | O_NONBLOCK));
    // While the entry exists, no new recording has created its file.
    return ::access(entry.file.c_str(), F_OK) == 0 ? std::move(file) : vc::Descriptor();
}

} // namespace QVXSDK::Sink
