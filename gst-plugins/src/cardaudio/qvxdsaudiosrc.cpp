// qvxdsaudiosrc: outputs the 16-bit PCM of a PCI capture card. Downstream caps select the rate and the number
// of channels; the default is 48 kHz stereo.
//
//   gst-launch-1.0 qvxdsaudiosrc device-path=ENDPOINT ! audio/x-raw,channels=2,rate=44100 ! pulsesink
#include "cardsource.h"
#include "vc-config.h"

namespace {

using namespace vc::cardaudio;

Packer makePacker(int rate, int channels)
{
    return packSamples(rate * channels * int(sizeof(std::int16_t)));
}

constexpr Kind kind{.typeName = "GstQvxDSAudioSrc",
                    .longName = "DirectShow audio source plugin",
                    .description = "Outputs audio",
                    .caps = "audio/x-raw, format=(string)S16LE, rate=(int){32000, 44100, 48000}, "
                            "channels=(int){2, 8}, layout=(string)interleaved",
                    .makePacker = makePacker,
                    .duration = vc::devices::SoundCapture::period.count() * GST_MSECOND,
                    .hasAvailabilityCheck = false};

gboolean registerPlugin(GstPlugin* plugin)
{
    static const GType type = registerType(kind);
    return gst_element_register(plugin, "qvxdsaudiosrc", GST_RANK_NONE, type);
}

} // namespace

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, qvxdsaudiosrc, "DirectShow audio source plugin",
                  registerPlugin, VC_VERSION, VC_GST_LICENSE, "Vireocast", "https://vireocast.invalid/")
