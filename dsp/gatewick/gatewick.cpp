#include "dsp/gatewick/gatewick.h"
#include "dsp/common/samples.h"
#include "dsp/gatewick/expander.h"
#include <memory>

using namespace NoiseGateLib;

struct NoiseGate {
    std::unique_ptr<qvxafx::Expander> expander; // either this one
    CNoiseGateLib gate;                         // or this
};

// Rejects a null handle, or a type other than the one it was created with.
static NG_ERROR_CODE refuse(int type, const NoiseGate* handle)
{
    if (!handle) return NG_NULL_HANDLE;
    return (type == EXPANDER) == bool(handle->expander) ? NG_SUCCESS : NG_FAILURE;
}

static NG_ERROR_CODE codeOf(qvxafx::Result result)
{
    switch (result) {
    case qvxafx::Result::success:
        return NG_SUCCESS;
    case qvxafx::Result::failure:
        return NG_FAILURE;
    default:
        return NG_ERROR_CODE(int(result) + 10);
    }
}

NoiseGate* CreateNoiseGate(int type, int sampleRate, int channels)
{
    if (type == EXPANDER && (channels != 1 || sampleRate <= 0)) return nullptr;
    auto* handle = new NoiseGate;
    if (type == EXPANDER) {
        handle->expander = std::make_unique<qvxafx::Expander>(sampleRate);
        handle->expander->setParameter(qvxafx::Expander::threshold, 0);
    } else {
        handle->gate.SetAudioInfo(sampleRate, channels);
    }
    return handle;
}

void DisposeNoiseGate(NoiseGate* handle)
{
    delete handle;
}

NG_ERROR_CODE SetAudioInfo(int type, NoiseGate* handle, int sampleRate, int channels)
{
    if (const auto refused = refuse(type, handle)) return refused;
    return handle->expander ? NG_NOT_SUPPORTED : handle->gate.SetAudioInfo(sampleRate, channels);
}

NG_ERROR_CODE SetNoisetGateFilterData(int type, NoiseGate* handle, const NoiseGateFilterSetting* setting)
{
    if (const auto refused = refuse(type, handle)) return refused;
    if (!setting) return NG_FAILURE;
    if (!handle->expander) return handle->gate.SetNoisetGateFilterData(*setting);
    // Keep the current gain: resetting it on every change would let the noise through.
    const float values[] = {setting->expanderThresholdDb, setting->expanderRatio, setting->expanderAttackMs,
                            setting->expanderReleaseMs, setting->expanderRangeDb};
    return codeOf(handle->expander->setParameters(values));
}

NG_ERROR_CODE SetVADMode(int, NoiseGate* handle, int)
{
    return handle ? NG_NO_VOICE_DETECTION : NG_NULL_HANDLE;
}

NG_ERROR_CODE UseNoiseGateFilter(int type, NoiseGate* handle, bool enable)
{
    if (const auto refused = refuse(type, handle)) return refused;
    if (handle->expander) return enable ? NG_SUCCESS : NG_FAILURE; // it is always on
    if (type == GATE) handle->gate.UseNoiseGateFilter(enable);
    return type == GATE || type == GATE_WITH_VOICE_DETECTION ? NG_SUCCESS : NG_FAILURE;
}

NG_ERROR_CODE TransferAudioData(int type, NoiseGate* handle, float* samples, int frames)
{
    if (const auto refused = refuse(type, handle)) return refused;
    if (!samples) return NG_NULL_BUFFER;
    const size_t count = size_t(std::max(frames, 0));
    if (!handle->expander) return handle->gate.TransferAudioData(samples, frames);
    handle->expander->process({samples, count});
    return count ? NG_SUCCESS : NG_FAILURE;
}

NG_ERROR_CODE TransferAudioDataShort(int type, NoiseGate* handle, short* samples, int frames)
{
    if (const auto refused = refuse(type, handle)) return refused;
    if (!samples) return NG_NULL_BUFFER;
    if (!handle->expander) return handle->gate.TransferAudioDataShort(samples, frames);
    if (frames <= 0) return NG_FAILURE;
    NG_ERROR_CODE result = NG_FAILURE;
    vc::dsp::processShorts({samples, size_t(frames)}, [&](std::span<float> floats) {
        result = TransferAudioData(type, handle, floats.data(), int(floats.size()));
    });
    return result;
}
