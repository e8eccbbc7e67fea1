/*
qvxdiracaudio applies the preset "config" of the archive "dar-file" to a microphone. The shipped archive has
Speech_Voice, Podcast, Singing and Instrument.

    gst-launch-1.0 audiotestsrc freq=100 num-buffers=200 volume=0.1 ! \
        qvxdiracaudio dar-file=Quorvane_2.0.dar config=Podcast ! wavenc ! filesink location=podcast.wav

A name without a folder is looked up in the program folder. Without "config" the first preset applies.
*/
#include "dsp/diracbridge/diracbridge.h"
#include "gst-plugins/src/audiocommon/element.h"
#include "platform/text/text.h"
using namespace vc::audio;

static const Property properties[] = {
    {.label = "dar-file", .type = Property::path, .rebuilds = true},
    {.label = "config", .type = Property::text, .rebuilds = true},
};

class Dirac : public Engine {
public:
    explicit Dirac(const Settings& settings)
        : bridge_(blockFrames, unsigned(settings.channels()), sampleRate, "")
    {
        const std::string &file = settings.text("dar-file"), &config = settings.text("config");
        if (bridge_.loadDarInSystem32AndInit(vc::text::toWide(file).c_str(), config.c_str()) != 0)
            throw std::runtime_error("no preset \"" + config + "\" in \"" + file + "\"");
    }

    bool wholeBlocks() const override { return true; }
    void process(Block block) override
    {
        float* channels[] = {block.front().data(), block.back().data()};
        bridge_.process(blockFrames, channels, channels);
    }

private:
    DiracBridge::DiracBridge bridge_;
};

static std::unique_ptr<Engine> create(const Settings& settings)
{
    return settings.text("dar-file").empty() ? nullptr : make<Dirac>(settings);
}

static const Description element = {"qvxdiracaudio", "GstDiracAudio", "DiracAudio",
                                    "Audio dirac",   properties,      create};

VC_ELEMENT_PLUGIN(qvxdiracaudio, "Quorvane Audio dirac", element)
