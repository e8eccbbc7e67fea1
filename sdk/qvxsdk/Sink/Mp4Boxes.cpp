#include "qvxsdk/Sink/Mp4Boxes.h"
#include "platform/descriptor.h"
#include "qvxsdk/Log/Logger.h"
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>

namespace QVXSDK::Sink::Mp4Boxes {
namespace {

const char logTag[] = "Mp4Boxes";
constexpr std::uint64_t maxIndexSize = 64 << 20; // of one fragment; a damaged size must not fill the memory

} // namespace

std::optional<Box> FileReader::readBox(std::uint64_t position)
{
    std::uint8_t header[longHeaderSize];
    if (position > mSize || mSize - position < sizeof header || !read(position, header)) return {};
    Box box{position, GST_READ_UINT32_BE(header), headerSize, std::string(typeOf(header))};
    if (box.size == 1) {
        box.size = GST_READ_UINT64_BE(header + headerSize);
        box.headerSize = longHeaderSize;
    }
    box.isCut = box.size > mSize - position;
    if (box.isCut) box.size = mSize - position;
    return box.size >= box.headerSize ? std::optional(box) : std::nullopt;
}

std::vector<std::uint8_t> FileReader::readContent(const Box& box)
{
    std::vector<std::uint8_t> content(box.size <= maxIndexSize ? box.size : headerSize);
    read(box.position, content);
    return content;
}

bool FileReader::read(std::uint64_t position, std::span<std::uint8_t> to)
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

void cutAfterLast(const std::string& path)
{
    const vc::Descriptor file(::open(path.c_str(), O_RDWR | O_CLOEXEC));
    struct stat state {};
    if (!file || ::fstat(file.get(), &state) != 0) return;
    FileReader reader(file.get(), std::uint64_t(state.st_size));
    std::uint64_t end = 0;
    for (auto box = reader.readBox(0); box && !box->isCut; box = reader.readBox(end)) end += box->size;
    if (reader.hasFailed() || !end || end == std::uint64_t(state.st_size)) return;
    if (::ftruncate(file.get(), off_t(end)) != 0)
        QVX_LOG(WARNING, "%s ends in an incomplete box: %s", path.c_str(), std::strerror(errno));
}

} // namespace QVXSDK::Sink::Mp4Boxes
