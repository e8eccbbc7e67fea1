#include "qvxsdk/Sink/Mp4Index.h"
#include "qvxsdk/Sink/Mp4Boxes.h"
#include <algorithm>
#include <limits>

namespace QVXSDK::Sink {
namespace {

using Bytes = Mp4Index::Bytes;
using namespace Mp4Boxes;

// More than any fragment holds; a damaged count must not fill the memory.
constexpr std::uint32_t maxSamples = 1 << 22;
constexpr std::uint32_t maxField = std::numeric_limits<std::uint32_t>::max();

constexpr std::uint32_t isNoKey = 0x10000; // a flag of samples

// Reads the big-endian fields of a box that begins with a version and flags. Beyond the end they are 0, and
// the reader is no longer valid.
class Reader {
public:
    explicit Reader(Bytes box) : mLeft(box)
    {
        skip(headerSize);
        mVersionAndFlags = next32();
    }

    std::uint32_t flags() const { return mVersionAndFlags & 0xffffff; }
    bool isLong() const { return mVersionAndFlags >> 24; } // times have 64 bits
    std::uint32_t next32()
    {
        const std::uint8_t* const field = mLeft.data();
        return skip(4) ? GST_READ_UINT32_BE(field) : 0;
    }
    std::uint64_t next64()
    {
        const std::uint64_t high = next32();
        return high << 32 | next32();
    }
    std::uint64_t nextTime() { return isLong() ? next64() : next32(); }
    bool skip(std::size_t size)
    {
        mValid = mValid && size <= mLeft.size();
        if (mValid) mLeft = mLeft.subspan(size);
        return mValid;
    }
    Bytes rest() const { return mLeft; }
    bool isValid() const { return mValid; }

private:
    Bytes mLeft;
    bool mValid = true;
    std::uint32_t mVersionAndFlags = 0;
};

template <class Values>
void repeat(Values& values, std::uint32_t value)
{
    if (values.empty() || values.back().value != value) values.push_back({0, value});
    ++values.back().count;
}

// Rounds up, or players would drop the end of the last sample.
std::uint64_t scaled(std::uint64_t time, std::uint32_t from, std::uint32_t to)
{
    return gst_util_uint64_scale_ceil(time, to, from);
}

// "mvhd", "tkhd" and "mdhd" begin alike: two dates, `between` bytes, and the duration. Those bytes begin with
// the timescale, or with the track's id.
std::uint32_t scaleOrIdOf(Bytes box)
{
    Reader reader(box);
    reader.skip(reader.isLong() ? 16 : 8);
    return reader.next32();
}

void writeHeader(Mp4Writer& file, Bytes box, std::size_t between, std::uint64_t duration)
{
    Reader reader(box);
    const bool isLong = reader.isLong() || duration > maxField;
    const auto put = [&](std::uint64_t value) { isLong ? file.put64(value) : file.put32(value); };
    const std::uint64_t created = reader.nextTime(), changed = reader.nextTime();
    const Bytes middle = reader.rest();
    if (!reader.skip(between)) return;
    reader.nextTime();

    const std::string type(typeOf(box));
    const Mp4Writer::Box header(file, type.c_str());
    file.put32(reader.flags() | std::uint32_t(isLong) << 24);
    put(created);
    put(changed);
    file.put(middle.first(between));
    put(duration);
    file.put(reader.rest());
}

struct Edit {
    std::uint64_t duration = 0;
    std::int64_t start = 0; // in the media; -1 for a pause
    std::uint32_t rate = 0;
};

std::vector<Edit> readEdits(Bytes elst)
{
    if (elst.empty()) return {};
    Reader reader(elst);
    std::vector<Edit> edits;
    for (std::uint32_t left = reader.next32(); left && reader.isValid(); --left) {
        const std::uint64_t duration = reader.nextTime(), start = reader.nextTime();
        edits.push_back(
            {duration, reader.isLong() ? std::int64_t(start) : std::int32_t(start), reader.next32()});
    }
    if (!reader.isValid()) edits.clear();
    return edits;
}

} // namespace

std::optional<Mp4Index> Mp4Index::fromFirst(std::vector<std::uint8_t> moov)
{
    Mp4Index index;
    index.mFirst = std::move(moov);
    return index.readTracks() ? std::optional(std::move(index)) : std::nullopt;
}

bool Mp4Index::readTracks()
{
    const Bytes moov(mFirst);
    const Bytes defaults = find(moov, {"mvex"});
    mTimescale = scaleOrIdOf(find(moov, {"mvhd"}));
    if (!mTimescale || defaults.empty()) return false;
    bool valid = true;
    valid &= forEach(moov.subspan(headerSize), [&](Bytes box) {
        if (typeOf(box) != "trak") return;
        Track& track = mTracks.emplace_back();
        track.box = box;
        track.id = scaleOrIdOf(find(box, {"tkhd"}));
        track.timescale = scaleOrIdOf(find(box, {"mdia", "mdhd"}));
        const Bytes samples = find(box, {"mdia", "minf", "stbl"});
        valid = valid && track.id && track.timescale && !samples.empty() && readSamples(track, samples);
    });
    forEach(defaults.subspan(headerSize), [&](Bytes box) {
        if (typeOf(box) != "trex") return;
        Reader ofTrack(box);
        const std::uint32_t id = ofTrack.next32();
        ofTrack.skip(4);
        const std::uint32_t duration = ofTrack.next32(), size = ofTrack.next32(), flags = ofTrack.next32();
        for (Track& track : mTracks)
            if (track.id == id) track.defaults = {duration, size, 0, !(flags & isNoKey)};
    });
    return valid && !mTracks.empty();
}

bool Mp4Index::readSamples(Track& track, Bytes sampleTable)
{
    const Bytes stts = find(sampleTable, {"stts"}), stsz = find(sampleTable, {"stsz"});
    const Bytes ctts = find(sampleTable, {"ctts"}), stss = find(sampleTable, {"stss"});
    if (stts.empty() || stsz.empty()) return false;

    Reader sizes(stsz);
    const std::uint32_t commonSize = sizes.next32(), count = sizes.next32();
    if (count > maxSamples) return false;
    std::vector<Sample> samples(count);
    for (Sample& sample : samples) sample.size = commonSize ? commonSize : sizes.next32();

    const auto fill = [&](Bytes box, std::uint32_t Sample::*field) {
        Reader runs(box);
        runs.skip(4);
        for (std::size_t at = 0; at < samples.size() && runs.isValid();) {
            const std::size_t end = std::min<std::size_t>(at + runs.next32(), samples.size());
            for (const std::uint32_t value = runs.next32(); at < end; ++at) samples[at].*field = value;
        }
        return runs.isValid();
    };
    if (!sizes.isValid() || !fill(stts, &Sample::duration)) return false;
    if (!ctts.empty() && !fill(ctts, &Sample::shift)) return false;
    if (!stss.empty()) {
        for (Sample& sample : samples) sample.isKey = false;
        Reader keys(stss);
        for (std::uint32_t left = keys.next32(); left && keys.isValid(); --left)
            if (const std::uint32_t number = keys.next32(); number && number <= count)
                samples[number - 1].isKey = true;
    }
    return readChunks(track, samples, sampleTable);
}

bool Mp4Index::readChunks(Track& track, std::span<const Sample> samples, Bytes sampleTable)
{
    const Bytes stsc = find(sampleTable, {"stsc"}), co64 = find(sampleTable, {"co64"});
    const Bytes stco = co64.empty() ? find(sampleTable, {"stco"}) : co64;
    if (stsc.empty() || stco.empty()) return false;
    Reader lengths(stsc), positions(stco);
    std::uint32_t lengthsLeft = lengths.next32(), length = 0;
    std::uint32_t nextChange = lengthsLeft ? lengths.next32() : 0;
    const std::uint32_t chunkCount = positions.next32();
    for (std::uint32_t number = 1; number <= chunkCount && !samples.empty(); ++number) {
        if (number == nextChange) {
            length = lengths.next32();
            lengths.skip(4);
            nextChange = --lengthsLeft ? lengths.next32() : 0;
        }
        const std::uint64_t position = co64.empty() ? positions.next32() : positions.next64();
        if (!lengths.isValid() || !positions.isValid()) return false;
        const auto chunk = samples.first(std::min<std::size_t>(length, samples.size()));
        track.add({position, {chunk.begin(), chunk.end()}});
        samples = samples.subspan(chunk.size());
    }
    return samples.empty();
}

bool Mp4Index::add(Bytes moof, std::uint64_t position)
{
    if (moof.size() < headerSize) return false;
    std::vector<Part> parts;
    bool valid = true;
    const auto read = [&](Bytes box) {
        if (!valid || typeOf(box) != "traf") return;
        std::optional<Part> part = readPart(box, position, isCutOff(box));
        valid = part.has_value() || isCutOff(box);
        if (part) parts.push_back(std::move(*part));
    };
    valid &= forEach(moof.subspan(headerSize), read, isCutOff(moof));
    if (!valid) return false;
    for (const Part& part : parts) {
        if (!part.track) continue;
        if (part.time) part.track->continueAt(*part.time);
        for (const Chunk& chunk : part.chunks) part.track->add(chunk);
    }
    return true;
}

bool Mp4Index::hasSamples() const
{
    return std::ranges::any_of(mTracks, [](const Track& track) { return !track.sizes.empty(); });
}

std::optional<Mp4Index::Part> Mp4Index::readPart(Bytes traf, std::uint64_t position, bool isCut)
{
    const Bytes tfhd = find(traf, {"tfhd"});
    if (tfhd.empty()) return {};
    Reader head(tfhd);
    const std::uint32_t has = head.flags(), id = head.next32();
    Part part;
    for (Track& track : mTracks)
        if (track.id == id) part.track = &track;
    if (!part.track) return part; // hidden, because it had no data when the file began

    part.defaults = part.track->defaults;
    part.base = part.end = has & hasBase ? head.next64() : position;
    if (has & hasDescription) head.skip(4);
    if (has & hasDuration) part.defaults.duration = head.next32();
    if (has & hasSize) part.defaults.size = head.next32();
    if (has & hasFlags) part.defaults.isKey = !(head.next32() & isNoKey);
    if (const Bytes tfdt = find(traf, {"tfdt"}); !tfdt.empty()) part.time = Reader(tfdt).nextTime();

    bool valid = head.isValid();
    const auto readRun = [&](Bytes box) {
        if (valid && !isCutOff(box) && typeOf(box) == "trun")
            valid = part.addRun(box, position); // the data precedes its "moof" box
    };
    valid &= forEach(traf.subspan(headerSize), readRun, isCut);
    return valid ? std::optional(std::move(part)) : std::nullopt;
}

bool Mp4Index::Part::addRun(Bytes trun, std::uint64_t limit)
{
    Reader run(trun);
    const std::uint32_t own = run.flags(), count = run.next32();
    const std::uint64_t begin = own & hasOffset ? base + std::int32_t(run.next32()) : end;
    Sample first = defaults;
    if (own & hasFirstFlags) first.isKey = !(run.next32() & isNoKey);
    if (count > maxSamples || begin > limit) return false;
    // Recordings of earlier versions have a run for each frame, also where they adjoin.
    if (chunks.empty() || begin != end) chunks.push_back({begin, {}});
    end = begin;
    for (std::uint32_t i = 0; i < count; ++i) {
        Sample sample = i ? defaults : first;
        if (own & ownDurations) sample.duration = run.next32();
        if (own & ownSizes) sample.size = run.next32();
        if (own & ownFlags) sample.isKey = !(run.next32() & isNoKey);
        if (own & ownShifts) sample.shift = run.next32();
        end += sample.size;
        if (!run.isValid() || end > limit) return false;
        chunks.back().samples.push_back(sample);
    }
    return true;
}

void Mp4Index::Track::add(const Chunk& chunk)
{
    if (chunk.samples.empty()) return;
    chunks.push_back(chunk.position);
    repeat(chunkLengths, std::uint32_t(chunk.samples.size()));
    for (const Sample& sample : chunk.samples) {
        sizes.push_back(sample.size);
        if (sample.isKey) keys.push_back(std::uint32_t(sizes.size()));
        repeat(durations, sample.duration);
        repeat(shifts, sample.shift);
        duration += sample.duration;
    }
}

// The start of a fragment is exact; the durations before it are rounded, and the last one may be missing.
void Mp4Index::Track::continueAt(std::uint64_t time)
{
    if (durations.empty() || time == duration) return;
    const std::uint32_t last = durations.back().value;
    if (time + last < duration || time - (duration - last) > maxField) return;
    const auto corrected = std::uint32_t(time - (duration - last));
    if (!--durations.back().count) durations.pop_back();
    repeat(durations, corrected);
    duration = time;
}

std::uint64_t Mp4Index::lengthOf(const Track& track) const
{
    const std::vector<Edit> edits = readEdits(find(track.box, {"edts", "elst"}));
    std::uint64_t length = 0, skipped = 0;
    for (const Edit& edit : edits)
        if (&edit != &edits.back())
            length += edit.duration;
        else if (edit.start > 0)
            skipped = std::min(std::uint64_t(edit.start), track.duration);
    return length + scaled(track.duration - skipped, track.timescale, mTimescale);
}

void Mp4Index::write(Mp4Writer& file) const
{
    const Mp4Writer::Box moov(file, "moov");
    std::uint64_t length = 0;
    for (const Track& track : mTracks) length = std::max(length, lengthOf(track));
    forEach(Bytes(mFirst).subspan(headerSize), [&](Bytes box) {
        const auto track =
            std::ranges::find_if(mTracks, [&](const Track& one) { return one.box.data() == box.data(); });
        if (track != mTracks.end()) {
            const Mp4Writer::Box trak(file, "trak");
            writeContent(file, *track, box);
        } else if (typeOf(box) == "mvhd") {
            writeHeader(file, box, 4, length);
        } else if (typeOf(box) != "mvex") {
            file.put(box);
        }
    });
}

void Mp4Index::writeContent(Mp4Writer& file, const Track& track, Bytes parent) const
{
    forEach(parent.subspan(headerSize), [&](Bytes box) {
        const std::string type(typeOf(box));
        if (type == "tkhd") {
            writeHeader(file, box, 8, lengthOf(track));
        } else if (type == "mdhd") {
            writeHeader(file, box, 4, track.duration);
        } else if (type == "elst") {
            writeEdits(file, track, box);
        } else if (type == "stbl") {
            writeSamples(file, track, box);
        } else if (type == "edts" || type == "mdia" || type == "minf") {
            const Mp4Writer::Box copy(file, type.c_str());
            writeContent(file, track, box);
        } else {
            file.put(box);
        }
    });
}

// The last edit plays the media. The first index did not know for how long.
void Mp4Index::writeEdits(Mp4Writer& file, const Track& track, Bytes elst) const
{
    std::vector<Edit> edits = readEdits(elst);
    if (edits.empty()) return file.put(elst);
    std::uint64_t before = 0;
    for (const Edit& edit : edits) before += edit.duration;
    before -= edits.back().duration;
    edits.back().duration = lengthOf(track) - before;

    const bool isLong = std::ranges::any_of(edits, [](const Edit& edit) {
        return edit.duration > maxField || edit.start != std::int32_t(edit.start);
    });
    const auto put = [&](std::uint64_t value) { isLong ? file.put64(value) : file.put32(value); };
    const Mp4Writer::Box copy(file, "elst");
    file.put32(std::uint32_t(isLong) << 24);
    file.put32(edits.size());
    for (const Edit& edit : edits) {
        put(edit.duration);
        put(std::uint64_t(edit.start));
        file.put32(edit.rate);
    }
}

void Mp4Index::writeSamples(Mp4Writer& file, const Track& track, Bytes sampleTable)
{
    const Mp4Writer::Box stbl(file, "stbl");
    file.put(find(sampleTable, {"stsd"}));
    const auto writeRepeated = [&](const char* type, std::uint32_t version,
                                   const std::vector<Repeated>& runs) {
        const Mp4Writer::Box box(file, type);
        file.put32(version << 24);
        file.put32(runs.size());
        for (const auto& [count, value] : runs) {
            file.put32(count);
            file.put32(value);
        }
    };
    const auto writeValues = [&](const char* type, const auto& values, bool isLong = false) {
        const Mp4Writer::Box box(file, type);
        file.put32(0);
        if (type == std::string_view("stsz")) file.put32(0); // no common size
        file.put32(values.size());
        for (const auto value : values) isLong ? file.put64(value) : file.put32(value);
    };

    writeRepeated("stts", 0, track.durations);
    const auto isNegative = [](const Repeated& run) { return std::int32_t(run.value) < 0; };
    if (track.shifts.size() > 1 || (!track.shifts.empty() && track.shifts[0].value))
        writeRepeated("ctts", std::ranges::any_of(track.shifts, isNegative), track.shifts);
    if (track.keys.size() < track.sizes.size()) writeValues("stss", track.keys);
    writeValues("stsz", track.sizes);
    {
        const Mp4Writer::Box stsc(file, "stsc");
        file.put32(0);
        file.put32(track.chunkLengths.size());
        std::uint32_t number = 1;
        for (const auto& [count, length] : track.chunkLengths) {
            file.put32(number);
            file.put32(length);
            file.put32(1); // the only sample description
            number += count;
        }
    }
    const bool isLong = std::ranges::any_of(track.chunks, [](std::uint64_t at) { return at > maxField; });
    writeValues(isLong ? "co64" : "stco", track.chunks, isLong);
}

} // namespace QVXSDK::Sink
