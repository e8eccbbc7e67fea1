#include "qvxsdk/Sink/Mp4Index.h"
#include "qvxsdk/Sink/Mp4Boxes.h"
#include <algorithm>
#include <limits>

namespace QVXSDK::Sink {
namespace {

using Bytes = Mp4Index::Bytes;
using Mp4Boxes::forEach;
using Mp4Boxes::headerSize;
using Mp4Boxes::isCutOff;
using Mp4Boxes::typeOf;

// More than any fragment holds; a damaged count must not fill the memory.
constexpr std::uint32_t maxSamples = 1 << 22;
constexpr std::uint32_t maxField = std::numeric_limits<std::uint32_t>::max();

// Flags of "tfhd", "trun" and of samples.
constexpr std::uint32_t hasBase = 0x1, hasDescription = 0x2, hasDuration = 0x8, hasSize = 0x10,
                        hasFlags = 0x20;
constexpr std::uint32_t hasOffset = 0x1, hasFirstFlags = 0x4, ownDurations = 0x100, ownSizes = 0x200,
                        ownFlags = 0x400, ownShifts = 0x800;
constexpr std::uint32_t isNoKey = 0x10000;

// Reads big-endian fields. Beyond the end they are 0, and the reader is no longer valid.
class Reader {
public:
    explicit Reader(Bytes box) : mLeft(box) { skip(headerSize); }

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
    std::uint64_t next(bool isLong) { return isLong ? next64() : next32(); }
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
};

// Empty if there is none.
Bytes find(Bytes parent, std::initializer_list<std::string_view> path)
{
    for (const std::string_view type : path) {
        Bytes found;
        forEach(parent.subspan(headerSize), [&](Bytes box) {
            if (found.empty() && typeOf(box) == type) found = box;
        });
        if (found.empty()) return {};
        parent = found;
    }
    return parent;
}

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

// "mvhd", "tkhd" and "mdhd" begin alike: version, two dates, `between` bytes, and the duration.
void writeHeader(Mp4Writer& file, Bytes box, std::size_t between, std::uint64_t duration)
{
    Reader reader(box);
    const std::uint32_t version = reader.next32();
    const bool wasLong = version >> 24, isLong = wasLong || duration > maxField;
    const auto put = [&](std::uint64_t value) { isLong ? file.put64(value) : file.put32(value); };
    const std::uint64_t created = reader.next(wasLong), changed = reader.next(wasLong);
    const Bytes middle = reader.rest();
    if (!reader.skip(between)) return;
    reader.next(wasLong);

    const std::string type(typeOf(box));
    const Mp4Writer::Box header(file, type.c_str());
    file.put32((version & 0xffffff) | std::uint32_t(isLong) << 24);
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
    const bool isLong = reader.next32() >> 24;
    std::vector<Edit> edits;
    for (std::uint32_t left = reader.next32(); left && reader.isValid(); --left) {
        const std::uint64_t duration = reader.next(isLong);
        const std::uint64_t start = reader.next(isLong);
        edits.push_back({duration, isLong ? std::int64_t(start) : std::int32_t(start), reader.next32()});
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
    const Bytes header = find(moov, {"mvhd"}), defaults = find(moov, {"mvex"});
    if (header.empty() || defaults.empty()) return false;
    Reader reader(header);
    const bool isLong = reader.next32() >> 24;
    reader.skip(isLong ? 16 : 8);
    mTimescale = reader.next32();

    bool valid = reader.isValid() && mTimescale;
    valid &= forEach(moov.subspan(headerSize), [&](Bytes box) {
        if (typeOf(box) != "trak") return;
        Track& track = mTracks.emplace_back();
        track.box = box;
        const Bytes tkhd = find(box, {"tkhd"}), mdhd = find(box, {"mdia", "mdhd"});
        const Bytes samples = find(box, {"mdia", "minf", "stbl"});
        valid = valid && !tkhd.empty() && !mdhd.empty() && !samples.empty();
        if (!valid) return;
        Reader ofTrack(tkhd), ofMedia(mdhd);
        ofTrack.skip(ofTrack.next32() >> 24 ? 16 : 8);
        track.id = ofTrack.next32();
        ofMedia.skip(ofMedia.next32() >> 24 ? 16 : 8);
        track.timescale = ofMedia.next32();
        valid = ofTrack.isValid() && ofMedia.isValid() && track.timescale && readSamples(track, samples);
    });
    forEach(defaults.subspan(headerSize), [&](Bytes box) {
        if (typeOf(box) != "trex") return;
        Reader ofTrack(box);
        ofTrack.skip(4);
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
    const Bytes stsc = find(sampleTable, {"stsc"}), ctts = find(sampleTable, {"ctts"});
    const Bytes stss = find(sampleTable, {"stss"}), co64 = find(sampleTable, {"co64"});
    const Bytes stco = co64.empty() ? find(sampleTable, {"stco"}) : co64;
    if (stts.empty() || stsz.empty() || stsc.empty() || stco.empty()) return false;

    Reader sizes(stsz);
    sizes.skip(4);
    const std::uint32_t commonSize = sizes.next32(), count = sizes.next32();
    if (count > maxSamples) return false;
    std::vector<Sample> samples(count);
    for (Sample& sample : samples) sample.size = commonSize ? commonSize : sizes.next32();

    const auto fill = [&](Bytes box, std::uint32_t Sample::*field) {
        Reader runs(box);
        runs.skip(8);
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
        keys.skip(4);
        for (std::uint32_t left = keys.next32(); left && keys.isValid(); --left)
            if (const std::uint32_t number = keys.next32(); number && number <= count)
                samples[number - 1].isKey = true;
    }

    Reader lengths(stsc), positions(stco);
    lengths.skip(4);
    positions.skip(4);
    std::uint32_t lengthsLeft = lengths.next32(), length = 0;
    std::uint32_t nextChange = lengthsLeft ? lengths.next32() : 0;
    const std::uint32_t chunkCount = positions.next32();
    std::size_t at = 0;
    for (std::uint32_t number = 1; number <= chunkCount && at < samples.size(); ++number) {
        if (lengthsLeft && number == nextChange) {
            length = lengths.next32();
            lengths.skip(4);
            nextChange = --lengthsLeft ? lengths.next32() : 0;
        }
        const std::uint64_t position = positions.next(!co64.empty());
        const std::size_t end = std::min<std::size_t>(at + length, samples.size());
        if (!lengths.isValid() || !positions.isValid()) return false;
        track.add({position, {samples.begin() + std::ptrdiff_t(at), samples.begin() + std::ptrdiff_t(end)}});
        at = end;
    }
    return at == samples.size();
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

std::optional<Mp4Index::Part> Mp4Index::readPart(Bytes traf, std::uint64_t position, bool isCut)
{
    const Bytes tfhd = find(traf, {"tfhd"});
    if (tfhd.empty()) return {};
    Reader head(tfhd);
    const std::uint32_t has = head.next32(), id = head.next32();
    Part part;
    for (Track& track : mTracks)
        if (track.id == id) part.track = &track;
    if (!part.track) return part; // hidden, because it had no data when the file began

    Sample defaults = part.track->defaults;
    const std::uint64_t base = has & hasBase ? head.next64() : position;
    if (has & hasDescription) head.skip(4);
    if (has & hasDuration) defaults.duration = head.next32();
    if (has & hasSize) defaults.size = head.next32();
    if (has & hasFlags) defaults.isKey = !(head.next32() & isNoKey);
    if (const Bytes tfdt = find(traf, {"tfdt"}); !tfdt.empty()) {
        Reader reader(tfdt);
        const bool isLong = reader.next32() >> 24;
        part.time = reader.next(isLong);
    }

    std::uint64_t next = base;
    bool valid = head.isValid();
    const auto readRun = [&](Bytes box) {
        if (!valid || isCutOff(box) || typeOf(box) != "trun") return;
        Reader run(box);
        const std::uint32_t own = run.next32(), count = run.next32();
        const std::uint64_t end = next;
        if (own & hasOffset) next = base + std::uint64_t(std::int64_t(std::int32_t(run.next32())));
        Sample first = defaults;
        if (own & hasFirstFlags) first.isKey = !(run.next32() & isNoKey);
        // The muxer begins a run for each frame, also where they adjoin.
        if (part.chunks.empty() || next != end) part.chunks.push_back({next, {}});
        valid = count <= maxSamples && next <= position;
        for (std::uint32_t i = 0; i < count && valid; ++i) {
            Sample sample = i ? defaults : first;
            if (own & ownDurations) sample.duration = run.next32();
            if (own & ownSizes) sample.size = run.next32();
            if (own & ownFlags) sample.isKey = !(run.next32() & isNoKey);
            if (own & ownShifts) sample.shift = run.next32();
            next += sample.size;
            valid = run.isValid() && next <= position; // the data precedes its "moof" box
            part.chunks.back().samples.push_back(sample);
        }
    };
    valid &= forEach(traf.subspan(headerSize), readRun, isCut);
    return valid ? std::optional(std::move(part)) : std::nullopt;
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

// The muxer learns the duration of a fragment's last sample only afterwards.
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

// The last edit plays the media, and ended with the first fragment.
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
