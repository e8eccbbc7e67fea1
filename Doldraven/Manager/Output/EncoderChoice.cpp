#include "Doldraven/Manager/Output/EncoderChoice.h"
#include "Doldraven/Util/Settings/VideoCodec.h"
#include <qvxsdk/Encoder/QvxEncoderInfo.h>

using namespace QVXSDK::Encoder;

namespace {

constexpr int sampleRate = 48000;
constexpr int surroundChannels = 6;
constexpr int maxKeyFrameInterval = 1000; // frames; the SDK refuses more
constexpr VideoMode softwareLimit{{1920, 1080}, 60};

QList<QvxVideoEncoder> videoPreference(VideoCodec codec, bool hdr)
{
    const QList av1{VIDEO_ENCODER_AV1_NVIDIA, VIDEO_ENCODER_AV1_AMD};
    const QList hdrHevc{VIDEO_ENCODER_H265_NVIDIA, VIDEO_ENCODER_H265_AMD};
    const QList otherHevc{VIDEO_ENCODER_H265_HARDWARE, VIDEO_ENCODER_H265_SOFTWARE};
    const QList h264{VIDEO_ENCODER_H264_NVIDIA, VIDEO_ENCODER_H264_AMD, VIDEO_ENCODER_H264_HARDWARE,
                     VIDEO_ENCODER_H264_SOFTWARE};

    if (hdr) return codec == VideoCodec::AV1 ? av1 + hdrHevc : hdrHevc;
    switch (codec) {
    case VideoCodec::H264:
        break;
    case VideoCodec::HEVC:
        return hdrHevc + otherHevc + h264;
    case VideoCodec::AV1:
        return av1 + QList{VIDEO_ENCODER_AV1_SOFTWARE} + h264;
    }
    return h264;
}

template <class Kind>
bool pickFirst(const QList<Kind>& preference, const QList<Kind>& supported, Kind& chosen)
{
    for (const Kind kind : preference) {
        if (!supported.contains(kind)) continue;
        chosen = kind;
        return true;
    }
    return false;
}

OutputResult findAudio(const QList<QvxAudioEncoder>& preference, const SupportedEncoders& supported,
                       QvxAudioEncoder& encoder)
{
    if (pickFirst(preference, supported.audio, encoder)) return {};
    return {supported.audio.isEmpty() ? OutputResult::NoAudioEncoders : OutputResult::NoSuitableAudioEncoder,
            OutputResult::audioEncoderError};
}

OutputResult checkSoftwareLimit(QvxVideoEncoder encoder, const VideoMode& mode)
{
    const auto pixels = [](QSize size) { return qint64(size.width()) * size.height(); };
    const bool software = encoder == VIDEO_ENCODER_H264_SOFTWARE || encoder == VIDEO_ENCODER_H265_SOFTWARE ||
                          encoder == VIDEO_ENCODER_AV1_SOFTWARE;
    if (!software || (pixels(mode.size) <= pixels(softwareLimit.size) && mode.fps <= softwareLimit.fps))
        return {};
    return {OutputResult::SoftwareLimit,
            QStringLiteral("SW Encode Not Support Format resolution = %1*%2fps = %3")
                .arg(mode.size.width())
                .arg(mode.size.height())
                .arg(mode.fps)};
}

QvxH264Profile h264Profile(const QString& name)
{
    if (name == QLatin1String("BASELINE")) return H264_PROFILE_BASELINE;
    return name == QLatin1String("HIGH") ? H264_PROFILE_HIGH : H264_PROFILE_MAIN;
}

void fillVideo(QvxVideoEncoderProfile& video, const VideoMode& mode, int bitrate, int gopSeconds,
               const QString& profile)
{
    video.mResultion = {mode.size.width(), mode.size.height()};
    video.mBitrate = bitrate;
    video.mFrameRate = {std::uint32_t(qMax(0, mode.fps)), 1};
    video.mKeyFrameInterval = qMin(gopSeconds * mode.fps, maxKeyFrameInterval);
    video.mKeepSourceAspectRatio = true;
    video.mH264Profile = h264Profile(profile);
}

void fillAudio(QvxAudioEncoderProfile& audio, int channels, int kilobits)
{
    audio.mSampleRate = sampleRate;
    audio.mChannel = channels;
    audio.mBitrate = kilobits * 1000;
}

} // namespace

VideoMode singleStreamVideoMode(int streamIndex, int recordIndex)
{
    // 240 fps, the ultra-wide modes and unknown indices stream at 30 fps.
    const bool isKnown = recordIndex >= 0 && recordIndex < int(RECORD_VIDEO_MODES.size());
    const VideoMode record = recordVideoMode(recordIndex);
    const bool isUltraWide = record.size.width() * 9 > record.size.height() * 16;
    const bool keepsRate = isKnown && !isUltraWide && record.fps < 240;
    return {recordVideoMode(streamIndex).size, keepsRate ? record.fps : 30};
}

