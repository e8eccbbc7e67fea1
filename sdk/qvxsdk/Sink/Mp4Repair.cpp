#include "qvxsdk/Sink/Mp4Repair.h"
#include "platform/files/files.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Sink/DiskWork.h"
#include "qvxsdk/Sink/Mp4Boxes.h"
#include "qvxsdk/Sink/Mp4Index.h"
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "Mp4Repair";
using Mp4Boxes::headerSize;
using Mp4Boxes::longHeaderSize;

struct Contents {
    std::optional<Mp4Index> index;
    // Of what becomes the header of all media data: the first "mdat" box, or the placeholder that earlier
    // versions wrote before it.
    std::optional<std::uint64_t> dataPosition;
};

Contents readContents(Mp4Boxes::FileReader& file, const std::stop_token& stop)
{
    Contents contents;
    std::optional<Mp4Boxes::Box> before;
    for (std::uint64_t position = 0; !stop.stop_requested();) {
        const std::optional<Mp4Boxes::Box> box = file.readBox(position);
        if (!box || (box->isCut && box->type != "moof")) break;
        if (box->type == "mdat" && !contents.dataPosition) {
            const bool hasPlaceholder = before && before->size == headerSize && before->type != "mdat";
            if (box->headerSize != longHeaderSize && !hasPlaceholder) break;
            contents.dataPosition = box->headerSize == longHeaderSize ? position : before->position;
        } else if (box->type == "moov") {
            // A second one is that of an earlier version at the end, which has not become valid.
            if (contents.index) break;
            contents.index = Mp4Index::fromFirst(file.readContent(*box));
            if (!contents.index) break;
        } else if (box->type == "moof" && contents.index) {
            if (!contents.index->add(file.readContent(*box), position) && !file.hasFailed())
                QVX_LOG(WARNING, "The fragment at %llu is damaged.",
                        static_cast<unsigned long long>(position));
        }
        position += box->size;
        before = box;
    }
    return contents;
}

} // namespace

int appendIndex(int file, std::uint64_t size, const Mp4Index& index, std::uint64_t& indexPosition)
{
    Mp4Writer writer(file, size);
    {
        // Players that open the file meanwhile must skip it.
        const Mp4Writer::Box hidden(writer, "free");
        indexPosition = writer.position();
        index.write(writer);
    }
    return writer.flush();
}

int makeIndexValid(int file, std::uint64_t dataPosition, std::uint64_t indexPosition)
{
    std::uint8_t header[longHeaderSize] = {0, 0, 0, 1, 'm', 'd', 'a', 't'};
    GST_WRITE_UINT64_BE(header + headerSize, indexPosition - dataPosition);
    return vc::files::writeAll(file, dataPosition, std::as_bytes(std::span(header)));
}

Mp4RepairResult repairMp4(int file, const std::stop_token& stop)
{
    struct stat before {};
    if (::fstat(file, &before) != 0) return Mp4RepairResult::Postponed;
    if (!S_ISREG(before.st_mode)) return Mp4RepairResult::NotPossible;
    ::posix_fadvise(file, 0, 0, POSIX_FADV_RANDOM); // reads the index boxes only

    Mp4Boxes::FileReader reader(file, std::uint64_t(before.st_size));
    const Contents contents = readContents(reader, stop);
    if (stop.stop_requested() || reader.hasFailed()) return Mp4RepairResult::Postponed;
    if (!contents.index || !contents.index->hasSamples() || !contents.dataPosition)
        return Mp4RepairResult::NotPossible;

    std::uint64_t indexPosition = 0;
    int error = appendIndex(file, std::uint64_t(before.st_size), *contents.index, indexPosition);
    if (!error) error = storeData(file);
    if (error && ::ftruncate(file, before.st_size) != 0)
        QVX_LOG(WARNING, "Cannot restore the size of the file.");
    if (!error) error = makeIndexValid(file, *contents.dataPosition, indexPosition);
    if (!error) error = storeData(file);
    if (error) QVX_LOG(WARNING, "Cannot write the index: %s", std::strerror(error));
    const timespec times[] = {before.st_atim, before.st_mtim};
    ::futimens(file, times);
    return error ? Mp4RepairResult::Postponed : Mp4RepairResult::Complete;
}

} // namespace QVXSDK::Sink
