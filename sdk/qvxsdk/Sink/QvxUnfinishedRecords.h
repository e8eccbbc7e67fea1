// The user's recordings that were cut off by a crash, a power cut or a full disk, whichever program made
// them.
#pragma once
#include <qvxsdk/QvxList.h>
#include <qvxsdk/QvxString.h>
#include <stop_token>

namespace QVXSDK::Sink {

class QVXSDK_API QvxUnfinishedRecords {
public:
    // Completes their files, so that every player shows them whole, and appends their paths. Recordings that
    // are still being written are left alone. A file that cannot be changed now, or not before the stop,
    // stays as it is for the next call.
    //
    // Blocks, and gives the calling thread the lowest priority for the processor and the disk.
    static void complete(QvxList<QvxString>& completed, const std::stop_token& stop = {});
};

} // namespace QVXSDK::Sink
