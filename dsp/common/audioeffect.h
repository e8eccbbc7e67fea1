// qvxafx: the small frame of the expander and the de-esser. One channel, and a table of parameters that
// are set by index or by name.
#pragma once
#include <algorithm>
#include <cmath>
#include <span>
#include <string_view>
#include <vector>

namespace qvxafx {

enum class Result { success = 0, failure = 1, noSuchParameter = 2, clamped = 3 };

struct Parameter {
    std::string_view name; // a literal
    float defaultValue, minValue, maxValue;
    float value = defaultValue;
};

class AudioEffect {
public:
    virtual ~AudioEffect() = default;

    virtual void process(std::span<float> samples) = 0;
    virtual void prepare() = 0; // makes changed parameters count
    virtual void reset() = 0;   // a new stream

    int getSampleRate() const { return sampleRate_; }
    size_t getNumParameters() const { return parameters_.size(); }

    /// A value outside the parameter's range is clamped, counts, and is reported.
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

    /// All of them, in order; answers the last thing that was wrong.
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
    AudioEffect(int sampleRate, std::vector<Parameter> parameters)
        : sampleRate_(sampleRate), parameters_(std::move(parameters))
    {
    }
    float parameter(size_t index) const { return parameters_[index].value; }

    /// The share that is left after one sample of an exponential approach.
    float coefficient(float ms) const { return std::exp(-1000 / (ms * float(sampleRate_))); }

private:
    size_t indexOf(std::string_view name) const
    {
        return size_t(std::find_if(parameters_.begin(), parameters_.end(),
                                   [&](const Parameter& p) { return p.name == name; }) -
                      parameters_.begin());
    }
    int sampleRate_;
    std::vector<Parameter> parameters_;
};

} // namespace qvxafx
