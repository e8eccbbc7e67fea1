#include "qvxsdk/Encoder/EncoderTable.h"
#include "platform/text/text.h"
#include "qvxsdk/Encoder/ColourDescription.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <algorithm>
#include <thread>

namespace QVXSDK::Encoder {
namespace {

const char logTag[] = "EncoderHelper";

// VA drives the cards of AMD and Intel alike, but HDR is looked for under the vendor's id.
constexpr VideoEncoderRow rowOfVA(QvxVideoEncoder hevcEncoder)
{
    return {hevcEncoder,     MEDIA_CODEC_H265, "vah265enc",
            {"bitrate"},     {"key-int-max"},  "rate-control=cbr b-frames=0",
            "NV12",          "P010_10LE",      {},
            Driver::Hardware};
}

// In listing order. Of two rows with the same id, the first that works is used. No encoder reorders frames,
// so decoding and presentation times are equal.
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
     Driver::NVENC},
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
     nullptr,
     {},
     Driver::Hardware},
    {VIDEO_ENCODER_H264_INTEL,
     MEDIA_CODEC_H264,
     "qsvh264enc",
     {"bitrate"},
     {"gop-size"},
     "rate-control=cbr b-frames=0",
     "NV12",
     nullptr,
     {},
     Driver::Hardware},
    {VIDEO_ENCODER_H265_NVIDIA,
     MEDIA_CODEC_H265,
     "nvh265enc",
     {"bitrate"},
     {"gop-size"},
     "rc-mode=cbr",
     "NV12",
     "P010_10LE",
     {},
     Driver::NVENC},
    {VIDEO_ENCODER_H265_SOFTWARE,
     MEDIA_CODEC_H265,
     "x265enc",
     {"bitrate"},
     {"key-int-max"},
     "speed-preset=ultrafast",
     "I420",
     "I420_10LE",
     // Without the VBV limit, the quality stays low for 20 s after a busy scene.
     {"option-string=bframes=0:frame-threads=T:rc-lookahead=A:vbv-maxrate=B:vbv-bufsize=V", 5, 3}},
    rowOfVA(VIDEO_ENCODER_H265_AMD),
    rowOfVA(VIDEO_ENCODER_H265_HARDWARE),
    {VIDEO_ENCODER_H265_INTEL,
     MEDIA_CODEC_H265,
     "qsvh265enc",
     {"bitrate"},
     {"gop-size"},
     "rate-control=cbr b-frames=0",
     "NV12",
     "P010_10LE",
     {},
     Driver::Hardware},
    // GStreamer 1.22 has neither of these two.
    {VIDEO_ENCODER_AV1_NVIDIA,
     MEDIA_CODEC_AV1,
     "nvav1enc",
     {"bitrate"},
     {"gop-size"},
     "rc-mode=cbr",
     "NV12",
     "P010_10LE",
     {},
     Driver::NVENC},
    {VIDEO_ENCODER_AV1_AMD,
     MEDIA_CODEC_AV1,
     "vaav1enc",
     {"bitrate"},
     {"key-int-max"},
     "rate-control=cbr hierarchical-level=1",
     "NV12",
     "P010_10LE",
     {},
     Driver::Hardware},
    // "max-quantizer" keeps it from being far too slow, and libaom from aborting with "end-usage=cbr".
    // In GStreamer 1.22 it ignores requests for a key frame, so an output that joins or reconnects waits for
    // the next regular one.
    {VIDEO_ENCODER_AV1_SOFTWARE,
     MEDIA_CODEC_AV1,
     "av1enc",
     {"target-bitrate"},
     {"keyframe-max-dist"},
     "usage-profile=realtime cpu-used=10 tile-columns=2 tile-rows=1 min-quantizer=2 max-quantizer=58 "
     "lag-in-frames=0 end-usage=cbr undershoot-pct=50 overshoot-pct=50 buf-sz=1000 buf-initial-sz=600 "
     "buf-optimal-sz=600",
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
     "1 2 6",
     "aac-ms"},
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
constexpr GstClockTime trialTimeout = 5 * GST_SECOND;

// Returns false if the element lacks the property or the enumeration value. Numbers are clamped to its range.
bool trySet(GstElement* element, const std::string& property, const std::string& text)
{
    GParamSpec* const spec = g_object_class_find_property(G_OBJECT_GET_CLASS(element), property.c_str());
    if (!spec) return false;
    GValue value = G_VALUE_INIT;
    g_value_init(&value, spec->value_type);
    const bool parsed = gst_value_deserialize(&value, text.c_str());
    if (parsed) {
        g_param_value_validate(spec, &value);
        g_object_set_property(G_OBJECT(element), property.c_str(), &value);
    }
    g_value_unset(&value);
    return parsed;
}

