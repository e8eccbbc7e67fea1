// Which encoders work on this computer, and what they accept. The first call probes all of them, which
// takes a moment; the results are cached.
#pragma once
#include <qvxsdk/Encoder/QvxEncoderParam.h>
#include <qvxsdk/QvxList.h>
#include <qvxsdk/QvxResult.h>

namespace QVXSDK::Encoder {

struct QVXSDK_API QvxVideoEncoderCapability {
    int mMinBitrate = 0; // kbit/s
    int mMaxBitrate = 0;
    int mMinKeyFrameInterval = 0; // frames
    int mMaxKeyFrameInterval = 0;
    bool mHDRSupport = false; // accepts 10-bit video
};

struct QVXSDK_API QvxAudioEncoderCapability {
    int mMinBitrate = 0; // bit/s
    int mMaxBitrate = 0;
    int mMinBitratePerChannel = -1; // -1 no minimum
    QvxList<int> mSampleRates;      // Hz
    QvxList<int> mChannelCounts;
};

class QVXSDK_API QvxEncoderInfo {
public:
    static QvxList<QvxVideoEncoder> getSupportedVideoEncoders();
    static QvxList<QvxAudioEncoder> getSupportedAudioEncoders();
    // Return NOT_SUPPORTED and leave `capability` unchanged for an encoder that does not work here.
    static QvxResult getVideoEncoderCapability(QvxVideoEncoder encoder,
                                               QvxVideoEncoderCapability& capability);
    static QvxResult getAudioEncoderCapability(QvxAudioEncoder encoder,
                                               QvxAudioEncoderCapability& capability);
};

} // namespace QVXSDK::Encoder
