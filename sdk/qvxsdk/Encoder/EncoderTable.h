// The SDK's encoders, one row each. No other code knows an encoder's element or the names of its properties.
#pragma once
#include "platform/gst/ptr.h"
#include <qvxsdk/Encoder/QvxEncoderInfo.h>
#include <qvxsdk/QvxFormat.h>
#include <string>
#include <vector>

namespace QVXSDK::Encoder {

// A numeric property, and the scale from the profile's unit to the property's.
struct Number {
    const char* property;
    int factor = 1;
    int divisor = 1;
};

// Settings that depend on the output, with letters for these values.
// A, T: the frames that the encoder looks ahead and works on at once. An output that leaves a running encoder
// waits for them, so low frame rates get fewer.
// B, V: the bit rate in kbit/s, and a VBV buffer of 600 ms in kbit, as x264enc has by default.
struct OutputSettings {
    const char* text = nullptr; // "property=A …"
    int lookAhead = 0;          // the largest useful values of A and T
    int threads = 0;            // 0: by the number of cores
};

// Hardware encoders are probed by encoding a frame: their elements can exist and still fail.
enum class Driver { Software, Hardware, NVENC }; // NVENC: hardware that takes QvxAdvancedNVENCParam

struct VideoEncoderRow {
    QvxVideoEncoder id;
    QvxMediaCodec codec;
    const char* element;
    Number bitrate; // from kbit/s
    Number keyFrameInterval;
    const char* settings;     // "property=value …", the same for every recording
    const char* format;       // its raw input format
    const char* tenBitFormat; // null: it cannot record HDR
    OutputSettings outputSettings = {};
    Driver driver = Driver::Software;
};

struct AudioEncoderRow {
    QvxAudioEncoder id;
    QvxMediaCodec codec;
    const char* element;
    Number bitrate; // from bit/s
    const char* settings;
    int delay; // the encoder delay in samples
    int minBitrate, maxBitrate;
    const char* sampleRates; // "44100 48000"
    const char* channels;
    const char* automatic = nullptr; // a property whose value FFmpeg chooses itself
};

// The parser and caps downstream of an encoder, chosen so that every muxer accepts the stream.
struct CodecRow {
    QvxMediaCodec codec;
    const char* parser;
    bool repeatsHeaders; // before each key frame, for viewers who join a stream
    const char* caps;
};

namespace EncoderTable {

// The encoders that work on this computer. The first call probes all of them.
const std::vector<VideoEncoderRow>& videoEncoders();
const std::vector<AudioEncoderRow>& audioEncoders();
// Return null for any other.
const VideoEncoderRow* find(QvxVideoEncoder encoder);
const AudioEncoderRow* find(QvxAudioEncoder encoder);
const CodecRow& getCodec(QvxMediaCodec codec);

// Whether the element's sink pad template allows raw video with these fields.
bool acceptsInput(const VideoEncoderRow& row, const std::string& fields);

// Return the configured element; null, with the reason in the log, if it is missing or rejects a setting.
// `rate` is the frame rate of its input.
GstPtr<GstElement> create(const VideoEncoderRow& row, const QvxVideoEncoderProfile& profile,
                          QvxFrameRate rate, const QvxAdvancedNVENCParam* advanced = nullptr);
GstPtr<GstElement> create(const AudioEncoderRow& row, const QvxAudioEncoderProfile& profile);

// Logs the reason for a refusal.
[[nodiscard]] bool isParamValid(const QvxEncoderParam& param);

} // namespace EncoderTable
} // namespace QVXSDK::Encoder
