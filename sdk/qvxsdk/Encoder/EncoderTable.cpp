#include "qvxsdk/Encoder/EncoderTable.h"
#include "platform/text/text.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Util/Text.h"
#include "qvxsdk/Util/ToString.h"
#include <algorithm>
#include <thread>
#include <vector>

namespace QVXSDK::Encoder {
namespace {

const char logTag[] = "EncoderHelper";

// In the order in which they are listed. Of two rows with one id, the first that works stands for it. No
// encoder reorders pictures: each is shown in the order in which it is written.
constexpr VideoEncoderRow videoRows[] = {
    {VIDEO_ENCODER_H264_NVIDIA,
     MEDIA_CODEC_H264,
     "nvh264enc",
     {"bitrate"},
     {"gop-size"},
     "rc-mode=cbr",
     "NV12",
     nullptr,
     {},
     true},
    // "tune=zerolatency" would halve its speed.
    {VIDEO_ENCODER_H264_SOFTWARE,
     MEDIA_CODEC_H264,
     "x264enc",
     {"bitrate"},
     {"key-int-max"},
     "speed-preset=veryfast bframes=0",
     "I420",
     nullptr,
     {"threads=T rc-lookahead=A", 10}},
    {VIDEO_ENCODER_H264_SOFTWARE,
     MEDIA_CODEC_H264,
     "openh264enc",
     {"bitrate", 1000},
     {"gop-size"},
     "",
     "I420",
     nullptr},
    {VIDEO_ENCODER_H264_HARDWARE,
     MEDIA_CODEC_H264,
     "vah264enc",
     {"bitrate"},
     {"key-int-max"},
     "rate-control=cbr b-frames=0",
     "NV12",
     nullptr},
    {VIDEO_ENCODER_H264_INTEL,
     MEDIA_CODEC_H264,
     "qsvh264enc",
     {"bitrate"},
     {"gop-size"},
     "rate-control=cbr b-frames=0",
     "NV12",
     nullptr},
    {VIDEO_ENCODER_H265_NVIDIA,
     MEDIA_CODEC_H265,
     "nvh265enc",
     {"bitrate"},
     {"gop-size"},
     "rc-mode=cbr",
     "NV12",
     "P010_10LE",
     {},
     true},
    {VIDEO_ENCODER_H265_SOFTWARE,
     MEDIA_CODEC_H265,
     "x265enc",
     {"bitrate"},
     {"key-int-max"},
     "speed-preset=ultrafast",
     "I420",
     "I420_10LE",
     {"option-string=bframes=0:frame-threads=T:rc-lookahead=A", 5, 3}},
    {VIDEO_ENCODER_H265_HARDWARE,
     MEDIA_CODEC_H265,
     "vah265enc",
     {"bitrate"},
     {"key-int-max"},
     "rate-control=cbr b-frames=0",
     "NV12",
     nullptr},
    {VIDEO_ENCODER_H265_INTEL,
     MEDIA_CODEC_H265,
     "qsvh265enc",
     {"bitrate"},
     {"gop-size"},
     "rate-control=cbr b-frames=0",
     "NV12",
     "P010_10LE"},
    // Without "max-quantizer" it crawls; with "end-usage=cbr" its library ends the process.
    {VIDEO_ENCODER_AV1_SOFTWARE,
     MEDIA_CODEC_AV1,
     "av1enc",
     {"target-bitrate"},
     {"keyframe-max-dist"},
     "usage-profile=realtime cpu-used=10 tile-columns=2 tile-rows=1 min-quantizer=2 max-quantizer=58 "
     "lag-in-frames=0",
     "I420",
     nullptr},
};

constexpr AudioEncoderRow audioRows[] = {
    {AUDIO_ENCODER_AAC,
     MEDIA_CODEC_AAC,
     "avenc_aac",
     {"bitrate"},
     "",
     1024,
     96000,
     1152000,
     "44100 48000",
     "1 2 6"},
    {AUDIO_ENCODER_MP3,
     MEDIA_CODEC_MP3,
     "lamemp3enc",
     {"bitrate", 1, 1000},
     "target=bitrate cbr=true",
     1105,
     96000,
     320000,
     "44100 48000",
     "1 2"},
    {AUDIO_ENCODER_OPUS, MEDIA_CODEC_OPUS, "opusenc", {"bitrate"}, "", 0, 96000, 320000, "48000", "1 2"},
};

constexpr CodecRow codecRows[] = {
    {MEDIA_CODEC_H264, "h264parse", true, "video/x-h264, stream-format=avc, alignment=au"},
    {MEDIA_CODEC_H265, "h265parse", true, "video/x-h265, stream-format=hvc1, alignment=au"},
    {MEDIA_CODEC_AV1, "av1parse", false, "video/x-av1, stream-format=obu-stream, alignment=tu, profile=main"},
    {MEDIA_CODEC_AAC, "aacparse", false, "audio/mpeg, mpegversion=4, stream-format=raw"},
    {MEDIA_CODEC_MP3, "mpegaudioparse", false, "audio/mpeg, mpegversion=1, layer=3"},
    {MEDIA_CODEC_OPUS, "opusparse", false, "audio/x-opus"},
};

constexpr double maxHeldSeconds = 0.33;

constexpr int minVideoBitrate = 100, maxVideoBitrate = 500000, maxKeyFrameInterval = 1000;

bool set(GstElement* element, const std::string& property, const std::string& value)
{
    if (!g_object_class_find_property(G_OBJECT_GET_CLASS(element), property.c_str())) {
        QVX_LOG_AS("create", WARNING, "%s has no property %s.", GST_OBJECT_NAME(element), property.c_str());
        return false;
    }
    gst_util_set_object_arg(G_OBJECT(element), property.c_str(), value.c_str());
    return true;
}

bool set(GstElement* element, const Number& number, int value)
{
    return set(element, number.property, std::to_string(gint64{value} * number.factor / number.divisor));
}

bool set(GstElement* element, const char* settings)
{
    bool complete = true;
    for (const std::string& setting : vc::text::split(settings, " ")) {
        const std::size_t equals = setting.find('=');
        complete = set(element, setting.substr(0, equals), setting.substr(equals + 1)) && complete;
    }
    return complete;
}

GstElement* keepIf(bool complete, GstElement* element)
{
    if (complete) return element;
    gst_object_unref(gst_object_ref_sink(element));
    return nullptr;
}

// What hosts choose among the encoder's own presets.
bool setAdvanced(GstElement* element, const QvxAdvancedNVENCParam& param)
{
    const auto oneOf = [](int value, int first, int last, int usual) {
        return std::to_string(value >= first && value <= last ? value : usual);
    };
    return set(element, "preset", "p" + oneOf(param.mPreset, 1, 7, 4)) &&
           set(element, "tune", oneOf(param.mTune, 2, 4, 1)) &&
           set(element, "multi-pass", oneOf(param.mMultiPass, 2, 3, 1));
}

bool limitHeldFrames(GstElement* element, const HeldFrames& held, QvxFrameRate rate)
{
    if (!held.settings) return true;
    const int frames = std::max(int(maxHeldSeconds * rate.mNumerator / rate.mDenominator), 2);
    const int lookAhead = std::min(frames / 2, held.lookAhead);
    const int cores = int(std::max(std::thread::hardware_concurrency(), 1U));
    const int threads = std::min(frames - lookAhead, held.threads ? held.threads : cores * 3 / 2);
    std::string settings;
    for (const char* letter = held.settings; *letter; ++letter)
        settings += *letter == 'A'   ? std::to_string(lookAhead)
                    : *letter == 'T' ? std::to_string(threads)
                                     : std::string(1, *letter);
    return set(element, settings.c_str());
}

template <class Row>
GstElement* createFor(const Row& row, int bitrate)
{
    GstElement* const element = GstHelper::createElement(row.element);
    return element ? keepIf(set(element, row.settings) && set(element, row.bitrate, bitrate), element)
                   : nullptr;
}

GstElement* createUsual(const VideoEncoderRow& row)
{
    QvxVideoEncoderProfile profile;
    profile.mBitrate = 6000;
    profile.mKeyFrameInterval = 60;
    return EncoderTable::create(row, profile, {60, 1});
}

GstElement* createUsual(const AudioEncoderRow& row)
{
    QvxAudioEncoderProfile profile;
    profile.mBitrate = 128000;
    return EncoderTable::create(row, profile);
}

// A row works when its element exists with all that the row names. Elements for hardware exist only where
// the hardware answers.
template <class Row>
bool works(const Row& row)
{
    GstElementFactory* const factory = gst_element_factory_find(row.element);
    if (!factory) return false;
    gst_object_unref(factory);
    GstElement* const element = createUsual(row);
    if (element) gst_object_unref(gst_object_ref_sink(element));
    return element;
}

template <class Row>
std::vector<const Row*> findWorking(const Row* begin, const Row* end)
{
    std::vector<const Row*> working;
    for (const Row* row = begin; row != end; ++row) {
        const bool known = !working.empty() && working.back()->id == row->id;
        if (!known && works(*row)) working.push_back(row);
    }
    return working;
}

const std::vector<const VideoEncoderRow*>& videoEncoders()
{
    static const auto working = findWorking(std::begin(videoRows), std::end(videoRows));
    return working;
}

const std::vector<const AudioEncoderRow*>& audioEncoders()
{
    static const auto working = findWorking(std::begin(audioRows), std::end(audioRows));
    return working;
}

template <class Row, class Id>
const Row* findRow(const std::vector<const Row*>& rows, Id id)
{
    for (const Row* row : rows)
        if (row->id == id) return row;
    return nullptr;
}

bool contains(const char* numbers, int number)
{
    for (const std::string& one : vc::text::split(numbers, " "))
        if (std::stoi(one) == number) return true;
    return false;
}

QvxList<int> toList(const char* numbers)
{
    QvxList<int> list;
    for (const std::string& one : vc::text::split(numbers, " ")) list.pushBack(std::stoi(one));
    return list;
}

template <class... Values>
bool refuse(const char* reason, Values... values)
{
    QVX_LOG_AS("isEncoderParamValid", WARNING, reason, values...);
    return false;
}

bool isInRange(const char* reason, int value, int min, int max)
{
    return (value >= min && value <= max) || refuse(reason, min, max, value);
}

constexpr char badBitrate[] = "Bitrate is out of range. [min: %d max: %d value: %d]";
constexpr char badInterval[] = "KeyFrame interval is out of range. [min: %d max: %d value: %d]";

bool isValid(const QvxVideoEncoderProfile& profile)
{
    if (profile.mEncoder <= VIDEO_ENCODER_BYPASS) return true;
    if (!EncoderTable::find(profile.mEncoder))
        return refuse("Video encoder is not supported. [Encoder: %d]", profile.mEncoder);
    if (!isInRange(badBitrate, profile.mBitrate, minVideoBitrate, maxVideoBitrate)) return false;
    if (!isInRange(badInterval, profile.mKeyFrameInterval, 0, maxKeyFrameInterval)) return false;
    if (!profile.mFrameRate.mDenominator) return refuse("Denominator cannot be zero.");
    if (profile.mResultion.mWidth <= 0 || profile.mResultion.mHeight <= 0)
        return refuse("Invalid resolution %s.", toString(profile.mResultion).c_str());
    return true;
}

bool isValid(const QvxAudioEncoderProfile& profile)
{
    if (profile.mEncoder <= AUDIO_ENCODER_BYPASS) return true;
    const AudioEncoderRow* const row = EncoderTable::find(profile.mEncoder);
    if (!row) return refuse("Audio encoder is not supported. [Encoder: %d]", profile.mEncoder);
    if (!isInRange(badBitrate, profile.mBitrate, row->minBitrate, row->maxBitrate)) return false;
    if (!contains(row->channels, profile.mChannel))
        return refuse("Channel count %d is not supported.", profile.mChannel);
    if (!contains(row->sampleRates, profile.mSampleRate))
        return refuse("Sample rate %d is not supported.", profile.mSampleRate);
    return true;
}

} // namespace

const VideoEncoderRow* EncoderTable::find(QvxVideoEncoder encoder)
{
    return findRow(videoEncoders(), encoder);
}

const AudioEncoderRow* EncoderTable::find(QvxAudioEncoder encoder)
{
    return findRow(audioEncoders(), encoder);
}

const CodecRow& EncoderTable::getCodec(QvxMediaCodec codec)
{
    for (const CodecRow& row : codecRows)
        if (row.codec == codec) return row;
    return codecRows[0];
}

GstElement* EncoderTable::create(const VideoEncoderRow& row, const QvxVideoEncoderProfile& profile,
                                 QvxFrameRate rate, const QvxAdvancedNVENCParam* advanced)
{
    GstElement* const element = createFor(row, profile.mBitrate);
    if (!element) return nullptr;
    return keepIf(set(element, row.keyFrameInterval, profile.mKeyFrameInterval) &&
                      limitHeldFrames(element, row.held, rate) &&
                      (!advanced || !row.hasPresets || setAdvanced(element, *advanced)),
                  element);
}

GstElement* EncoderTable::create(const AudioEncoderRow& row, const QvxAudioEncoderProfile& profile)
{
    return createFor(row, profile.mBitrate);
}

bool EncoderTable::isParamValid(const QvxEncoderParam& param)
{
    return isValid(param.mVideoProfile) && isValid(param.mAudioProfile);
}

QvxList<QvxVideoEncoder> QvxEncoderInfo::getSupportedVideoEncoders()
{
    QvxList<QvxVideoEncoder> list;
    for (const VideoEncoderRow* row : videoEncoders()) list.pushBack(row->id);
    return list;
}

QvxList<QvxAudioEncoder> QvxEncoderInfo::getSupportedAudioEncoders()
{
    QvxList<QvxAudioEncoder> list;
    for (const AudioEncoderRow* row : audioEncoders()) list.pushBack(row->id);
    return list;
}

namespace {

QvxResult refuseCapability(const char* function, int encoder)
{
    constexpr char logTag[] = "QvxEncoderInfo";
    QVX_LOG_AS(function, ERROR, "Failed to get encoder capability. [Encoder: %d]", encoder);
    return NOT_SUPPORTED;
}

} // namespace

QvxResult QvxEncoderInfo::getVideoEncoderCapability(QvxVideoEncoder encoder,
                                                    QvxVideoEncoderCapability& capability)
{
    const VideoEncoderRow* const row = EncoderTable::find(encoder);
    if (!row) return refuseCapability(__func__, encoder);
    capability = {minVideoBitrate, maxVideoBitrate, 0, maxKeyFrameInterval, row->tenBitFormat != nullptr};
    return SUCCESS;
}

QvxResult QvxEncoderInfo::getAudioEncoderCapability(QvxAudioEncoder encoder,
                                                    QvxAudioEncoderCapability& capability)
{
    const AudioEncoderRow* const row = EncoderTable::find(encoder);
    if (!row) return refuseCapability(__func__, encoder);
    capability = {row->minBitrate, row->maxBitrate, -1, toList(row->sampleRates), toList(row->channels)};
    return SUCCESS;
}

} // namespace QVXSDK::Encoder
