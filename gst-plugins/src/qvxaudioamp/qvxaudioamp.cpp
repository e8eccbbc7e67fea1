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

class Amplifier : public Engine {
public:
    explicit Amplifier(const Settings& settings) : amplify_(settings.channels()) {}

    void update(const Settings& settings) override
    {
        for (Amplify& channel : amplify_) channel.setAmp(float(settings.number("amp")));
    }

    void process(Block block) override
    {
        for (size_t i = 0; i < block.size(); ++i) amplify_[i].process(block[i]);
    }

private:
    std::vector<Amplify> amplify_;
};

static const Description element = {"qvxaudioamp",
                                    "GstAudioAMP",
                                    "AudioAMP",
                                    "Audio amplify",
                                    properties,
                                    [](const Settings& settings) -> std::unique_ptr<Engine> {
                                        return std::make_unique<Amplifier>(settings);
                                    }};

VC_AUDIO_PLUGIN(qvxaudioamp, "Quorvane Audio amplifier", element)
