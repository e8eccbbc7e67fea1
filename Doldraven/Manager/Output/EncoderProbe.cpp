#include "Doldraven/Manager/Output/EncoderProbe.h"
#include <qvxsdk/Encoder/QvxEncoderInfo.h>

using namespace QVXSDK::Encoder;

namespace {

VideoEncoderSupport probe()
{
    // Loads the AAC encoder's plug-in. That takes 80 ms and blocks all element creation and every other
    // library that is being loaded, which is too long on air and would delay the window at the start.
    std::ignore = QvxEncoderInfo::getSupportedAudioEncoders();
    const auto encoders = QvxEncoderInfo::getSupportedVideoEncoders();
    const auto has = [&](auto... kinds) { return (std::ranges::count(encoders, kinds) + ...) > 0; };
    const auto takesTenBits = [](QvxVideoEncoder encoder) {
        QvxVideoEncoderCapability capability;
        return QvxEncoderInfo::getVideoEncoderCapability(encoder, capability) == QVXSDK::SUCCESS &&
               capability.mHDRSupport;
    };
    const QvxVideoEncoder hdrEncoders[] = {VIDEO_ENCODER_H265_NVIDIA, VIDEO_ENCODER_AV1_NVIDIA,
                                           VIDEO_ENCODER_H265_AMD, VIDEO_ENCODER_AV1_SOFTWARE};
    return {.h264 = has(VIDEO_ENCODER_H264_VT, VIDEO_ENCODER_H264_VT_HW, VIDEO_ENCODER_H264_SOFTWARE,
                        VIDEO_ENCODER_H264_HARDWARE, VIDEO_ENCODER_H264_NVIDIA, VIDEO_ENCODER_H264_AMD),
            .hevc = has(VIDEO_ENCODER_H265_VT, VIDEO_ENCODER_H265_VT_HW, VIDEO_ENCODER_H265_SOFTWARE,
                        VIDEO_ENCODER_H265_HARDWARE, VIDEO_ENCODER_H265_NVIDIA, VIDEO_ENCODER_H265_AMD),
            .av1 = has(VIDEO_ENCODER_AV1_NVIDIA, VIDEO_ENCODER_AV1_SOFTWARE),
            .nvidiaH264 = has(VIDEO_ENCODER_H264_NVIDIA),
            .nvidiaHevc = has(VIDEO_ENCODER_H265_NVIDIA),
            .nvidiaAv1 = has(VIDEO_ENCODER_AV1_NVIDIA),
            .amdH264 = has(VIDEO_ENCODER_H264_AMD),
            .amdHevc = has(VIDEO_ENCODER_H265_AMD),
            .amdAv1 = has(VIDEO_ENCODER_AV1_SOFTWARE), // stands in for that vendor's encoder
            .tenBit = std::ranges::any_of(hdrEncoders, takesTenBits)};
}

} // namespace

void EncoderProbe::start(std::function<void()> finished)
{
    if (std::exchange(m_used, true)) return;
    m_worker.post(probe, [this, finished = std::move(finished)](const VideoEncoderSupport& support) {
        m_support = support;
        finished();
    });
}

void EncoderProbe::stop()
{
    m_used = true;
    m_worker.wait();
}
