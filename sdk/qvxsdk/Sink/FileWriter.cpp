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

// What waits for the disk. It may outlive the writer.
class FileWriter::Storage {
public:
    Storage(int file, const std::string& path)
        : mFile(::fcntl(file, F_DUPFD_CLOEXEC, 0)),
          mFolder(::open((std::filesystem::path(path).parent_path() / ".").c_str(),
                         O_RDONLY | O_DIRECTORY | O_CLOEXEC))
    {
    }

    // One thread at a time.
    void store()
    {
        if (const int error = storeData(mFile.get())) mError = error;
        // The name of a new file. Some file systems cannot do this, and need not.
        if (mFolder) ::fsync(std::exchange(mFolder, {}).get());
    }
    // The system reports an error to one call only, so it is kept here, and returned once.
    int takeError() { return mError.exchange(0); }

    bool begin() { return !mIsRunning.exchange(true); }
    void end()
    {
        mIsRunning = false;
        mIsRunning.notify_all();
    }
    void waitForEnd() const { mIsRunning.wait(true); }

private:
    const vc::Descriptor mFile;
    vc::Descriptor mFolder;
    std::atomic<int> mError = 0;
    std::atomic<bool> mIsRunning = false;
};

FileWriter::~FileWriter()
{
    if (isOpen()) ::close(mFile);
}

int FileWriter::open()
{
    constexpr int flags = O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC;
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
    if (isOpen()) {
        mLargest = largestSize(mFile);
        mStorage = std::make_shared<Storage>(mFile, mPath);
    }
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
    const int error = writePending();
    if (!error) startStoring();
    return error;
}

int FileWriter::writePending()
{
    int error = mStorage->takeError();
    if (!error) error = vc::files::writeAll(mFile, mWritten, std::as_bytes(std::span(mPending)));
    if (!error) mWritten += mPending.size();
    mPending.clear();
    return error;
}

// The system would keep the data and the file's length in memory for half a minute or more.
void FileWriter::startStoring()
{
    if (!mStorage->begin()) return; // the disk is behind
    runInBackground([storage = mStorage] {
        storage->store();
        storage->end();
    });
}

int FileWriter::finish(const std::function<int(int file, std::uint64_t size)>& work)
{
    if (!isOpen()) return 0;
    mStorage->waitForEnd();
    int error = writePending();
    if (!error && work) error = work(mFile, mWritten);
    if (!error) {
        mStorage->store();
        error = mStorage->takeError();
    }
    if (!error) error = closeFile();
    return error;
}

int FileWriter::close()
{
    if (!isOpen()) return 0;
    const int flushed = flush();
    const int closed = closeFile();
    return flushed ? flushed : closed;
}

int FileWriter::closeFile()
{
    mStorage.reset();
    return ::close(mFile.exchange(-1)) == 0 ? 0 : errno; // a network drive may report errors late
}

} // namespace QVXSDK::Sink
