#include "qvxsdk/Source/Processor/Audio/AudioEffects.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <algorithm>
#include <cmath>

namespace QVXSDK::Source::Processor::Audio {
namespace {

using Param = QvxAudioProcessorParam;

// Null when it is off.
template <class Kind>
const Kind* find(const Param& param, QvxAudioProcessorType type)
{
    return static_cast<const Kind*>(param.getProcessor(type));
}

// GObject ignores an out-of-range value; clamp it instead.
void set(GstElement* element, const char* name, double number)
{
    GParamSpec* const spec = g_object_class_find_property(G_OBJECT_GET_CLASS(element), name);
    GValue given = G_VALUE_INIT, value = G_VALUE_INIT;
    g_value_init(&given, G_TYPE_DOUBLE);
    g_value_set_double(&given, number);
    g_value_init(&value, G_PARAM_SPEC_VALUE_TYPE(spec));
    g_value_transform(&given, &value);
    g_param_value_validate(spec, &value);
    g_object_set_property(G_OBJECT(element), name, &value);
}

void setPath(GstElement* element, const char* name, const QvxWString& path)
{
    g_object_set(element, name, GstHelper::pathBytes(path), nullptr);
}

// Hosts may pass the plug-in's file name from another operating system.
void applyNoiseSuppression(GstElement* element, const Param& param)
{
    const auto& values = *find<QvxAudioAINoiseSupprProcessor>(param, AI_NOISE_SUPPRESSION);
    const std::wstring_view given = values.dfnPluginPath.getString();
    if (!given.empty() && !given.ends_with(L".dll"))
        return setPath(element, "dfn-plugin-path", values.dfnPluginPath);
    QvxWString own;
    own.setString(vc::text::toWide((vc::paths::program() / "QorvNoiseRemovalPlugin.so").string()).c_str());
    setPath(element, "dfn-plugin-path", own);
}

void chooseMaxine(GstElement* element, const Param&)
{
    constexpr int maxine = 3;
    g_object_set(element, "method", maxine, nullptr);
}

void applyMaxine(GstElement* element, const Param& param)
{
    set(element, "rtx-intensity",
        find<QvxAudioNVIDIAMaxineNoiseSupprProcessor>(param, NVIDIA_MAXINE_NOISE_SUPPRESSION)->intensity);
}

void applyDirac(GstElement* element, const Param& param)
{
    const auto& values = *find<QvxDiracAudioProcessor>(param, DIRAC);
    setPath(element, "dar-file", values.darFile);
    g_object_set(element, "config", values.config.getString(), nullptr);
}

void applyNoiseGate(GstElement* element, const Param& param)
{
    const auto& values = *find<QvxNoiseGateAudioProcessor>(param, NOISE_GATE);
    set(element, "threshold", values.threshold);
    set(element, "ratio", values.ratio);
    set(element, "attack", values.attackTime);
    set(element, "release", values.releaseTime);
    set(element, "range", values.range);
}

void applyDeEsser(GstElement* element, const Param& param)
{
    const auto& values = *find<QvxAudioDeEsserProcessor>(param, DE_ESSER);
    set(element, "threshold", values.threshold);
    set(element, "range", values.range);
    set(element, "freq", values.frequency);
    g_object_set(element, "monitor", values.monitor, nullptr);
}

void setBands(GstElement* element, const Param& param)
{
    std::string bands;
    for (const auto& band : find<QvxAudioEqualizerProcessor>(param, EQUALIZER)->equalizer.getFrequencyList())
        bands +=
            (bands.empty() ? "" : "@") + std::to_string(band.frequency) + ":" + std::to_string(band.width);
    g_object_set(element, "eq-info", bands.c_str(), nullptr);
}

void applyEqualizer(GstElement* element, const Param& param)
{
    const QvxAudioEqualizer& equalizer = find<QvxAudioEqualizerProcessor>(param, EQUALIZER)->equalizer;
    std::string gains;
    float gain = 0;
    for (int band = 0; band < int(equalizer.getFrequencyList().size()); ++band) {
        if (equalizer.getGain(band, gain) != SUCCESS) break;
        char text[G_ASCII_DTOSTR_BUF_SIZE]; // with a decimal point in every locale
        gains += (band ? ":" : "") + std::string(g_ascii_formatd(text, sizeof text, "%f", gain));
    }
    g_object_set(element, "gain", gains.c_str(), nullptr);
}

void applyReverbAndPitch(GstElement* element, const Param& param)
{
    const auto* const reverb = find<QvxAudioReverbProcessor>(param, REVERB);
    if (reverb) {
        set(element, "room-size", reverb->roomSize);
        set(element, "damp", reverb->damp);
        set(element, "wet", reverb->wet);
        set(element, "dry", reverb->dry);
    }
    const auto* const pitch = find<QvxAudioPitchProcessor>(param, PITCH);
    if (pitch) set(element, "semitone", pitch->semitone);
    g_object_set(element, "enable-reverb", reverb != nullptr, "enable-pitch", pitch != nullptr, nullptr);
}

void applyAmplify(GstElement* element, const Param& param)
{
    set(element, "amp", find<QvxAudioAmplifyProcessor>(param, AMPLIFY)->amplify);
}

void applyVoiceEffect(GstElement* element, const Param& param)
{
    const auto& values = *find<QvxAudioEffectProcessor>(param, EFFECT);
    setPath(element, "res-folder", values.resFolder);
    setPath(element, "config-file", values.configFile);
}

void applyCompressor(GstElement* element, const Param& param)
{
    const auto& values = *find<QvxCompressorAudioProcessor>(param, COMPRESSOR);
    set(element, "ratio", values.ratio);
    set(element, "threshold", values.threshold);
    set(element, "attack", values.attackTime);
    set(element, "release", values.releaseTime);
    set(element, "gain", values.outputGain);
}

template <class T>
T fit(void (*getRange)(QvxSettingRange<T>&), T value)
{
    QvxSettingRange<T> range;
    getRange(range);
    return std::clamp(value, range.mMin, range.mMax);
}

void applyVolume(GstElement* element, const Param& param)
{
    using Volume = QvxAudioVolumeProcessor;
    const auto& values = *find<Volume>(param, VOLUME);
    const double factor = values.isDBMode ? std::pow(10.f, fit(Volume::getDBRange, values.db) / 20)
                                          : fit(Volume::getVolumeRange, values.volume) / 100.;
    g_object_set(element, "volume", factor, "mute", values.mute, nullptr);
}

constexpr Effect effects[] = {
    {AEC, AEC, "qvxaudioaec", nullptr, nullptr},
    {AI_NOISE_SUPPRESSION, AI_NOISE_SUPPRESSION, "qvxaudions", nullptr, applyNoiseSuppression},
    {DIRAC, DIRAC, "qvxdiracaudio", nullptr, applyDirac},
    {NVIDIA_MAXINE_NOISE_SUPPRESSION, NVIDIA_MAXINE_NOISE_SUPPRESSION, "qvxaudions", chooseMaxine,
     applyMaxine},
    {NOISE_GATE, NOISE_GATE, "qvxnoisegateaudio", nullptr, applyNoiseGate},
    {DE_ESSER, DE_ESSER, "qvxaudiodeesser", nullptr, applyDeEsser},
    {EQUALIZER, EQUALIZER, "qvxaudioeq", setBands, applyEqualizer},
    {REVERB, PITCH, "qvxaudioeffect", nullptr, applyReverbAndPitch},
    {AMPLIFY, AMPLIFY, "qvxaudioamp", nullptr, applyAmplify},
    {EFFECT, EFFECT, "qvxaudioeffect2", nullptr, applyVoiceEffect},
    {COMPRESSOR, COMPRESSOR, "qvxcompressoraudio", nullptr, applyCompressor},
    {VOLUME, VOLUME, "volume", nullptr, applyVolume},
};

} // namespace

std::span<const Effect> audioEffects(int channels)
{
    if (channels <= 2) return effects;
    return {std::ranges::find(effects, VOLUME, &Effect::type), 1};
}

GstElement* createEffect(const Effect& effect, int channels, const QvxAudioProcessorParam& param)
{
    GstElement* const element = GstHelper::createElement(effect.factory);
    if (!element) return nullptr;
    if (effect.type != VOLUME) g_object_set(element, "channels", channels, nullptr);
    if (effect.prepare) effect.prepare(element, param);
    if (effect.apply) effect.apply(element, param);
    return element;
}

} // namespace QVXSDK::Source::Processor::Audio
