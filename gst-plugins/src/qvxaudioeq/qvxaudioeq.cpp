/*
qvxaudioeq lifts and lowers frequency bands of a source. "eq-info" lists the bands as centre:width in hertz,
separated by "@"; the first is a low shelf, the last a high shelf. "gain" has one number in dB for each band.

    gst-launch-1.0 audiotestsrc freq=16000 num-buffers=100 volume=0.25 ! \
        qvxaudioeq eq-info=100:100@1000:500@8000:8000 gain=0:0:-12 ! wavenc ! filesink location=darker.wav
*/
#include "dsp/equalizer/equalizer.h"
#include "gst-plugins/src/audiocommon/element.h"
#include "platform/text/text.h"
#include <cmath>
#include <optional>
using namespace vc::audio;

static const Property properties[] = {
    {.label = "eq-info", .type = Property::text, .rebuilds = true},
    {.label = "gain", .type = Property::text},
};

/// Parses a list like "3.5:-2:0". Returns nothing if any number is invalid.
static std::vector<double> numbers(const std::string& text)
{
    std::vector<double> result;
    for (const std::string& part : vc::text::split(text, ":")) {
        char* end;
        result.push_back(g_ascii_strtod(part.c_str(), &end));
        if (end == part.c_str() || !std::isfinite(result.back())) return {};
    }
    return result;
}

class Equalizer : public PerChannel<EqualizerNBand> {
public:
    explicit Equalizer(const Settings& settings, const std::vector<std::vector<double>>& bands)
        : PerChannel(settings.channels(), sampleRate, int(bands.size())), bands_(bands.size())
    {
        for (EqualizerNBand& channel : effects) {
            for (size_t i = 0; i < bands.size(); ++i) {
                channel.setFrequency(int(i), bands[i][0]);
                channel.setWidth(int(i), bands[i][1]);
            }
        }
    }

    void update(const Settings& settings) override
    {
        const auto gains = numbers(settings.text("gain"));
        if (gains.size() != bands_) return;
        for (EqualizerNBand& channel : effects)
            for (size_t i = 0; i < bands_; ++i) channel.setGain(int(i), gains[i]);
    }

private:
    size_t bands_;
};

static std::unique_ptr<Engine> create(const Settings& settings)
{
    std::vector<std::vector<double>> bands;
    for (const std::string& band : vc::text::split(settings.text("eq-info"), "@"))
        if (auto both = numbers(band); both.size() == 2) bands.push_back(std::move(both));
    if (bands.empty()) return nullptr;
    return std::make_unique<Equalizer>(settings, bands);
}

static const Description element = {"qvxaudioeq",      "GstAudioEQ", "AudioEQ",
                                    "Audio equalizer", properties,   create};

VC_ELEMENT_PLUGIN(qvxaudioeq, "Quorvane Audio equalizer", element)
