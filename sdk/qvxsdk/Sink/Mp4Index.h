// The index of an MP4 or QuickTime file that was written in fragments, as an ordinary file has it: one "moov"
// box that lists every sample. It is built from the index boxes alone; the media data is not needed.
//
//   std::optional<Mp4Index> index = Mp4Index::fromFirst(moov);   the "moov" box that the file begins with
//   index->add(moof, position);                                  each "moof" box, in the order of the file
//   index->write(file);
//
// It takes about 10 bytes for each frame. Damaged boxes are refused and change nothing.
#pragma once
#include "qvxsdk/Sink/Mp4Writer.h"
#include <optional>
#include <span>
#include <vector>

namespace QVXSDK::Sink {

class Mp4Index {
public:
    using Bytes = std::span<const std::uint8_t>; // a box with its header

    // Returns nothing for a damaged index, and for one that already covers the whole file.
    static std::optional<Mp4Index> fromFirst(std::vector<std::uint8_t> moov);
    // `position` is the file offset of the "moof" box. Of one that is cut off, the complete parts are added.
    bool add(Bytes moof, std::uint64_t position);
    bool hasSamples() const;
    void write(Mp4Writer& file) const;

    Mp4Index(Mp4Index&&) = default;
    Mp4Index& operator=(Mp4Index&&) = default;

private:
    Mp4Index() = default;
    struct Sample {
        std::uint32_t duration = 0;
        std::uint32_t size = 0;
        std::uint32_t shift = 0; // from decoding to presentation; signed in some files
        bool isKey = true;
    };
    struct Chunk { // samples that follow one another in the file
        std::uint64_t position = 0;
        std::vector<Sample> samples;
    };
    struct Repeated {
        std::uint32_t count = 0;
        std::uint32_t value = 0;
    };
    struct Track {
        Bytes box; // "trak"
        std::uint32_t id = 0;
        std::uint32_t timescale = 0;
        Sample defaults;

        std::uint64_t duration = 0;
        std::vector<std::uint32_t> sizes;
        std::vector<std::uint32_t> keys; // the numbers of key frames, from 1
        std::vector<Repeated> durations;
        std::vector<Repeated> shifts;
        std::vector<Repeated> chunkLengths;
        std::vector<std::uint64_t> chunks;

        void add(const Chunk& chunk);
        void continueAt(std::uint64_t time);
    };
    struct Part { // of a fragment
        Track* track = nullptr;
        std::optional<std::uint64_t> time;
        std::vector<Chunk> chunks;
        Sample defaults;
        std::uint64_t base = 0; // of the offsets in its runs
        std::uint64_t end = 0;  // of the last run's data, where the next one's begins unless it has an offset

        bool addRun(Bytes trun, std::uint64_t limit); // of the data
    };

    bool readTracks();
    static bool readSamples(Track& track, Bytes sampleTable);
    static bool readChunks(Track& track, std::span<const Sample> samples, Bytes sampleTable);
    std::optional<Part> readPart(Bytes traf, std::uint64_t position, bool isCut);
    std::uint64_t lengthOf(const Track& track) const; // in the movie's timescale, with its edits
    void writeContent(Mp4Writer& file, const Track& track, Bytes parent) const;
    void writeEdits(Mp4Writer& file, const Track& track, Bytes elst) const;
    static void writeSamples(Mp4Writer& file, const Track& track, Bytes sampleTable);

    std::vector<std::uint8_t> mFirst; // the tracks refer to it
    std::uint32_t mTimescale = 0;
    std::vector<Track> mTracks;
};

} // namespace QVXSDK::Sink
