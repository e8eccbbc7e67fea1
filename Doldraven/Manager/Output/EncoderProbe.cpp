#include "Doldraven/Manager/Output/EncoderProbe.h"
#include "Doldraven/Manager/Output/EncoderChoice.h"

using namespace QVXSDK::Encoder;

namespace {

VideoEncoderSupport probe()
{
    // This also loads the AAC encoder's plug-in. That takes 80 ms and blocks all element creation and every
    // other library that is being loaded, which is too long on air and would delay the window at the start.
    const SupportedEncoders found = SupportedEncoders::query();
    const auto has = [&](auto... kinds) { return (found.video.contains(kinds) || ...); };
    const auto canRecordHdr = [&](auto... kinds) { return (found.tenBitVideo.contains(kinds) || ...); };
    const bool tenBitAv1 = canRecordHdr(VIDEO_ENCODER_AV1_NVIDIA, VIDEO_ENCODER_AV1_AMD);
    return {.h264 = has(VIDEO_ENCODER_H264_VT, VIDEO_ENCODER_H264_VT_HW, VIDEO_ENCODER_H264_SOFTWARE,
                        VIDEO_ENCODER_H264_HARDWARE, VIDEO_ENCODER_H264_NVIDIA, VIDEO_ENCODER_H264_AMD),
            .hevc = has(VIDEO_ENCODER_H265_VT, VIDEO_ENCODER_H265_VT_HW, VIDEO_ENCODER_H265_SOFTWARE,
                        VIDEO_ENCODER_H265_HARDWARE, VIDEO_ENCODER_H265_NVIDIA, VIDEO_ENCODER_H265_AMD),
            .av1 = has(VIDEO_ENCODER_AV1_NVIDIA, VIDEO_ENCODER_AV1_AMD, VIDEO_ENCODER_AV1_SOFTWARE),
            .nvidiaH264 = has(VIDEO_ENCODER_H264_NVIDIA),
            .nvidiaHevc = has(VIDEO_ENCODER_H265_NVIDIA),
            .nvidiaAv1 = has(VIDEO_ENCODER_AV1_NVIDIA),
            .tenBit = tenBitAv1 || canRecordHdr(VIDEO_ENCODER_H265_NVIDIA, VIDEO_ENCODER_H265_AMD),
            .tenBitAv1 = tenBitAv1};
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
