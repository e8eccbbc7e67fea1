/*
qvxnoisegateaudio silences the room between words: what falls below "threshold" dB is made "ratio" times as
quiet, by "range" dB at most. "attack" (opening) and "release" (closing) are in ms.

    gst-launch-1.0 audiotestsrc num-buffers=200 volume=0.001 ! \
        qvxnoisegateaudio threshold=-30 ratio=10 range=-40 release=100 ! wavenc ! filesink location=quiet.wav
*/
#include "dsp/gatewick/expander.h"
#include "gst-plugins/src/audiocommon/element.h"
using namespace vc::audio;

// In the expander's own order.
static const Property properties[] = {
    {"threshold", Property::real, -60, 0, -40}, {"ratio", Property::real, 1, 100, 4},
    {"attack", Property::real, 0.1, 100, 1},    {"release", Property::real, 10, 2000, 500},
    {"range", Property::real, -60, 0, -30},
};

class NoiseGate : public PerChannel<qvxafx::Expander> {
public:
    explicit NoiseGate(const Settings& settings) : PerChannel(settings.channels(), sampleRate) {}

    void update(const Settings& settings) override
    {
        for (qvxafx::Expander& channel : effects)
            for (const Property& property : properties)
                channel.setParameter(property.label.name, float(settings.number(property.label.name)));
    }
};

static const Description element = {"qvxnoisegateaudio", "GstNoiseGateAudio", "NoiseGateAudio",
                                    "Audio noise gate",  properties,          make<NoiseGate>};

VC_ELEMENT_PLUGIN(qvxnoisegateaudio, "Quorvane Audio noise gate", element)
