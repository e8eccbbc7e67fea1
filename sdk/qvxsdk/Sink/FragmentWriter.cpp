#include "qvxsdk/Sink/FragmentWriter.h"
#include "qvxsdk/Sink/DiskWork.h"
#include "qvxsdk/Sink/Mp4Repair.h"
#include "qvxsdk/Sink/MuxerFixes.h"
#include <cerrno>
#include <utility>

namespace QVXSDK::Sink {
namespace {

// Becomes the header of all that is written until the end (makeIndexValid()).
constexpr std::uint8_t noData[] = {0, 0, 0, 1, 'm', 'd', 'a', 't', 0, 0, 0, 0, 0, 0, 0, 16};

} // namespace

int FragmentWriter::write(std::span<const std::uint8_t> data)
{
    if (MuxerFixes::isIndex(data)) return writeFirstIndex({data.begin(), data.end()});
    if (MuxerFixes::isFragment(data)) {
        mFragment.assign(data.begin(), data.end());
        mDataEnd = 0;
        return 0;
    }
    if (!mFragment.empty() && !mDataEnd) {
        const std::uint32_t size = GST_READ_UINT32_BE(data.data());
        MuxerFixes::putAfterData(mFragment, size);
        mDataEnd = mFile.getSize() + size;
    }
    const int error = mFile.write(data);
    return error || mFragment.empty() || mFile.getSize() < mDataEnd ? error : writeFragment();
}

int FragmentWriter::writeFirstIndex(std::vector<std::uint8_t> moov)
{
    MuxerFixes::hideEmptyTracks(moov);
    MuxerFixes::fixOpusHeaders(moov);
    MuxerFixes::delayAudio(moov, mAudioStart);
    mDataPosition = mFile.getSize();
    if (const int error = mFile.write(noData)) return error;
    if (const int error = mFile.write(moov)) return error;
    mIndex = Mp4Index::fromFirst(std::move(moov));
    return mFile.flush();
}

int FragmentWriter::writeFragment()
{
    if (mIndex && !mIndex->add(mFragment, mFile.getSize())) mIndex.reset();
    const int error = mFile.write(std::exchange(mFragment, {}));
    return error ? error : mFile.flush();
}

int FragmentWriter::complete()
{
    if (!mFile.wasOpened()) return 0;
    if (!mIndex) return EBADMSG; // the file plays, and the next start tries to complete it
    return mFile.finish([this](int file, std::uint64_t size) {
        std::uint64_t position = 0;
        int error = appendIndex(file, size, *mIndex, position);
        if (!error) error = storeData(file);
        return error ? error : makeIndexValid(file, mDataPosition, position);
    });
}

} // namespace QVXSDK::Sink
