#include "dsp/noiseremoval/ladspahost.h"
#include <algorithm>
#include <dlfcn.h>

float defaultOf(const LADSPA_PortRangeHint& hint)
{
    struct Rule {
        int hint;
        float lowerShare, upperShare, constant; // a weight of 0 needs no bound
    };
    static constexpr Rule rules[] = {
        {LADSPA_HINT_DEFAULT_MINIMUM, 1, 0, 0},      {LADSPA_HINT_DEFAULT_LOW, 0.75f, 0.25f, 0},
        {LADSPA_HINT_DEFAULT_MIDDLE, 0.5f, 0.5f, 0}, {LADSPA_HINT_DEFAULT_HIGH, 0.25f, 0.75f, 0},
        {LADSPA_HINT_DEFAULT_MAXIMUM, 0, 1, 0},      {LADSPA_HINT_DEFAULT_1, 0, 0, 1},
        {LADSPA_HINT_DEFAULT_100, 0, 0, 100},        {LADSPA_HINT_DEFAULT_440, 0, 0, 440}};
    for (const Rule& rule : rules) {
        if ((hint.HintDescriptor & LADSPA_HINT_DEFAULT_MASK) != rule.hint) continue;
        if (rule.lowerShare != 0 && !LADSPA_IS_HINT_BOUNDED_BELOW(hint.HintDescriptor)) return 0;
        if (rule.upperShare != 0 && !LADSPA_IS_HINT_BOUNDED_ABOVE(hint.HintDescriptor)) return 0;
        return rule.lowerShare * hint.LowerBound + rule.upperShare * hint.UpperBound + rule.constant;
    }
    return 0;
}

LadspaHost::~LadspaHost()
{
    if (!descriptor_) return;
    setActive(false);
    if (descriptor_->cleanup) descriptor_->cleanup(instance_);
}

LadspaHost::Status LadspaHost::load(const std::filesystem::path& path)
{
    if (descriptor_) return noChange;
    std::error_code error;
    if (path.empty() || !std::filesystem::exists(path, error)) return noFile;
    void* const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    if (!library) return noPlugin;
    const auto describe = LADSPA_Descriptor_Function(dlsym(library, "ladspa_descriptor"));
    const LADSPA_Descriptor* const descriptor = describe ? describe(channels_ - 1) : nullptr;
    const LADSPA_Handle instance =
        descriptor ? descriptor->instantiate(descriptor, unsigned(sampleRate_)) : nullptr;
    dlclose(library); // drops the reference; the library stays mapped
    if (!instance) return noPlugin;
    if (!connect(*descriptor, instance)) {
        if (descriptor->cleanup) descriptor->cleanup(instance);
        return noPlugin;
    }
    descriptor_ = descriptor;
    instance_ = instance;
    return success;
}

/// Returns false for a plug-in with an unsupported port layout.
bool LadspaHost::connect(const LADSPA_Descriptor& descriptor, LADSPA_Handle instance)
{
    if (descriptor.PortCount > maxPorts) return false;
    buffers_.assign(2 * channels_ * maxSamples, 0);
    size_t inputs = 0, outputs = 0;
    for (unsigned long port = 0; port < descriptor.PortCount; ++port) {
        const LADSPA_PortDescriptor kind = descriptor.PortDescriptors[port];
        float* data = &controls_[port];
        if (LADSPA_IS_PORT_AUDIO(kind)) {
            size_t& count = LADSPA_IS_PORT_INPUT(kind) ? inputs : outputs;
            if (count == channels_) return false;
            data = &buffers_[(LADSPA_IS_PORT_INPUT(kind) ? count : channels_ + count) * maxSamples];
            ++count;
        } else {
            *data = defaultOf(descriptor.PortRangeHints[port]);
        }
        descriptor.connect_port(instance, port, data);
    }
    return inputs == channels_ && outputs == channels_;
}

LadspaHost::Status LadspaHost::setActive(bool active)
{
    if (!descriptor_ || active == active_) return noChange;
    const auto change = active ? descriptor_->activate : descriptor_->deactivate;
    if (change) change(instance_);
    active_ = active;
    return success;
}

LadspaHost::Status LadspaHost::run(std::span<const std::span<float>> sound)
{
    if (!active_ || sound.size() != channels_) return noChange;
    const size_t count = sound[0].size();
    if (count > maxSamples) return tooLong;
    for (size_t i = 0; i < channels_; ++i) std::ranges::copy(sound[i], &buffers_[i * maxSamples]);
    descriptor_->run(instance_, count);
    for (size_t i = 0; i < channels_; ++i)
        std::copy_n(&buffers_[(channels_ + i) * maxSamples], count, sound[i].begin());
    return success;
}
