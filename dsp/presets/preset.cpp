#include "dsp/presets/preset.h"
#include "dsp/compressor/compressor.h"
#include "dsp/equalizer/equalizer.h"
#include "dsp/voice/amplify.h"
#include "dsp/voice/deesser.h"
#include "dsp/voice/pitch.h"
#include "dsp/voice/vocoder.h"
#include "dsp/voice/voiceeffect.h"
#include "platform/text/text.h"
#include <charconv>
#include <cmath>
#include <stdexcept>
#include <string>
#include <utility>

using Effect = VoicePreset::Effect;

static float parse(std::string_view text)
{
    float number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size() || !std::isfinite(number))
        throw std::runtime_error("\"" + std::string(text) + "\" is no number");
    return number;
}

/// The arguments after an effect's name.
class Arguments {
public:
    explicit Arguments(std::string_view line) : words_(vc::text::split(line, " ")) {}

    /// Consumes the number after "name=".
    float take(std::string_view name, float otherwise)
    {
        for (auto word = words_.begin(); word != words_.end(); ++word) {
            if (!word->starts_with(name) || word->substr(name.size(), 1) != "=") continue;
            const float number = parse(word->substr(name.size() + 1));
            words_.erase(word);
            return number;
        }
        return otherwise;
    }
    std::vector<std::string> takeAll() { return std::exchange(words_, {}); }
    void finish() const
    {
        if (!words_.empty())
            throw std::runtime_error("\"" + std::string(words_[0]) + "\" means nothing here");
    }

private:
    std::vector<std::string> words_;
};

static Effect equalizer(Arguments& arguments, int rate)
{
    const auto bands = arguments.takeAll();
    const auto made = std::make_shared<EqualizerNBand>(rate, int(bands.size()));
    for (size_t i = 0; i < bands.size(); ++i) {
        const auto numbers = vc::text::split(bands[i], ":");
        if (numbers.size() != 3) throw std::runtime_error("a band is written centre:width:dB");
        made->setFrequency(int(i), parse(numbers[0]));
        made->setWidth(int(i), parse(numbers[1]));
        made->setGain(int(i), parse(numbers[2]));
    }
    return [made](auto samples) { made->process(samples); };
}

static Effect compressor(Arguments& arguments, int rate)
{
    const auto made = std::make_shared<CCompressorAudioLib>(rate, 1);
    const int ratio = int(arguments.take("ratio", 4));
    const float threshold = arguments.take("threshold", -18);
    const int attack = int(arguments.take("attack", 6)), release = int(arguments.take("release", 60));
    if (!made->SetCompressorAudioSetting(ratio, threshold, attack, release, arguments.take("gain", 0)))
        throw std::runtime_error("a number is out of its range");
    return [made](auto samples) { made->process(samples, FIRST_CHANNEL); };
}

static Effect deesser(Arguments& arguments, int rate)
{
    const auto made = std::make_shared<Deesser>(rate, libqvxvoice::SplitBand);
    made->setThreshold(arguments.take("threshold", -20));
    made->setRange(arguments.take("range", -16));
    made->setFrequency(arguments.take("frequency", 3500));
    return [made](auto samples) { made->process(samples); };
}

static Effect pitch(Arguments& arguments, int rate)
{
    const auto made = std::make_shared<QvxVoiceEffect>(rate, 1);
    made->setPitchSemiTones(int(arguments.take("semitones", 0)));
    made->setPitchEnable(true);
    return [made](auto samples) { made->process(samples, 0); };
}

static Effect reverb(Arguments& arguments, int rate)
{
    const auto made = std::make_shared<QvxVoiceEffect>(rate, 1);
    made->setRoomSize(arguments.take("room", 0.5f));
    made->setDamp(arguments.take("damp", 0.2f));
    made->setWet(arguments.take("wet", 0.3f));
    made->setDry(arguments.take("dry", 0.9f));
    made->setReverbEnable(true);
    return [made](auto samples) { made->process(samples, 0); };
}

static Effect vocoder(Arguments& arguments, int rate)
{
    struct Synthesizer {
        Vocoder vocoder;
        float step, phase = 0; // of a sawtooth
        std::vector<float> tone;
    };
    const auto made = std::make_shared<Synthesizer>(Vocoder(rate), arguments.take("tone", 110) / float(rate));
    return [made](std::span<float> samples) {
        made->tone.resize(samples.size());
        for (float& sample : made->tone) {
            made->phase += made->step;
            made->phase -= std::floor(made->phase);
            sample = made->phase - 0.5f;
        }
        made->vocoder.process(samples, made->tone);
    };
}

static Effect gain(Arguments& arguments, int)
{
    const auto made = std::make_shared<Amplify>();
    made->setAmp(10 * arguments.take("db", 0));
    return [made](auto samples) { made->process(samples); };
}

static Effect makeEffect(std::string_view line, int rate)
{
    static constexpr std::pair<std::string_view, Effect (*)(Arguments&, int)> effects[] = {
        {"equalizer", equalizer}, {"compressor", compressor}, {"deesser", deesser}, {"pitch", pitch},
        {"reverb", reverb},       {"vocoder", vocoder},       {"gain", gain}};
    const std::string_view name = line.substr(0, line.find(' '));
    for (const auto& [known, make] : effects) {
        if (name != known) continue;
        Arguments arguments(line.substr(name.size()));
        Effect effect = make(arguments, rate);
        arguments.finish();
        return effect;
    }
    throw std::runtime_error("there is no effect \"" + std::string(name) + "\"");
}

VoicePreset::VoicePreset(std::string_view text, std::string_view name, int sampleRate, size_t channels)
    : channels_(channels)
{
    bool found = false, reading = false;
    int number = 0;
    for (size_t end; !text.empty(); text.remove_prefix(std::min(end + 1, text.size()))) {
        end = std::min(text.find('\n'), text.size());
        ++number;
        std::string_view line = text.substr(0, std::min(text.find('#'), end));
        while (!line.empty() && std::isspace(uint8_t(line.back()))) line.remove_suffix(1);
        while (!line.empty() && std::isspace(uint8_t(line.front()))) line.remove_prefix(1);
        if (line.starts_with('[')) {
            reading = !found && (name.empty() || line == "[" + std::string(name) + "]");
            found |= reading;
        } else if (reading && !line.empty()) {
            try {
                for (auto& effects : channels_) effects.push_back(makeEffect(line, sampleRate));
                if (line.starts_with("pitch")) latency_ += VoicePitch::lag;
            } catch (const std::runtime_error& error) {
                throw std::runtime_error("line " + std::to_string(number) + ": " + error.what());
            }
        }
    }
    if (!found) throw std::runtime_error("there is no preset \"" + std::string(name) + "\"");
}

void VoicePreset::process(std::span<float> samples, size_t channel)
{
    for (const Effect& effect : channels_.at(channel)) effect(samples);
}
