/*
qvxaudioamp makes a source louder or quieter. "amp" is in tenths of a decibel.

    gst-launch-1.0 audiotestsrc num-buffers=100 volume=0.25 ! \
        qvxaudioamp amp=60 ! wavenc ! filesink location=louder.wav
*/
#include "dsp/voice/amplify.h"
#include "gst-plugins/src/audiocommon/element.h"
using namespace vc::audio;

static const Property properties[] = {
    {"amp", Property::integer, -120, 120, 0, Property::readWrite},
};

class Amplifier : public PerChannel<Amplify> {
public:
    explicit Amplifier(const Settings& settings) : PerChannel(settings.channels()) {}

    void update(const Settings& settings) override
    {
        for (Amplify& channel : effects) channel.setAmp(float(settings.number("amp")));
    }
};

static const Description element = {"qvxaudioamp",   "GstAudioAMP", "AudioAMP",
                                    "Audio amplify", properties,    make<Amplifier>};

VC_ELEMENT_PLUGIN(qvxaudioamp, "Quorvane Audio amplifier", element)
