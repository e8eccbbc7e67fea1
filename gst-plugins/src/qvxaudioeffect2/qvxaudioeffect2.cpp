/*
qvxaudioeffect2 is a voice changer configured by "config-file". A relative name is looked up in "res-folder",
by default the folder of the shipped voices: Robot, Giant, Dwarf and Telephone.

    gst-launch-1.0 audiotestsrc freq=440 num-buffers=200 volume=0.25 ! \
        qvxaudioeffect2 config-file=Giant.voice ! wavenc ! filesink location=giant.wav
*/
#include "dsp/timbrewell/timbrewell.h"
#include "gst-plugins/src/audiocommon/element.h"
#include "platform/text/text.h"
using namespace vc::audio;

static const Property properties[] = {
    {.label = "res-folder", .type = Property::path, .rebuilds = true},
    {.label = "config-file", .type = Property::path, .rebuilds = true},
};

class VoiceChanger : public Engine {
public:
    explicit VoiceChanger(const Settings& settings)
    {
        const std::string &folder = settings.text("res-folder"), &file = settings.text("config-file");
        if (!folder.empty()) effect_.setResourcePath(vc::text::toUtf16(folder).c_str());
        if (!effect_.loadConfigFile(vc::text::toUtf16(file).c_str()))
            throw std::runtime_error("no voice in \"" + file + "\"");
    }

    int delay() const override { return effect_.getLatency(); }
    bool wholeBlocks() const override { return true; }
    void process(Block block) override
    {
        float* channels[] = {block.front().data(), block.back().data()};
        AudioTrack track = {int(block.size()), sampleRate, blockFrames, channels};
        effect_.process(&track);
    }

private:
    AudioEffect effect_;
};

static std::unique_ptr<Engine> create(const Settings& settings)
{
    return settings.text("config-file").empty() ? nullptr : make<VoiceChanger>(settings);
}

static const Description element = {"qvxaudioeffect2", "GstAudioEffect2", "AudioEffect2",
                                    "Audio effect2",   properties,        create};

VC_ELEMENT_PLUGIN(qvxaudioeffect2, "Quorvane Audio voice changer", element)
