// qvxendpointsrc: captures a microphone, or the monitor of a speaker, in blocks of 10 ms. Unlike pulsesrc it
// stays on its endpoint: the sound server cannot move it to a new default input, and it fails when the
// endpoint is removed. A moved stream would put a microphone on air that nobody chose.
//
//   gst-launch-1.0 qvxendpointsrc device-path=ENDPOINT ! audio/x-raw,channels=1 ! level ! fakesink
#include "cardsource.h"
#include "vc-config.h"

namespace {

using namespace vc::cardaudio;
using vc::devices::SoundCapture;

Packer makePacker(int rate, int channels)
{
    const std::size_t frames = std::size_t(rate * SoundCapture::period.count() / 1000);
    const std::size_t blockSize = frames * std::size_t(channels) * sizeof(float);
    return [=, pending = std::vector<std::uint8_t>()](std::span<const std::uint8_t> bytes) mutable {
        pending.insert(pending.end(), bytes.begin(), bytes.end());
        std::vector<GstPtr<GstBuffer>> buffers;
        std::size_t used = 0;
        for (; pending.size() - used >= blockSize; used += blockSize) {
            buffers.emplace_back(gst_buffer_new_memdup(pending.data() + used, blockSize));
            GST_BUFFER_DURATION(buffers.back().get()) = gst_util_uint64_scale_int(frames, GST_SECOND, rate);
        }
        pending.erase(pending.begin(), pending.begin() + std::ptrdiff_t(used));
        return buffers;
    };
}

constexpr Kind kind{.typeName = "GstQvxEndpointSrc",
                    .longName = "Sound server endpoint source",
                    .description = "Captures one endpoint of the sound server and never another",
                    .caps = "audio/x-raw, format=(string)F32LE, rate=(int)[1000, 384000], "
                            "channels=(int){1, 2, 6, 8}, layout=(string)interleaved",
                    .sampleType = SoundCapture::Float32,
                    .makePacker = makePacker,
                    .latency = SoundCapture::period.count() * GST_MSECOND,
                    .hasAvailabilityCheck = false};

gboolean registerPlugin(GstPlugin* plugin)
{
    static const GType type = registerType(kind);
    return gst_element_register(plugin, "qvxendpointsrc", GST_RANK_NONE, type);
}

} // namespace

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, qvxendpointsrc, "Sound server endpoint source",
                  registerPlugin, VC_VERSION, VC_GST_LICENSE, "Vireocast", "https://vireocast.invalid/")
