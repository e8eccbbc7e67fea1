// Writes what GStreamer's MP4 and QuickTime muxers send. Whatever cuts the file off, it plays up to its last
// second. At the end it gets the index of an ordinary one.
//
// The muxer sends an index without frames, and then fragments: a "moof" box, and its data. The file has the
// data first, so that a fragment counts only when its data is there.
#pragma once
#include "qvxsdk/Sink/FileWriter.h"
#include "qvxsdk/Sink/Mp4Index.h"
#include <atomic>
#include <gst/gst.h>

namespace QVXSDK::Sink {

class FragmentWriter {
public:
    explicit FragmentWriter(FileWriter& file) : mFile(file) {}

    // Before the muxer has the first audio; any thread.
    void setAudioStart(GstClockTime time) { mAudioStart = time; }

    // These return 0 or a value of errno.
    [[nodiscard]] int write(std::span<const std::uint8_t> data); // one buffer of the muxer
    [[nodiscard]] int complete();                                // finishes the file as an ordinary one

private:
    int writeFirstIndex(std::vector<std::uint8_t> moov);
    int writeFragment();

    FileWriter& mFile;
    std::atomic<GstClockTime> mAudioStart = 0;
    std::optional<Mp4Index> mIndex; // of the whole file; none if a box of the muxer cannot be read
    std::uint64_t mDataPosition = 0;
    std::vector<std::uint8_t> mFragment; // whose data is being written
    std::uint64_t mDataEnd = 0;          // 0 before its header
};

} // namespace QVXSDK::Sink
