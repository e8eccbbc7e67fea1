#include "Doldraven/UiController/Settings/Output/RecordChoices.h"
#include "Doldraven/Util/Settings/VideoModes.h"

namespace RecordChoices {

QStringList videoModes(bool portrait)
{
    QStringList texts;
    for (int i = 0; i < int(RECORD_VIDEO_MODES.size()); ++i) {
        const VideoMode mode = recordVideoMode(i, portrait);
        texts << QStringLiteral("%1x%2 %3fps").arg(mode.size.width()).arg(mode.size.height()).arg(mode.fps);
    }
    return texts;
}

int usedVideoMode(int storedIndex)
{
    const VideoMode used = recordVideoMode(storedIndex);
    const auto isUsed = [&](const VideoMode& mode) { return mode.size == used.size && mode.fps == used.fps; };
    return int(std::ranges::find_if(RECORD_VIDEO_MODES, isUsed) - RECORD_VIDEO_MODES.begin());
}

VideoFormats videoFormats(VideoCodec stored, const VideoEncoderSupport& found, bool hdr)
{
    using enum VideoCodec;
    const bool probed = found.h264 || found.hevc || found.av1;
    // Until then, a list without the stored format would lead the user to give it up.
    if (!probed) return {stored == H264 ? QList{H264} : QList{H264, stored}, stored};

    VideoFormats formats;
    if (!hdr) formats.offered << H264;
    if (found.hevc) formats.offered << HEVC;
    if (hdr ? found.tenBitAv1 : found.av1) formats.offered << AV1;
    formats.used = formats.offered.contains(stored) ? stored : formats.offered.value(0);
    formats.isFinal = !hdr;
    return formats;
}

QStringList profiles(VideoCodec codec)
{
    return codec == VideoCodec::H264 ? QStringList{"BASELINE", "MAIN", "HIGH"} : QStringList{"MAIN"};
}

bool hasNvidiaPreset(VideoCodec codec, const VideoEncoderSupport& found)
{
    if (codec == VideoCodec::AV1) return found.nvidiaAv1;
    return codec == VideoCodec::HEVC ? found.nvidiaHevc : found.nvidiaH264;
}

int videoBitrate(const QString& typed)
{
    constexpr int lowest = 500, highest = 500'000, otherwise = 15'000;
    bool isNumber = false;
    const int value = typed.toInt(&isNumber);
    return isNumber ? std::clamp(value, lowest, highest) : otherwise;
}

QStringList audioBitrates(int channels)
{
    constexpr int surroundChannels = 6;
    QStringList texts;
    for (const int stereo : {96, 128, 160, 192})
        texts << QString::number(channels == surroundChannels ? stereo * surroundChannels : stereo);
    return texts;
}

} // namespace RecordChoices
