// Describes the contents of a media file.
#pragma once
#include <cstdint>
#include <qvxsdk/QvxFormat.h>
#include <qvxsdk/QvxList.h>

namespace QVXSDK {

struct QVXSDK_API QvxMediaInfo {
    struct QVXSDK_API QvxVideoTrack {
        QvxMediaCodec mCodec = MEDIA_CODEC_NONE;
        int mWidth = 0;
        int mHeight = 0;
        int mFrameRateNum = 0;
        int mFrameRateDen = 1;
        int mBitrate = 0; // bit/s
    };
    struct QVXSDK_API QvxAudioTrack {
        QvxMediaCodec mCodec = MEDIA_CODEC_NONE;
        int mChannels = 0;
        int mSampleRate = 0;
        int mBitrate = 0; // bit/s
    };

    // 1 MP4, 2 Matroska, 3 AVI, 4 QuickTime, 5 Flash, 7 JPEG, 8 PNG, 9 BMP, 10 fragmented MP4; 0 unknown
    int mContainer = 0;
    std::int64_t mDurationMS = 0;
    QvxList<QvxVideoTrack> mVideoTracks;
    QvxList<QvxAudioTrack> mAudioTracks;
};

} // namespace QVXSDK