int recordAudioBitrate(int stored, int channels)
{
    if (stored == 256) return channels == 2 ? 192 : 1152;
    if (stored > 192 && channels != surroundChannels) return stored / surroundChannels;
    if (stored < 576 && channels == surroundChannels) return stored * surroundChannels;
    return stored;
}

SupportedEncoders SupportedEncoders::query()
{
    const auto video = QvxEncoderInfo::getSupportedVideoEncoders();
    const auto audio = QvxEncoderInfo::getSupportedAudioEncoders();
    SupportedEncoders supported{
        .video = {video.begin(), video.end()}, .tenBitVideo = {}, .audio = {audio.begin(), audio.end()}};
    std::ranges::copy_if(video, std::back_inserter(supported.tenBitVideo), [](QvxVideoEncoder encoder) {
        QvxVideoEncoderCapability capability;
        return QvxEncoderInfo::getVideoEncoderCapability(encoder, capability) == QVXSDK::SUCCESS &&
               capability.mHDRSupport;
    });
    return supported;
}

OutputResult findVideoEncoder(const SupportedEncoders& supported, const QString& format, bool hdr,
                              QvxVideoEncoder& encoder)
{
    if (supported.video.isEmpty()) return {OutputResult::NoVideoEncoders, OutputResult::videoEncoderError};
    const auto& usable = hdr ? supported.tenBitVideo : supported.video;
    if (pickFirst(videoPreference(codecOf(format), hdr), usable, encoder)) return {};
    return {hdr ? OutputResult::NoHdrEncoder : OutputResult::NoEncoderForFormat,
            OutputResult::videoEncoderError};
}

OutputResult findAudioEncoder(const SupportedEncoders& supported, QvxAudioEncoder& encoder)
{
    return findAudio({AUDIO_ENCODER_AAC, AUDIO_ENCODER_AAC_LIBAV}, supported, encoder);
}

OutputResult findMp3AudioEncoder(const SupportedEncoders& supported, QvxAudioEncoder& encoder)
{
    return findAudio({AUDIO_ENCODER_MP3}, supported, encoder);
}

bool isNvidiaEncoder(QvxVideoEncoder encoder)
{
    return encoder == VIDEO_ENCODER_H264_NVIDIA || encoder == VIDEO_ENCODER_H265_NVIDIA ||
           encoder == VIDEO_ENCODER_AV1_NVIDIA;
}

EncoderPlan planRecordEncoder(const SupportedEncoders& supported, const RecordSettings& settings)
{
    EncoderPlan plan;
    auto& [video, audio] = plan.param;
    if (settings.audioOnly) {
        plan.result = findMp3AudioEncoder(supported, audio.mEncoder);
        fillAudio(audio, 2, recordAudioBitrate(settings.audioBitrate, 2));
        return plan;
    }
    plan.result = findVideoEncoder(supported, settings.videoFormat, settings.hdr, video.mEncoder);
    if (plan.result.ok()) plan.result = findAudioEncoder(supported, audio.mEncoder);
    if (plan.result.ok()) plan.result = checkSoftwareLimit(video.mEncoder, settings.mode);
    fillVideo(video, settings.mode, settings.videoBitrate, settings.gopSeconds, settings.h264Profile);
    fillAudio(audio, settings.audioChannels,
              recordAudioBitrate(settings.audioBitrate, settings.audioChannels));
    plan.nvidiaPreset = settings.nvidiaPreset;
    return plan;
}

EncoderPlan planStreamEncoder(const SupportedEncoders& supported, const StreamTargetInfo& target,
                              const StreamSettings& settings)
{
    VideoMode mode{{target.nWidth, target.nHeight}, target.nFps};
    if (settings.portrait) mode.size.transpose();
    // HDR streams are always HEVC.
    const QString format = settings.hdr ? nameOf(VideoCodec::HEVC) : target.strEncoder;

    EncoderPlan plan;
    auto& [video, audio] = plan.param;
    plan.result = findVideoEncoder(supported, format, settings.hdr, video.mEncoder);
    if (plan.result.ok()) plan.result = findAudioEncoder(supported, audio.mEncoder);
    if (plan.result.ok() && settings.limitSoftwareEncoders)
        plan.result = checkSoftwareLimit(video.mEncoder, mode);
    fillVideo(video, mode, target.nBitrate, settings.gopSeconds, settings.h264Profile);
    fillAudio(audio, 2, settings.audioBitrate);
    plan.nvidiaPreset = settings.nvidiaPreset;
    return plan;
}