bool set(GstElement* element, const std::string& property, const std::string& value)
{
    if (trySet(element, property, value)) return true;
    QVX_LOG_AS("create", WARNING, "%s does not accept %s=%s.", GST_OBJECT_NAME(element), property.c_str(),
               value.c_str());
    return false;
}

bool set(GstElement* element, const Number& number, int value)
{
    return set(element, number.property, std::to_string(gint64{value} * number.factor / number.divisor));
}

bool set(GstElement* element, const char* settings)
{
    return std::ranges::all_of(vc::text::split(settings, " "), [&](const std::string& setting) {
        const std::size_t equals = setting.find('=');
        return set(element, setting.substr(0, equals), setting.substr(equals + 1));
    });
}

// The nearest of the presets that GStreamer 1.22 has in place of P1 to P7 and a separate tuning.
const char* legacyPreset(int preset, int tune)
{
    constexpr const char* names[][3] = {{"hp", "default", "hq"},
                                        {"low-latency-hp", "low-latency", "low-latency-hq"},
                                        {"low-latency-hp", "low-latency", "low-latency-hq"},
                                        {"lossless-hp", "lossless", "lossless"}};
    return names[tune - 1][preset <= 2 ? 0 : preset <= 4 ? 1 : 2];
}

// The properties of the NVIDIA elements depend on the GStreamer version and the card: set those that exist.
void setNVENCProperties(GstElement* element, const QvxAdvancedNVENCParam& param, int bitrate)
{
    const auto inRangeOr = [](int value, int first, int last, int fallback) {
        return value >= first && value <= last ? value : fallback;
    };
    const int preset = inRangeOr(param.mPreset, 1, 7, 4);
    const int tune = inRangeOr(param.mTune, 2, 4, 1);
    if (!trySet(element, "preset", "p" + std::to_string(preset)))
        trySet(element, "preset", legacyPreset(preset, tune));
    trySet(element, "tune", std::to_string(tune));
    trySet(element, "multi-pass", std::to_string(inRangeOr(param.mMultiPass, 2, 3, 1)));
    trySet(element, "max-bitrate", std::to_string(bitrate));
    trySet(element, "vbv-buffer-size", std::to_string(bitrate));
}

bool set(GstElement* element, const OutputSettings& settings, int bitrate, QvxFrameRate rate)
{
    if (!settings.text) return true;
    const int frames = std::max(int(maxHeldSeconds * rate.mNumerator / rate.mDenominator), 2);
    const int lookAhead = std::min(frames / 2, settings.lookAhead);
    const int cores = int(std::max(std::thread::hardware_concurrency(), 1U));
    const int threads = std::min(frames - lookAhead, settings.threads ? settings.threads : cores * 3 / 2);
    std::string text;
    for (const char* letter = settings.text; *letter; ++letter)
        text += *letter == 'A'   ? std::to_string(lookAhead)
                : *letter == 'T' ? std::to_string(threads)
                : *letter == 'B' ? std::to_string(bitrate)
                : *letter == 'V' ? std::to_string(bitrate * 6 / 10)
                                 : std::string(1, *letter);
    return set(element, text.c_str());
}

template <class Row>
GstPtr<GstElement> createFor(const Row& row, int bitrate)
{
    GstElement* const floating = GstHelper::createElement(row.element);
    GstPtr<GstElement> element(floating ? GST_ELEMENT(gst_object_ref_sink(floating)) : nullptr);
    if (!element || !set(floating, row.settings) || !set(floating, row.bitrate, bitrate)) return nullptr;
    return element;
}

// FFmpeg chooses some values itself unless they are set, such as whether a band is coded as mid and side.
// Before GStreamer 1.24 these are boolean properties, which gst-libav always passes on. It skips properties
// without this mark, which all elements of the class share.
void leaveToFFmpeg(GstElement* element, const char* property)
{
    GParamSpec* const spec = g_object_class_find_property(G_OBJECT_GET_CLASS(element), property);
    if (spec && spec->value_type == G_TYPE_BOOLEAN)
        g_param_spec_set_qdata(spec, g_quark_from_static_string("ffmpeg-cfg-param-spec-data"), nullptr);
}

