#include "qvxsdk/Sink/RecordJournal.h"
#include "platform/files/files.h"
#include "platform/paths/paths.h"
#include "qvxsdk/Log/Logger.h"
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <sys/file.h>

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

} // namespace

void RecordJournal::begin(const std::filesystem::path& recording)
{
    const std::lock_guard lock(mLock);
    std::string file = folder() / "XXXXXX";
    const vc::files::FolderLock entries(folder()); // nobody finds the entry before it is locked
    vc::Descriptor entry(::mkostemp(file.data(), O_CLOEXEC));
    std::error_code ignored;
    const std::string path = std::filesystem::absolute(recording, ignored);
    if (!entry || ::flock(entry.get(), LOCK_EX | LOCK_NB) != 0 ||
        ::write(entry.get(), path.data(), path.size()) != ssize_t(path.size())) {
        QVX_LOG(WARNING, "%s will not be repaired if it is cut off: %s", path.c_str(), std::strerror(errno));
        if (entry) ::unlink(file.c_str());
        return;
    }
    mEntry = {std::move(entry), file, path};
}

void RecordJournal::complete()
{
    const std::lock_guard lock(mLock);
    if (mEntry.lock) ::unlink(mEntry.file.c_str());
    mEntry = {};
}

std::vector<RecordJournal::Entry> RecordJournal::takeAbandoned()
{
    std::vector<Entry> abandoned;
    std::vector<std::filesystem::path> inUse;
    const vc::files::FolderLock entries(folder());
    std::error_code error;
    for (const auto& file : std::filesystem::directory_iterator(folder(), error)) {
        Entry entry{vc::Descriptor(::open(file.path().c_str(), O_RDONLY | O_CLOEXEC)), file.path(), {}};
        std::string path;
        std::getline(std::ifstream(file.path()), path, '\0');
        entry.recording = path;
        if (!entry.lock) continue;
        if (::flock(entry.lock.get(), LOCK_EX | LOCK_NB) != 0)
            inUse.push_back(entry.recording);
        else if (path.empty())
            ::unlink(file.path().c_str()); // the disk was full
        else
            abandoned.push_back(std::move(entry));
    }
    // A file that is being written again.
    std::erase_if(abandoned, [&](const Entry& entry) {
        const bool used = std::ranges::find(inUse, entry.recording) != inUse.end();
        if (used) ::unlink(entry.file.c_str());
        return used;
    });
    return abandoned;
}

} // namespace QVXSDK::Sink
