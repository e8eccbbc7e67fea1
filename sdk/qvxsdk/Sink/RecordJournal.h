// Remembers which recordings are being written, for the case that nobody completes them. Each has an entry in
// the user's state folder, which its process locks: an entry without a lock is that of a recording that was
// cut off.
//
// A recording may begin under the name of one that is being repaired. It does not wait, but takes the entry
// away and creates a new file (FileWriter), and the repair goes on with the old one or does not begin.
#pragma once
#include "platform/descriptor.h"
#include <filesystem>
#include <vector>

namespace QVXSDK::Sink {

class RecordJournal {
public:
    struct Entry {
        vc::Descriptor lock; // nobody else repairs the recording meanwhile
        std::filesystem::path file;
        std::filesystem::path recording;
    };

    void begin(const std::filesystem::path& recording);
    void complete(); // the file needs no repair

    static std::vector<Entry> takeAbandoned();
    // The file of an abandoned recording; nothing if it is missing, or recorded anew.
    static vc::Descriptor open(const Entry& entry);

private:
    Entry mEntry;
};

} // namespace QVXSDK::Sink
