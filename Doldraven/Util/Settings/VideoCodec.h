// The video formats of recordings and streams. The settings store their names, which are also what the user
// reads.
#pragma once
#include <QString>

enum class VideoCodec { H264, HEVC, AV1 };

inline QString nameOf(VideoCodec codec)
{
    switch (codec) {
    case VideoCodec::H264:
        break;
    case VideoCodec::HEVC:
        return QStringLiteral("HEVC");
    case VideoCodec::AV1:
        return QStringLiteral("AV1");
    }
    return QStringLiteral("H.264");
}

// Ignores case. Any other text means H.264.
inline VideoCodec codecOf(const QString& name)
{
    for (const VideoCodec codec : {VideoCodec::HEVC, VideoCodec::AV1})
        if (name.contains(nameOf(codec), Qt::CaseInsensitive)) return codec;
    return VideoCodec::H264;
}
