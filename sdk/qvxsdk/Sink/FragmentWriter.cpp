#include "qvxsdk/Sink/FragmentWriter.h"
#include "platform/descriptor.h"
#include "qvxsdk/Sink/Mp4Repair.h"
#include "qvxsdk/Sink/MuxerFixes.h"
#include <cerrno>
#include <fcntl.h>
#include <memory>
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

int FragmentWriter::complete(std::function<int()>& makeValid)
{
    if (!mFile.wasOpened()) return 0;
    if (!mIndex) return EBADMSG; // the file plays, and the next start tries to complete it
    return mFile.finish([&](int file, std::uint64_t size) {
        const auto own = std::make_shared<vc::Descriptor>(::fcntl(file, F_DUPFD_CLOEXEC, 0));
        if (!*own) return errno;
        std::uint64_t position = 0;
        const int error = appendIndex(file, size, *mIndex, position);
        makeValid = [=, data = mDataPosition] { return makeIndexValid(own->get(), data, position); };
        return error;
    });
}

} // namespace QVXSDK::Sink
