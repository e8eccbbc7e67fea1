// The parameters of a recording.
#pragma once
#include <qvxsdk/QvxString.h>

namespace QVXSDK::Sink {

enum QvxRecordFormat : int {
    RECORD_FORMAT_NONE = 0,
    RECORD_FORMAT_MP4 = 1,
    RECORD_FORMAT_QUICKTIME = 2,
    RECORD_FORMAT_MP3 = 3, // audio only, from an encoder without video
};

struct QVXSDK_API QvxRecordParam {
    int mFileFormat = RECORD_FORMAT_NONE;
    QvxWString mOutputPath;
};

} // namespace QVXSDK::Sink
