/*
qvxaudioeffect adds reverb and shifts the pitch. Each effect fades in within a second.

    gst-launch-1.0 audiotestsrc freq=440 num-buffers=200 volume=0.25 ! \
        qvxaudioeffect semitone=12 enable-pitch=true ! wavenc ! filesink location=octave.wav
*/
#include "dsp/voice/voiceeffect.h"
#include "gst-plugins/src/audiocommon/element.h"
#include <algorithm>
using namespace vc::audio;

static const Property properties[] = {
    {"enable-reverb", Property::flag, 0, 1, 0, Property::readWrite},
    {"room-size", Property::real, 0, 1, 0.5, Property::readWrite},
    {"damp", Property::real, 0, 1, 0.2, Property::readWrite},
    {"wet", Property::real, 0, 1, 0.5, Property::readWrite},
    {"dry", Property::real, 0, 1, 0.5, Property::readWrite},
    {"enable-pitch", Property::flag, 0, 1, 0, Property::readWrite},
    {"semitone", Property::integer, -12, 12, 0, Property::readWrite},
};

class VoiceEffect : public Engine {
public:
    explicit VoiceEffect(const Settings& settings) : effect_(sampleRate, settings.channels()) {}

    void update(const Settings& settings) override
    {
        // The library ignores values below 0.1, but a slider at its minimum must still take effect.
        const auto amount = [&](const char* name) { return std::max(float(settings.number(name)), 0.1f); };
        effect_.setRoomSize(amount("room-size"));
        effect_.setDamp(amount("damp"));
        effect_.setWet(amount("wet"));
        effect_.setDry(amount("dry"));
        effect_.setReverbEnable(settings.number("enable-reverb") != 0);
        effect_.setPitchSemiTones(int(settings.number("semitone")));
        effect_.setPitchEnable(settings.number("enable-pitch") != 0);
    }

    void process(Block block) override
    {
        for (size_t i = 0; i < block.size(); ++i) effect_.process(block[i], int(i));
    }

    int delay() const override { return effect_.getLatency(); }

private:
    QvxVoiceEffect effect_;
};

static const Description element = {"qvxaudioeffect", "GstAudioEffect", "AudioEffect",
                                    "Audio effect",   properties,       make<VoiceEffect>};

VC_ELEMENT_PLUGIN(qvxaudioeffect, "Quorvane Audio effect", element)
