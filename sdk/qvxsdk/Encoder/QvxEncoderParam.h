// The parameters of a graph's encoder. One encoder can feed many recordings and streams.
#pragma once
#include <cstdint>
#include <qvxsdk/QvxFrameRate.h>
#include <qvxsdk/QvxResolution.h>

namespace QVXSDK::Encoder {

// QvxEncoderInfo::getSupportedVideoEncoders lists those that work on this computer.
enum QvxVideoEncoder : int {
    VIDEO_ENCODER_NONE = 0,   // no video
    VIDEO_ENCODER_BYPASS = 1, // the capture device's own H.264; no camera source offers it
    VIDEO_ENCODER_H264_VT = 2,
    VIDEO_ENCODER_H264_VT_HW = 3,
    VIDEO_ENCODER_H265_VT = 4,
    VIDEO_ENCODER_H265_VT_HW = 5,
    VIDEO_ENCODER_H264_SOFTWARE = 6,
    VIDEO_ENCODER_H264_HARDWARE = 7,
    VIDEO_ENCODER_H264_NVIDIA = 8,
    VIDEO_ENCODER_H265_SOFTWARE = 9,
    VIDEO_ENCODER_H265_HARDWARE = 10,
    VIDEO_ENCODER_H265_NVIDIA = 11,
    VIDEO_ENCODER_AV1_NVIDIA = 12,
    VIDEO_ENCODER_H264_AMD = 13,
    VIDEO_ENCODER_H265_AMD = 14,
    VIDEO_ENCODER_AV1_AMD = 15,
    VIDEO_ENCODER_H264_INTEL = 16,
    VIDEO_ENCODER_H265_INTEL = 17,
    VIDEO_ENCODER_H264_NVIDIA_EMBEDDED = 18,
    VIDEO_ENCODER_H265_NVIDIA_EMBEDDED = 19,
    VIDEO_ENCODER_H264_V4L2 = 20,
    VIDEO_ENCODER_H265_V4L2 = 21,
    VIDEO_ENCODER_AV1_SOFTWARE = 22,
};

enum QvxAudioEncoder : int {
    AUDIO_ENCODER_NONE = 0, // no audio
    AUDIO_ENCODER_BYPASS = 1,
    AUDIO_ENCODER_AAC_AT = 2,
    AUDIO_ENCODER_AAC = 3,
    AUDIO_ENCODER_AAC_LIBAV = 4,
    AUDIO_ENCODER_MP3 = 5,
    AUDIO_ENCODER_OPUS = 6,
};

enum QvxH264Profile : int {
    H264_PROFILE_BASELINE = 0,
    H264_PROFILE_MAIN = 1,
    H264_PROFILE_HIGH = 2,
    H264_PROFILE_CONSTRAINED_BASELINE = 3,
};
enum QvxH265Profile : int { H265_PROFILE_MAIN = 0 };
enum QvxAV1Profile : int { AV1_PROFILE_MAIN = 0 };

struct QVXSDK_API QvxVideoEncoderProfile {
    QvxVideoEncoder mEncoder = VIDEO_ENCODER_NONE;
    QvxResolution mResultion;  // even; at most 8192 x 8192 pixels, each side below 16384
    int mBitrate = 0;          // kbit/s
    QvxFrameRate mFrameRate;   // numerator 0 keeps the rate of the graph
    int mKeyFrameInterval = 0; // frames
    bool mKeepSourceAspectRatio = false;
    QvxH264Profile mH264Profile = H264_PROFILE_BASELINE;
    QvxH265Profile mH265Profile = H265_PROFILE_MAIN;
    QvxAV1Profile mAV1Profile = AV1_PROFILE_MAIN;
};

struct QVXSDK_API QvxAudioEncoderProfile {
    QvxAudioEncoder mEncoder = AUDIO_ENCODER_NONE;
    int mSampleRate = 0; // Hz
    int mChannel = 0;    // number of channels
    int mBitrate = 0;    // bit/s, unlike the video's
};

struct QVXSDK_API QvxEncoderParam {
    QvxVideoEncoderProfile mVideoProfile;
    QvxAudioEncoderProfile mAudioProfile;
};

// Settings for one vendor's encoders, for QvxGraph::setAdvancedVideoEncoderParam.
class QVXSDK_API QvxAdvancedVideoEncoderParam {
public:
    virtual ~QvxAdvancedVideoEncoderParam();

    QvxVideoEncoder mEncoder; // the encoder they are for; assignment never changes it

protected:
    explicit QvxAdvancedVideoEncoderParam(const QvxVideoEncoder& encoder) : mEncoder(encoder) {}
    QvxAdvancedVideoEncoderParam(const QvxAdvancedVideoEncoderParam&) = default;
    QvxAdvancedVideoEncoderParam& operator=(const QvxAdvancedVideoEncoderParam&) { return *this; }
};

class QVXSDK_API QvxAdvancedNVENCParam : public QvxAdvancedVideoEncoderParam {
public:
    explicit QvxAdvancedNVENCParam(const QvxVideoEncoder& encoder) : QvxAdvancedVideoEncoderParam(encoder) {}

    int mPreset = 0;    // 1 to 7: P1 to P7; else P4
    int mTune = 0;      // 2 low latency, 3 ultra-low latency, 4 lossless; else high quality
    int mMultiPass = 0; // 2 two passes at quarter resolution, 3 two full passes; else one pass
};

// Since the encoder was last started.
struct QVXSDK_API QvxEncoderStats {
    std::uint64_t mFrameCount = 0;
    std::uint64_t mDropCount = 0;
};

} // namespace QVXSDK::Encoder
