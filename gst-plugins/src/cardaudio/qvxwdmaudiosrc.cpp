// qvxwdmaudiosrc: outputs the AC-3 frames that a capture card passes on from its HDMI input. They arrive as
// IEC 61937 bursts in what the sound server takes for 48 kHz stereo, so the endpoint's volume must be 100 %.
//
//   gst-launch-1.0 qvxwdmaudiosrc device-path=ENDPOINT ! ac3parse ! avdec_ac3 ! audioconvert ! pulsesink
#include "bursts.h"
#include "cardsource.h"
#include "vc-config.h"

namespace {

using namespace vc::cardaudio;

constexpr GstClockTime frameDuration = 32 * GST_MSECOND;

Packer makePacker(int, int)
{
    return [reader = std::make_shared<BurstReader>()](std::span<const std::uint8_t> bytes) {
        std::vector<GstPtr<GstBuffer>> buffers;
        for (const BurstReader::Bytes& frame : reader->read(bytes)) {
            buffers.emplace_back(gst_buffer_new_memdup(frame.data(), frame.size()));
            GST_BUFFER_DURATION(buffers.back().get()) = frameDuration;
        }
        return buffers;
    };
}

constexpr Kind kind{.typeName = "GstQvxWdmAudioSrc",
                    .longName = "WDM audio source plugin",
                    .description = "Outputs audio/x-ac3",
                    .caps = "audio/x-ac3, rate=(int)48000, channels=(int)2",
                    .makePacker = makePacker,
                    .duration = frameDuration,
                    .hasAvailabilityCheck = true};

gboolean registerPlugin(GstPlugin* plugin)
{
    static const GType type = registerType(kind);
    return gst_element_register(plugin, "qvxwdmaudiosrc", GST_RANK_NONE, type);
}

} // namespace

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, qvxwdmaudiosrc, "WDM audio source plugin",
                  registerPlugin, VC_VERSION, VC_GST_LICENSE, "Vireocast", "https://vireocast.invalid/")
