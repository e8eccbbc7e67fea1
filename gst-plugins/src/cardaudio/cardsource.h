// The common base of the sources for capture cards and microphones: a live push source that reads samples
// from an endpoint of the sound server. The server's thread turns them into buffers and queues them; the
// streaming thread takes them from there. Nothing is queued unless the element is playing.
#pragma once
#include "platform/devices/soundcapture.h"
#include "platform/gst/ptr.h"
#include <functional>
#include <gst/base/gstpushsrc.h>
#include <span>
#include <string>
#include <vector>

namespace vc::cardaudio {

// Turns captured bytes into buffers, each with its duration. One serves one run of the element.
using Packer = std::function<std::vector<GstPtr<GstBuffer>>(std::span<const std::uint8_t> bytes)>;

// Makes one buffer of each block of PCM.
Packer packSamples(int bytesPerSecond);

struct Kind {
    const char* typeName;
    const char* longName;
    const char* description;
    const char* caps; // with "rate" and "channels", which the endpoint is opened with
    devices::SoundCapture::SampleType sampleType = devices::SoundCapture::Int16;
    Packer (*makePacker)(int rate, int channels);
    GstClockTime duration; // of a buffer
    bool hasAvailabilityCheck;
};

// Registers the element's type, with the property "device-path". `kind` must stay valid.
GType registerType(const Kind& kind);

} // namespace vc::cardaudio
