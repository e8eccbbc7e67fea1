// Remembers which recordings are being written, for the case that nobody completes them. Each has an entry in
// the user's state folder, which its process locks: an entry without a lock is that of a recording that was
// cut off.
#pragma once
#include "platform/descriptor.h"
#include <filesystem>
#include <mutex>
#include <vector>

namespace QVXSDK::Sink {

class RecordJournal {
public:
    struct Entry {
        vc::Descriptor lock; // nobody else repairs the recording meanwhile
        std::filesystem::path file;
        std::filesystem::path recording;
    };

    // These may be called from different threads.
    void begin(const std::filesystem::path& recording);
    void complete(); // the file needs no repair

    static std::vector<Entry> takeAbandoned();

private:
    std::mutex mLock;
    Entry mEntry;
};

} // namespace QVXSDK::Sink
