#include "qvxsdk/Sink/FileWriter.h"
#include "platform/descriptor.h"
#include "platform/files/files.h"
#include "qvxsdk/Sink/DiskWork.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <limits>
#include <sys/resource.h>
#include <unistd.h>

namespace QVXSDK::Sink {
namespace {

constexpr std::size_t maxPending = 32 << 20; // more than a second of any video

// FAT32 allows 4 GiB, and the process may have a limit of its own. A file system refuses to seek beyond the
// end of its largest file.
std::uint64_t largestSize(int file)
{
    off_t size = 0;
    for (off_t step = std::numeric_limits<off_t>::max() / 2 + 1; step; step /= 2)
        if (lseek(file, size + step, SEEK_SET) >= 0) size += step;
    rlimit own{};
    return getrlimit(RLIMIT_FSIZE, &own) == 0 ? std::min<std::uint64_t>(std::uint64_t(size), own.rlim_cur)
                                              : std::uint64_t(size);
}

} // namespace

FileWriter::~FileWriter()
{
    if (isOpen()) ::close(mFile);
}

int FileWriter::open()
{
    constexpr int flags = O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC;
    mBusy = true;
    // A new file in place of an old one, which somebody may still be reading or completing (RecordJournal).
    std::error_code ignored;
    if (std::filesystem::is_regular_file(std::filesystem::symlink_status(mPath, ignored))) {
        std::string next = mPath;
        do {
            mFile = ::open((next += ".new").c_str(), flags | O_EXCL, 0666);
        } while (!isOpen() && errno == EEXIST);
        if (isOpen() && ::rename(next.c_str(), mPath.c_str()) != 0) {
            ::close(mFile.exchange(-1));
            ::unlink(next.c_str());
        }
    }
    if (!isOpen()) mFile = ::open(mPath.c_str(), flags, 0666);
    const int error = isOpen() ? 0 : errno;
    if (isOpen()) mLargest = largestSize(mFile);
    mBusy = false;
    return error;
}

int FileWriter::write(std::span<const std::uint8_t> data)
{
    if (!isOpen())
        if (const int error = open()) return error;
    mPending.insert(mPending.end(), data.begin(), data.end());
    return mPending.size() < maxPending ? 0 : flush();
}

int FileWriter::flush()
{
    mBusy = true;
    const int error = vc::files::writeAll(mFile, mWritten, std::as_bytes(std::span(mPending)));
    if (!error) mWritten += mPending.size();
    mPending.clear();
    mBusy = false;
    if (!error) startStoring();
    return error;
}

// The system would keep the data in memory for half a minute, where a power cut loses it.
void FileWriter::startStoring()
{
    if (mIsStoring->exchange(true)) return; // the disk is behind
    const auto file = std::make_shared<vc::Descriptor>(::fcntl(mFile, F_DUPFD_CLOEXEC, 0));
    runInBackground([file, isStoring = mIsStoring] {
        ::sync_file_range(file->get(), 0, 0, SYNC_FILE_RANGE_WRITE);
        *isStoring = false;
    });
}

int FileWriter::finish(const std::function<int(int file, std::uint64_t size)>& work)
{
    if (const int error = flush()) return error;
    mBusy = true;
    const int error = work(mFile, mWritten);
    mBusy = false;
    return error;
}

int FileWriter::close()
{
    if (!isOpen()) return 0;
    const int flushed = flush();
    mBusy = true;
    const int closed = ::close(mFile.exchange(-1)) == 0 ? 0 : errno; // a network drive may report errors late
    mBusy = false;
    return flushed ? flushed : closed;
}

} // namespace QVXSDK::Sink
