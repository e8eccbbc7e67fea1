// The encoders of this system, a row each. Nothing else in the SDK knows an encoder's element or the names of
// its properties.
#pragma once
#include <gst/gst.h>
#include <qvxsdk/Encoder/QvxEncoderInfo.h>
#include <qvxsdk/QvxFormat.h>

namespace QVXSDK::Encoder {

// A property and by what the profile's number is multiplied, and divided, for it.
struct Number {
    const char* property;
    int factor = 1;
    int divisor = 1;
};

// How an encoder is told to look ahead A frames and to work on T at once, and the most that is useful.
// Whoever leaves a running encoder waits for the frames that it holds, so at a low frame rate these must be
// fewer.
struct HeldFrames {
    const char* settings = nullptr; // "property=A …"
    int lookAhead = 0;
    int threads = 0; // 0: as the processor has cores
};

struct VideoEncoderRow {
    QvxVideoEncoder id;
    QvxMediaCodec codec;
    const char* element;
    Number bitrate; // from kbit/s
    Number keyFrameInterval;
    const char* settings;     // "property=value …", the same for every recording
    const char* format;       // the raw picture that it takes
    const char* tenBitFormat; // null: it cannot record HDR
    HeldFrames held = {};
    bool hasPresets = false; // those of QvxAdvancedNVENCParam
};

struct AudioEncoderRow {
    QvxAudioEncoder id;
    QvxMediaCodec codec;
    const char* element;
    Number bitrate; // from bit/s
    const char* settings;
    int delay; // samples by which the decoded sound is late
    int minBitrate, maxBitrate;
    const char* sampleRates; // "44100 48000"
    const char* channels;
};

// What follows an encoder, so that every container takes the stream.
struct CodecRow {
    QvxMediaCodec codec;
    const char* parser;
    bool repeatsHeaders; // before each key frame, for those who join a stream
    const char* caps;
};

namespace EncoderTable {

// Null for an encoder that does not work on this computer. The first question probes all of them.
const VideoEncoderRow* find(QvxVideoEncoder encoder);
const AudioEncoderRow* find(QvxAudioEncoder encoder);
const CodecRow& getCodec(QvxMediaCodec codec); // of a row above

// The element with its settings in place; null, with the reason in the log, when there is none or when it
// lacks a property. `rate`: of the frames that it will get.
GstElement* create(const VideoEncoderRow& row, const QvxVideoEncoderProfile& profile, QvxFrameRate rate,
                   const QvxAdvancedNVENCParam* advanced = nullptr);
GstElement* create(const AudioEncoderRow& row, const QvxAudioEncoderProfile& profile);

bool isParamValid(const QvxEncoderParam& param);

} // namespace EncoderTable
} // namespace QVXSDK::Encoder
