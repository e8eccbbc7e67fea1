#include "dsp/dirac/dirac.h"
#include "dsp/common/samples.h"
#include "dsp/presets/preset.h"
#include "platform/log/log.h"
#include <algorithm>
#include <memory>

struct DiracEngine {
    explicit DiracEngine(const DiracSettings& s)
        : preset({s.darData, s.darSize}, s.configuration, int(s.sampleRate), size_t(s.channels)),
          blockFrames(s.blockFrames), channels(size_t(s.channels))
    {
    }
    VoicePreset preset;
    size_t blockFrames, channels;
    float gain = 1;
};

int dirac_create(DiracEngine** engine, const DiracSettings* settings)
{
    *engine = nullptr;
    try {
        if (settings->channels < 1) return 1;
        *engine = new DiracEngine(*settings);
        return 0;
    } catch (const std::exception& error) {
        VC_LOG(Warning, "Dirac presets: %s", error.what());
        return 1;
    }
}

int dirac_set_parameter(DiracEngine* engine, int parameter, double value)
{
    if (!engine || parameter != 6) return 1;
    engine->gain = vc::dsp::gainFromDb(float(value));
    return 0;
}

int dirac_process(DiracEngine* engine, float** output, float** input)
{
    if (!engine) return 1;
    for (size_t i = 0; i < engine->channels; ++i) {
        const std::span<float> samples(output[i], engine->blockFrames);
        if (input[i] != output[i]) std::copy_n(input[i], samples.size(), output[i]);
        engine->preset.process(samples, i);
        for (float& sample : samples) sample *= engine->gain;
    }
    return 0;
}

void dirac_destroy(DiracEngine** engine)
{
    delete *engine;
    *engine = nullptr;
}
