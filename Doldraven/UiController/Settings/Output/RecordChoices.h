// Determines what the page of the record settings offers, and which choice a recording would use. Plain
// functions: no widget, no settings store.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include "Doldraven/Util/Settings/VideoCodec.h"
#include <QStringList>

namespace RecordChoices {

// "1920x1080 60fps", in the order of RECORD_VIDEO_MODES.
QStringList videoModes(bool portrait);
// The index of the mode that recordVideoMode() returns for a stored index.
int usedVideoMode(int storedIndex);

struct VideoFormats {
    QList<VideoCodec> offered;
    VideoCodec used = VideoCodec::H264;
    // False while the encoders are not known and during HDR recording, when `used` must not be stored.
    bool isFinal = false;
};
VideoFormats videoFormats(VideoCodec stored, const VideoEncoderSupport& found, bool hdr);
QStringList profiles(VideoCodec codec);
bool hasNvidiaPreset(VideoCodec codec, const VideoEncoderSupport& found);

// The bitrate in kbit/s for what the user has typed.
int videoBitrate(const QString& typed);
// In kbit/s, for 2 or 6 channels.
QStringList audioBitrates(int channels);

} // namespace RecordChoices
