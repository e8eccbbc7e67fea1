// qvxafx: the base class of the expander and the de-esser. It processes one channel and holds a table of
// parameters that are set by index or by name.
#pragma once
#include <algorithm>
#include <cmath>
#include <span>
#include <string_view>
#include <vector>

namespace qvxafx {

enum class Result { success = 0, failure = 1, noSuchParameter = 2, clamped = 3, duplicateName = 4 };

// Input and output channel counts.
enum class Layout { monoToMono = 0, monoToStereo = 1, stereoToMono = 2, stereoToStereo = 3, other = 4 };

struct Parameter {
    std::string_view name; // a literal
    float defaultValue, minValue, maxValue;
    float value = defaultValue;
};

class AudioEffect {
public:
    virtual ~AudioEffect() = default;

    virtual void process(std::span<float> samples) = 0;
    virtual void prepare() = 0; // applies changed parameters
    virtual void reset() = 0;   // a new stream

    virtual std::span<const Layout> getSupportedLayouts() const
    {
        static constexpr Layout mono[] = {Layout::monoToMono};
        return mono;
    }

    /// Processes one block per channel, or copies it while bypassed. Fails on a wrong channel count or size.
    Result process(std::span<const std::span<const float>> inputs, std::span<const std::span<float>> outputs)
    {
        if (inputs.size() != getNumInputChannels() || outputs.size() != getNumOutputChannels() ||
            inputs[0].size() != outputs[0].size())
            return Result::failure;
        if (inputs[0].data() != outputs[0].data()) std::ranges::copy(inputs[0], outputs[0].begin());
        if (!bypass_) process(outputs[0]);
        return Result::success;
    }

    bool isBypassed() const { return bypass_; }
    void setBypass(bool bypass) { bypass_ = bypass; }
    int getSampleRate() const { return sampleRate_; }
    size_t getBlockSize() const { return 480; }
    size_t getNumInputChannels() const { return 1; }
    size_t getNumOutputChannels() const { return 1; }
    size_t getNumParameters() const { return parameters_.size(); }

    /// A value outside the parameter's range is clamped, applied, and reported as clamped.
    Result setParameter(size_t index, float value)
    {
        if (index >= parameters_.size()) return Result::noSuchParameter;
        if (std::isnan(value)) return Result::failure;
        Parameter& parameter = parameters_[index];
        parameter.value = std::clamp(value, parameter.minValue, parameter.maxValue);
        prepare();
        return parameter.value == value ? Result::success : Result::clamped;
    }
    Result setParameter(std::string_view name, float value) { return setParameter(indexOf(name), value); }

    /// Sets all parameters in order and returns the last error.
    Result setParameters(std::span<const float> values)
    {
        if (values.size() != parameters_.size()) return Result::failure;
        Result result = Result::success;
        for (size_t i = 0; i < values.size(); ++i)
            if (const Result one = setParameter(i, values[i]); one != Result::success) result = one;
        return result;
    }

    Result getParameter(std::string_view name, float& value) const
    {
        const size_t index = indexOf(name);
        if (index >= parameters_.size()) return Result::noSuchParameter;
        value = parameters_[index].value;
        return Result::success;
    }

protected:
    AudioEffect(int sampleRate, std::vector<Parameter> parameters) : sampleRate_(sampleRate)
    {
        for (const Parameter& p : parameters) addParameter(p.name, p.defaultValue, p.minValue, p.maxValue);
    }
    Result addParameter(std::string_view name, float defaultValue, float minValue, float maxValue)
    {
        if (indexOf(name) < parameters_.size()) return Result::duplicateName;
        parameters_.push_back({name, defaultValue, minValue, maxValue});
        return Result::success;
    }
    float parameter(size_t index) const { return parameters_[index].value; }

    /// The per-sample coefficient of a one-pole smoother with this time constant.
    float coefficient(float ms) const { return std::exp(-1000 / (ms * float(sampleRate_))); }

private:
    size_t indexOf(std::string_view name) const
    {
        return size_t(std::find_if(parameters_.begin(), parameters_.end(),
                                   [&](const Parameter& p) { return p.name == name; }) -
                      parameters_.begin());
    }
    int sampleRate_;
    bool bypass_ = false;
    std::vector<Parameter> parameters_;
};

} // namespace qvxafx
