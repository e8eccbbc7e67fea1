// LadspaHost: runs one LADSPA plug-in, with one or two channels and its controls at their defaults. The
// plug-in's library stays loaded until the process ends.
#pragma once
#include "dsp/noiseremoval/engine.h"
#include <array>
#include <filesystem>
#include <ladspa.h>

class LadspaHost : public NoiseEngine {
public:
    enum Status { success = 1, noChange = 2, noFile = 3, noPlugin = 4, tooLong = 5 };
    static constexpr size_t maxSamples = 24000, maxPorts = 10;

    LadspaHost(int sampleRate, size_t channels) : sampleRate_(sampleRate), channels_(channels) {}
    ~LadspaHost() override;
    int type() const override { return 5; }
    size_t channels() const override { return channels_; }

    Status load(const std::filesystem::path& path); // once
    Status setActive(bool active);
    Status run(std::span<const std::span<float>> sound);
    bool process(std::span<const std::span<float>> sound, size_t) override { return run(sound) == success; }

private:
    bool connect(const LADSPA_Descriptor& descriptor, LADSPA_Handle instance);

    int sampleRate_;
    size_t channels_;
    const LADSPA_Descriptor* descriptor_ = nullptr; // null until a plug-in is loaded
    LADSPA_Handle instance_ = nullptr;
    bool active_ = false;
    std::array<float, maxPorts> controls_{};
    std::vector<float> buffers_; // the inputs, then the outputs, each of maxSamples
};

/// The default value of a control port.
float defaultOf(const LADSPA_PortRangeHint& hint);
