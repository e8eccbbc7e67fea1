// The noise suppressor as a LADSPA plug-in: index 0 is mono, 1 is stereo, both at 48000 Hz. Multiples of 10
// ms pass without delay; other block sizes are delayed by 10 ms.
#include "dsp/common/reframer.h"
#include "dsp/rnnoise/rnnoise.h"
#include "platform/api.h"
#include <algorithm>
#include <ladspa.h>
#include <memory>

template <size_t channels>
class Suppressor {
public:
    static LADSPA_Handle instantiate(const LADSPA_Descriptor*, unsigned long sampleRate) noexcept
    {
        if (sampleRate != 48000) return nullptr;
        try {
            return new Suppressor;
        } catch (const std::bad_alloc&) {
            return nullptr;
        }
    }
    static void connect(LADSPA_Handle self, unsigned long port, LADSPA_Data* samples)
    {
        static_cast<Suppressor*>(self)->ports_[port] = samples;
    }
    static void run(LADSPA_Handle self, unsigned long count)
    {
        static_cast<Suppressor*>(self)->process(count);
    }
    static void cleanup(LADSPA_Handle self) { delete static_cast<Suppressor*>(self); }

private:
    void process(size_t count)
    {
        for (size_t i = 0; i < channels; ++i) {
            float* out = ports_[channels + i];
            if (out != ports_[i]) std::copy_n(ports_[i], count, out);
            reframers_[i].process({out, count}, [&](RnNoise::Frame frame) { rnnoise_.process(frame, i); });
        }
    }

    RnNoise rnnoise_{channels};
    vc::dsp::Reframer<RnNoise::frameSize> reframers_[channels];
    LADSPA_Data* ports_[2 * channels] = {};
};

constexpr LADSPA_PortDescriptor in = LADSPA_PORT_INPUT | LADSPA_PORT_AUDIO;
constexpr LADSPA_PortDescriptor out = LADSPA_PORT_OUTPUT | LADSPA_PORT_AUDIO;
static const LADSPA_PortDescriptor monoPorts[] = {in, out}, stereoPorts[] = {in, in, out, out};
static const char* const monoNames[] = {"Input", "Output"};
static const char* const stereoNames[] = {"Left input", "Right input", "Left output", "Right output"};
static const LADSPA_PortRangeHint hints[4] = {};

template <size_t channels>
static LADSPA_Descriptor describe(const char* label, const char* name, const LADSPA_PortDescriptor* ports,
                                  const char* const* names)
{
    using Made = Suppressor<channels>;
    return {.UniqueID = 4800 + channels, // from the range that is free for use within a suite
            .Label = label,
            .Properties = 0,
            .Name = name,
            .Maker = "Quorvane",
            .Copyright = "None",
            .PortCount = 2 * channels,
            .PortDescriptors = ports,
            .PortNames = names,
            .PortRangeHints = hints,
            .ImplementationData = nullptr,
            .instantiate = Made::instantiate,
            .connect_port = Made::connect,
            .activate = nullptr,
            .run = Made::run,
            .run_adding = nullptr,
            .set_run_adding_gain = nullptr,
            .deactivate = nullptr,
            .cleanup = Made::cleanup};
}

extern "C" VC_API const LADSPA_Descriptor* ladspa_descriptor(unsigned long index)
{
    static const LADSPA_Descriptor descriptors[] = {
        describe<1>("noise_removal_mono", "Noise removal (mono)", monoPorts, monoNames),
        describe<2>("noise_removal_stereo", "Noise removal (stereo)", stereoPorts, stereoNames)};
    return index < std::size(descriptors) ? &descriptors[index] : nullptr;
}
