// The file of a recording, for one thread that writes; the queries may be called from any thread.
//
// A slow disk needs as long for a packet as for a megabyte, so this collects what it gets until flush().
// From there it goes to the disk in the background: a power cut, or a stick that is pulled, costs the last
// second. If the disk does not take it, one of the next calls returns the error.
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace QVXSDK::Sink {

class FileWriter {
public:
    explicit FileWriter(std::string path) : mPath(std::move(path)) {}
    ~FileWriter();
    FileWriter(const FileWriter&) = delete;

    const std::string& getPath() const { return mPath; }
    // These return 0 or a value of errno; after an error only close() makes sense. The first write creates
    // the file, or replaces it.
    [[nodiscard]] int write(std::span<const std::uint8_t> data); // appends
    [[nodiscard]] int flush();
    // Writes the rest, lets `work` change the file itself, and closes it once the disk has everything.
    [[nodiscard]] int finish(const std::function<int(int file, std::uint64_t size)>& work = {});
    [[nodiscard]] int close(); // with a flush; for a file that cannot be finished

    std::uint64_t getSize() const { return mWritten + mPending.size(); } // for the thread that writes
    bool isOpen() const { return mFile >= 0; }
    bool wasOpened() const { return mLargest; }               // and may be closed by now
    std::uint64_t getLargestSize() const { return mLargest; } // that this file can have; 0 until it is open

private:
    class Storage;

    int open();
    int writePending();
    int closeFile();
    void startStoring();

    const std::string mPath; // UTF-8
    std::atomic<int> mFile = -1;
    std::vector<std::uint8_t> mPending;
    std::shared_ptr<Storage> mStorage; // while the file is open
    std::uint64_t mWritten = 0;
    std::atomic<std::uint64_t> mLargest = 0;
};

} // namespace QVXSDK::Sink
