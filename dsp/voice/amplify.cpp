#include "dsp/voice/amplify.h"
#include "dsp/common/samples.h"

void Amplify::process(std::span<float> samples)
{
    for (float& sample : samples) sample *= gain_.next();
}

void Amplify::process(short* samples, long count)
{
    vc::dsp::processShorts({samples, size_t(count > 0 ? count : 0)},
                           [this](auto floats) { process(floats); });
}

void Amplify::setAmp(float tenthsOfDb)
{
    gain_.to(vc::dsp::gainFromDb(tenthsOfDb / 10));
}

void Amplify::getAmp(float& tenthsOfDb) const
{
    tenthsOfDb = 200 * std::log10(gain_.target());
}
