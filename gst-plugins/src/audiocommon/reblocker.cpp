#include "gst-plugins/src/audiocommon/reblocker.h"
#include "gst-plugins/src/audiocommon/element.h"

namespace vc::audio {

void Reblocker::add(std::span<const float> samples, int channels, GstClockTime time)
{
    if (samples_.empty()) {
        channels_ = channels;
        time_ = time;
    }
    samples_.insert(samples_.end(), samples.begin(), samples.end());
}

bool Reblocker::continues(GstClockTime time) const
{
    const GstClockTime expected = after(samples_.size());
    if (samples_.empty() || !GST_CLOCK_TIME_IS_VALID(time) || !GST_CLOCK_TIME_IS_VALID(expected)) return true;
    return std::llabs(GST_CLOCK_DIFF(expected, time)) < GstClockTimeDiff(2 * GST_MSECOND);
}

GstClockTime Reblocker::after(size_t samples) const
{
    if (!GST_CLOCK_TIME_IS_VALID(time_)) return time_;
    return time_ + gst_util_uint64_scale_round(samples / channels_, GST_SECOND, sampleRate);
}

size_t Reblocker::ready(bool all) const
{
    const size_t block = blockFrames * channels_;
    return all ? samples_.size() : samples_.size() / block * block;
}

std::vector<float> Reblocker::takeOut(size_t count)
{
    const size_t block = blockFrames * channels_;
    std::vector<float> blocks(samples_.begin(), samples_.begin() + count);
    blocks.resize((count + block - 1) / block * block);
    samples_.erase(samples_.begin(), samples_.begin() + count);
    return blocks;
}

GstBuffer* Reblocker::wrap(const std::vector<float>& samples, size_t count)
{
    GstBuffer* buffer = gst_buffer_new_memdup(samples.data(), count * sizeof(float));
    const GstClockTime end = after(count);
    GST_BUFFER_PTS(buffer) = time_;
    if (GST_CLOCK_TIME_IS_VALID(time_)) GST_BUFFER_DURATION(buffer) = end - time_;
    time_ = end;
    return buffer;
}

} // namespace vc::audio
