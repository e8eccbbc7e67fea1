/*
qvxcompressoraudio evens out a voice: above "threshold" dB the level rises by only 1/"ratio". "attack" and
"release" are in ms, "gain" in dB makes up for what was lost.

    gst-launch-1.0 audiotestsrc num-buffers=100 volume=0.5 ! \
        qvxcompressoraudio ratio=4 threshold=-30 ! wavenc ! filesink location=even.wav
*/
#include "dsp/compressor/compressor.h"
#include "gst-plugins/src/audiocommon/element.h"
using namespace vc::audio;

static const Property properties[] = {
    {"ratio", Property::integer, 1, 32, 10},  {"threshold", Property::real, -60, 0, -18},
    {"attack", Property::integer, 1, 500, 6}, {"release", Property::integer, 30, 1000, 60},
    {"gain", Property::real, -32, 32, 0},
};

class Compressor : public Engine {
public:
    explicit Compressor(const Settings&) : compressor_(sampleRate, blockFrames) {}

    void update(const Settings& settings) override
    {
        compressor_.SetCompressorAudioSetting(
            int(settings.number("ratio")), float(settings.number("threshold")),
            int(settings.number("attack")), int(settings.number("release")), float(settings.number("gain")));
    }

    void process(Block block) override
    {
        for (size_t i = 0; i < block.size(); ++i) compressor_.process(block[i], AUDIO_CHANNEL(i));
    }

private:
    CCompressorAudioLib compressor_;
};

static const Description element = {"qvxcompressoraudio", "GstCompressorAudio", "CompressorAudio",
                                    "Audio compressor",   properties,           make<Compressor>};

VC_ELEMENT_PLUGIN(qvxcompressoraudio, "Quorvane Audio compressor", element)
