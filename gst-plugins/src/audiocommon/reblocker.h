// Regroups buffers of any length into whole blocks of interleaved samples. Each block keeps the timestamp of
// its first sample.
#pragma once
#include <gst/gst.h>
#include <span>
#include <vector>

namespace vc::audio {

class Reblocker {
public:
    void add(std::span<const float> samples, int channels, GstClockTime time);
    bool empty() const { return samples_.empty(); }
    bool continues(GstClockTime time) const; // false if this timestamp follows a gap

    /// Removes all whole blocks, and with `all` also the remainder, padded with silence. `process` gets whole
    /// blocks; the result has the length and timestamp of the real samples. Returns null if there is nothing.
    template <class Process>
    GstBuffer* take(bool all, Process process)
    {
        const size_t real = ready(all);
        if (!real) return nullptr;
        std::vector<float> blocks = takeOut(real);
        process(std::span<float>(blocks));
        return wrap(blocks, real);
    }
    void clear() { samples_.clear(); }

private:
    size_t ready(bool all) const; // in samples
    std::vector<float> takeOut(size_t count);
    GstBuffer* wrap(const std::vector<float>& samples, size_t count);
    GstClockTime after(size_t samples) const; // the time that many samples past the first one

    std::vector<float> samples_;
    int channels_ = 1;
    GstClockTime time_ = GST_CLOCK_TIME_NONE;
};

} // namespace vc::audio
