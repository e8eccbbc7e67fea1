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
    return packSamples(rate * channels * int(sizeof(float)));
}

constexpr Kind kind{.typeName = "GstQvxEndpointSrc",
                    .longName = "Sound server endpoint source",
                    .description = "Captures one endpoint of the sound server and never another",
                    .caps = "audio/x-raw, format=(string)F32LE, rate=(int)[1000, 384000], "
                            "channels=(int){1, 2, 6, 8}, layout=(string)interleaved",
                    .sampleType = SoundCapture::Float32,
                    .makePacker = makePacker,
                    .duration = SoundCapture::period.count() * GST_MSECOND,
                    .hasAvailabilityCheck = false};

gboolean registerPlugin(GstPlugin* plugin)
{
    static const GType type = registerType(kind);
    return gst_element_register(plugin, "qvxendpointsrc", GST_RANK_NONE, type);
}

} // namespace

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, qvxendpointsrc, "Sound server endpoint source",
                  registerPlugin, VC_VERSION, VC_GST_LICENSE, "Vireocast", "https://vireocast.invalid/")
