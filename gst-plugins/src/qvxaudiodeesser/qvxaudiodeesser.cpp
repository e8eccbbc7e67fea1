/*
qvxaudiodeesser reduces sibilance. The band above "freq" is attenuated by up to "range" dB when it exceeds
"threshold" dB relative to the whole signal. "monitor" outputs the removed signal instead.

    gst-launch-1.0 audiotestsrc freq=8000 num-buffers=100 volume=0.25 ! \
        qvxaudiodeesser threshold=-30 range=-12 ! wavenc ! filesink location=softer.wav
*/
#include "dsp/voice/deesser.h"
#include "gst-plugins/src/audiocommon/element.h"
using namespace vc::audio;

static const Property properties[] = {
    {"threshold", Property::real, -60, 0, -20},
    {"range", Property::real, -60, 0, -16},
    {"freq", Property::real, 2000, 16000, 3500},
    {"monitor", Property::flag},
};

class DeEsser : public PerChannel<Deesser> {
public:
    explicit DeEsser(const Settings& settings)
        : PerChannel(settings.channels(), sampleRate, libqvxvoice::SplitBand)
    {
    }

    void update(const Settings& settings) override
    {
        for (Deesser& channel : effects) {
            channel.setThreshold(float(settings.number("threshold")));
            channel.setRange(float(settings.number("range")));
            channel.setFrequency(float(settings.number("freq")));
            channel.setMonitor(settings.number("monitor") != 0);
        }
    }
};

static const Description element = {"qvxaudiodeesser", "GstAudioDeesser", "AudioDeesser",
                                    "Audio deesser",   properties,        make<DeEsser>};

VC_ELEMENT_PLUGIN(qvxaudiodeesser, "Quorvane Audio deesser", element)
