#include "qvxsdk/Sink/Mp4Repair.h"
#include "platform/descriptor.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Sink/Mp4Index.h"
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <gst/gst.h>
#include <sys/stat.h>
#include <unistd.h>

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "Mp4Repair";
constexpr std::size_t headerSize = 8, longHeaderSize = 16;
constexpr std::uint64_t maxIndexSize = 64 << 20; // of one fragment; a damaged size must not fill the memory

struct Box {
    std::uint64_t position = 0;
    std::uint64_t size = 0;
    std::size_t headerSize = 0;
    char type[4] = {};
    bool isCut = false; // the file ends before it

    bool is(const char* name) const { return std::memcmp(type, name, sizeof type) == 0; }
};

class BoxReader {
public:
    BoxReader(int file, std::uint64_t size) : mFile(file), mSize(size) {}

    // Returns nothing at the end of the file, and where there is no box.
    std::optional<Box> readBox(std::uint64_t position)
    {
        std::uint8_t header[longHeaderSize];
        if (position + sizeof header > mSize || !read(position, header)) return {};
        Box box{position, GST_READ_UINT32_BE(header), headerSize};
        if (box.size == 1) {
            box.size = GST_READ_UINT64_BE(header + headerSize);
            box.headerSize = longHeaderSize;
        }
        std::memcpy(box.type, header + 4, sizeof box.type);
        box.isCut = box.size > mSize - position;
        if (box.isCut) box.size = mSize - position;
        return box.size >= box.headerSize ? std::optional(box) : std::nullopt;
    }
    std::vector<std::uint8_t> readContent(const Box& box)
    {
        std::vector<std::uint8_t> content(box.size <= maxIndexSize ? box.size : headerSize);
        read(box.position, content);
        return content;
    }
    bool read(std::uint64_t position, std::span<std::uint8_t> to)
    {
        while (!to.empty() && !mFailed) {
            const ssize_t count = ::pread(mFile, to.data(), to.size(), off_t(position));
            if (count < 0 && errno == EINTR) continue;
            mFailed = count <= 0;
            if (mFailed) break;
            to = to.subspan(std::size_t(count));
            position += std::uint64_t(count);
        }
        return !mFailed;
    }
    // The drive failed. What was read is not the whole file.
    bool hasFailed() const { return mFailed; }

private:
    const int mFile;
    const std::uint64_t mSize;
    bool mFailed = false;
};

struct Contents {
    std::optional<Mp4Index> index;
    // Of what becomes the header of all media data: the first "mdat" box, with the placeholder before it.
    std::optional<std::uint64_t> dataPosition;
};

Contents readContents(BoxReader& file, const std::stop_token& stop)
{
    Contents contents;
    std::optional<Box> before;
    for (std::uint64_t position = 0; !stop.stop_requested();) {
        const std::optional<Box> box = file.readBox(position);
        if (!box || (box->isCut && !box->is("moof"))) break;
        if (box->is("mdat") && !contents.dataPosition) {
            const bool hasPlaceholder = before && before->size == headerSize && !before->is("mdat");
            if (box->headerSize != longHeaderSize && !hasPlaceholder) break;
            contents.dataPosition = box->headerSize == longHeaderSize ? position : before->position;
        } else if (box->is("moov")) {
            // A second one is the muxer's own at the end, which has not become valid.
            if (contents.index) break;
            contents.index = Mp4Index::fromFirst(file.readContent(*box));
            if (!contents.index) break;
        } else if (box->is("moof") && contents.index) {
            if (!contents.index->add(file.readContent(*box), position) && !file.hasFailed())
                QVX_LOG(WARNING, "The fragment at %llu is damaged.",
                        static_cast<unsigned long long>(position));
        }
        position += box->size;
        before = box;
    }
    return contents;
}

// These two return 0 or an `errno`.

int appendIndex(Mp4Writer& writer, const Mp4Index& index, std::uint64_t& indexPosition)
{
    {
        // Players that open the file meanwhile must skip it.
        const Mp4Writer::Box hidden(writer, "free");
        indexPosition = writer.position();
        index.write(writer);
    }
    return writer.flush();
}

// The file is valid with either header, so a failure needs no repair.
int makeIndexValid(int file, std::uint64_t dataPosition, std::uint64_t indexPosition)
{
    std::uint8_t header[longHeaderSize] = {0, 0, 0, 1, 'm', 'd', 'a', 't'};
    GST_WRITE_UINT64_BE(header + headerSize, indexPosition - dataPosition);
    const bool written = ::pwrite(file, header, sizeof header, off_t(dataPosition)) == sizeof header;
    return written && ::fdatasync(file) == 0 ? 0 : errno;
}

} // namespace

Mp4RepairResult repairMp4(const std::string& path, const std::stop_token& stop)
{
    const vc::Descriptor file(::open(path.c_str(), O_RDWR | O_CLOEXEC | O_NONBLOCK));
    struct stat before {};
    if (!file || ::fstat(file.get(), &before) != 0) return Mp4RepairResult::Postponed;
    if (!S_ISREG(before.st_mode)) return Mp4RepairResult::NotPossible;
    ::posix_fadvise(file.get(), 0, 0, POSIX_FADV_RANDOM); // reads the index boxes only

    BoxReader reader(file.get(), std::uint64_t(before.st_size));
    const Contents contents = readContents(reader, stop);
    if (stop.stop_requested() || reader.hasFailed()) return Mp4RepairResult::Postponed;
    if (!contents.index || !contents.dataPosition) return Mp4RepairResult::NotPossible;

    Mp4Writer writer(file.get(), std::uint64_t(before.st_size));
    std::uint64_t indexPosition = 0;
    int error = appendIndex(writer, *contents.index, indexPosition);
    if (!error && ::fdatasync(file.get()) != 0) error = errno;
    if (!error)
        error = makeIndexValid(file.get(), *contents.dataPosition, indexPosition);
    else if (::ftruncate(file.get(), before.st_size) != 0)
        QVX_LOG(WARNING, "Cannot restore the size of %s.", path.c_str());
    if (error) QVX_LOG(WARNING, "Cannot complete %s: %s", path.c_str(), std::strerror(error));
    const timespec times[] = {before.st_atim, before.st_mtim};
    ::futimens(file.get(), times);
    return error ? Mp4RepairResult::Postponed : Mp4RepairResult::Complete;
}

} // namespace QVXSDK::Sink