bool encodesAFrame(GstElement* encoder, const std::string& format)
{
    const GstPtr<GstElement> pipeline(GST_ELEMENT(gst_object_ref_sink(gst_pipeline_new(nullptr))));
    Chain chain(pipeline.get());
    if (GstElement* const source = chain.add("videotestsrc")) g_object_set(source, "num-buffers", 1, nullptr);
    chain.addCaps(parseCaps("video/x-raw, width=640, height=360, framerate=60/1, format=" + format));
    if (!chain.isComplete() || !chain.add(encoder) || !chain.add("fakesink")) return false;
    const GstPtr<GstBus> bus(gst_element_get_bus(pipeline.get()));
    GstPtr<GstMessage> result;
    if (gst_element_set_state(pipeline.get(), GST_STATE_PLAYING) != GST_STATE_CHANGE_FAILURE)
        result.reset(gst_bus_timed_pop_filtered(bus.get(), trialTimeout,
                                                GstMessageType(GST_MESSAGE_EOS | GST_MESSAGE_ERROR)));
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
    return result && GST_MESSAGE_TYPE(result.get()) == GST_MESSAGE_EOS;
}

// Configures the element through the same code as a recording does. Clears what only HDR would fail with.
bool probe(VideoEncoderRow& row)
{
    if (row.tenBitFormat && !EncoderTable::acceptsInput(row, std::string("format=") + row.tenBitFormat))
        row.tenBitFormat = nullptr;
    QvxVideoEncoderProfile profile;
    profile.mBitrate = 6000;
    profile.mKeyFrameInterval = 60;
    const auto element = EncoderTable::create(row, profile, {60, 1});
    if (!element) return false;
    if (row.driver == Driver::Software || encodesAFrame(element.get(), row.format)) return true;
    QVX_LOG(WARNING, "%s is installed, but fails to encode.", row.element);
    return false;
}

bool probe(const AudioEncoderRow& row)
{
    QvxAudioEncoderProfile profile;
    profile.mBitrate = 128000;
    const auto element = EncoderTable::create(row, profile);
    // Here, because an encoder that starts on another thread reads the mark twice.
    if (element && row.automatic) leaveToFFmpeg(element.get(), row.automatic);
    return element != nullptr;
}

template <class Row, std::size_t count>
std::vector<Row> findWorking(const Row (&rows)[count])
{
    std::vector<Row> working;
    for (Row row : rows) {
        const bool listed = !working.empty() && working.back().id == row.id;
        const GstPtr<GstElementFactory> factory(gst_element_factory_find(row.element));
        if (!listed && factory && probe(row)) working.push_back(row);
    }
    return working;
}

template <class Row, class Id>
const Row* findRow(const std::vector<Row>& rows, Id id)
{
    const auto found = std::ranges::find(rows, id, &Row::id);
    return found == rows.end() ? nullptr : &*found;
}

} // namespace

const std::vector<VideoEncoderRow>& EncoderTable::videoEncoders()
{
    static const auto working = findWorking(videoRows);
    return working;
}

const std::vector<AudioEncoderRow>& EncoderTable::audioEncoders()
{
    static const auto working = findWorking(audioRows);
    return working;
}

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

bool EncoderTable::acceptsInput(const VideoEncoderRow& row, const std::string& fields)
{
    const GstPtr<GstElementFactory> factory(gst_element_factory_find(row.element));
    const GstPtr<GstCaps> caps(gst_caps_from_string(("video/x-raw, " + fields).c_str()));
    return factory && gst_element_factory_can_sink_any_caps(factory.get(), caps.get());
}

GstPtr<GstElement> EncoderTable::create(const VideoEncoderRow& row, const QvxVideoEncoderProfile& profile,
                                        QvxFrameRate rate, const QvxAdvancedNVENCParam* advanced)
{
    auto element = createFor(row, profile.mBitrate);
    if (!element || !set(element.get(), row.keyFrameInterval, profile.mKeyFrameInterval) ||
        !set(element.get(), row.outputSettings, profile.mBitrate, rate))
        return nullptr;
    if (row.driver == Driver::NVENC)
        setNVENCProperties(element.get(), advanced ? *advanced : QvxAdvancedNVENCParam(row.id),
                           profile.mBitrate);
    if (row.codec != MEDIA_CODEC_H264) describeColours(element.get(), row.codec);
    return element;
}

GstPtr<GstElement> EncoderTable::create(const AudioEncoderRow& row, const QvxAudioEncoderProfile& profile)
{
    return createFor(row, profile.mBitrate);
}

} // namespace QVXSDK::Encoder
