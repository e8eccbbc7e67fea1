// Which encoders an output uses and with which parameters. Plain functions: no graph, no settings store.
#pragma once
#include "Doldraven/Manager/Output/OutputResult.h"
#include "Doldraven/Manager/Output/StreamTargetInfo.h"
#include "Doldraven/Util/Settings/VideoModes.h"
#include <QList>
#include <qvxsdk/Encoder/QvxEncoderParam.h>

// The mode of a stream that has no target record: the size follows the stream index, the rate the
// record index.
VideoMode singleStreamVideoMode(int streamIndex, int recordIndex);

// The bitrate that a recording uses for the stored one, which may belong to the other channel layout:
// surround takes six times that of stereo.
int recordAudioBitrate(int stored, int channels);

struct RecordSettings {
    bool audioOnly = false; // MP3 instead of MP4
    bool hdr = false;
    QString videoFormat = QStringLiteral("H.264");
    VideoMode mode{{1920, 1080}, 60};
    int videoBitrate = 15000; // kbit/s
    int gopSeconds = 1;
    QString h264Profile = QStringLiteral("MAIN");
    int nvidiaPreset = 2;
    int audioChannels = 2;
    int audioBitrate = 192; // kbit/s, as stored
};

// What the targets of one start have in common.
struct StreamSettings {
    bool portrait = false; // swaps each target's width and height
    bool hdr = false;
    bool limitSoftwareEncoders = true;
    int gopSeconds = 2;
    QString h264Profile = QStringLiteral("MAIN");
    int nvidiaPreset = 4;
    int audioBitrate = 128; // kbit/s
};

struct SupportedEncoders {
    QList<QVXSDK::Encoder::QvxVideoEncoder> video;
    QList<QVXSDK::Encoder::QvxVideoEncoder> tenBitVideo; // those of them that can record HDR
    QList<QVXSDK::Encoder::QvxAudioEncoder> audio;

    // Asks the SDK. The first call probes every encoder: not for the GUI thread.
    static SupportedEncoders query();
};

// Each writes `encoder` on success only. HEVC and AV1 fall back to H.264, except for HDR.
[[nodiscard]] OutputResult findVideoEncoder(const SupportedEncoders& supported, const QString& format,
                                            bool hdr, QVXSDK::Encoder::QvxVideoEncoder& encoder);
[[nodiscard]] OutputResult findAudioEncoder(const SupportedEncoders& supported,
                                            QVXSDK::Encoder::QvxAudioEncoder& encoder);
[[nodiscard]] OutputResult findMp3AudioEncoder(const SupportedEncoders& supported,
                                               QVXSDK::Encoder::QvxAudioEncoder& encoder);
bool isNvidiaEncoder(QVXSDK::Encoder::QvxVideoEncoder encoder);

// Everything that is needed to create one encoder, or why there can be none.
struct EncoderPlan {
    OutputResult result;
    QVXSDK::Encoder::QvxEncoderParam param;
    int nvidiaPreset = 0;
};

EncoderPlan planRecordEncoder(const SupportedEncoders& supported, const RecordSettings& settings);
EncoderPlan planStreamEncoder(const SupportedEncoders& supported, const StreamTargetInfo& target,
                              const StreamSettings& settings);
