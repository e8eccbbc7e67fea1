/*
qvxaudions removes noise from speech. "method" selects the engine: a mono or stereo LADSPA plug-in
("dfn-plugin-path"), RNNoise, or NVIDIA's SDK on an RTX card ("rtx-intensity" in percent). If that engine is
unavailable, the audio passes through.

    gst-launch-1.0 audiotestsrc wave=pink-noise num-buffers=400 volume=0.1 ! \
        qvxaudions method=2 ! wavenc ! filesink location=quiet.wav

To find out whether NVIDIA's SDK can be used, set "check-rtx" and read "support-rtx".
*/
#include "dsp/noiseremoval/noiseremoval.h"
#include "gst-plugins/src/audiocommon/element.h"
#include "platform/log/log.h"
#include "platform/text/text.h"
using namespace vc::audio;

static GType methods()
{
    static const GEnumValue values[] = {
        {NOISE_SUPPRESSION_DFN, "AI noise suppression(DFN)", "AI noise suppression(DFN)"},
        {NOISE_SUPPRESSION_RNNOISE, "AI noise suppression(RNNOISE)", "AI noise suppression(RNNOISE)"},
        {NOISE_SUPPRESSION_NVIDIA, "NVIDIA Noise removal", "NVIDIA Noise removal"},
        {}};
    static const GType type = g_enum_register_static("NOISE_SUPPRESSION_TYPE", values);
    return type;
}

class NoiseSuppressor : public Engine {
public:
    explicit NoiseSuppressor(int method, int channels)
        : method_(method), handle_(CreateNoiseRemoval(method, blockFrames, sampleRate, channels))
    {
    }
    ~NoiseSuppressor() override { DisposeNoiseRemoval(method_, handle_); }
    NoiseSuppressor(const NoiseSuppressor&) = delete;

    bool load(const std::string& plugin)
    {
        return SetDfnPluginPath(handle_, vc::text::toWide(plugin).c_str());
    }
    bool supported() const { return SupportRtxSdk(handle_) && SupportRtxDevice(handle_); }

    bool wholeBlocks() const override { return true; }
    int lag() const override { return blockFrames; }
    void update(const Settings& settings) override
    {
        const double ratio = settings.number("rtx-intensity") / 100;
        SetNoiseSuppressIntensityRatio(handle_, method_, float(ratio));
    }
    void process(Block block) override
    {
        float* channels[] = {block.front().data(), block.back().data()};
        if (block.size() == 2) {
            NoiseSuppressProcessFloat2dArray(handle_, method_, channels, blockFrames);
        } else {
            NoiseSuppressProcessFloat(handle_, method_, channels[0], 0, blockFrames);
        }
    }

private:
    int method_;
    NoiseEngine* handle_;
};

// The sound passes. An engine of another method would be one that nobody has chosen.
static std::unique_ptr<Engine> reject(const std::string& reason)
{
    VC_LOG(Warning, "qvxaudions passes its audio through unchanged: %s", reason.c_str());
    return nullptr;
}

static std::unique_ptr<Engine> create(const Settings& settings)
{
    const int method = int(settings.number("method"));
    const std::string& plugin = settings.text("dfn-plugin-path");
    if (method == NOISE_SUPPRESSION_DFN && plugin.empty()) return nullptr;
    auto engine = std::make_unique<NoiseSuppressor>(method, settings.channels());
    if (method == NOISE_SUPPRESSION_DFN && !engine->load(plugin))
        return reject("no noise suppressor in \"" + plugin + "\"");
    if (method == NOISE_SUPPRESSION_NVIDIA && !engine->supported())
        return reject("NVIDIA's noise removal is not supported on this machine");
    return engine;
}

static double supportsRtx(const vc::elements::Settings& settings)
{
    return settings.number("check-rtx") != 0 && NoiseSuppressor(NOISE_SUPPRESSION_NVIDIA, 2).supported();
}

static const Property properties[] = {
    {.label = "method",
     .type = Property::choice,
     .initial = NOISE_SUPPRESSION_DFN,
     .access = Property::readWrite,
     .rebuilds = true,
     .choices = methods},
    {.label = "check-rtx", .type = Property::flag},
    {.label = "support-rtx", .type = Property::flag, .access = Property::read, .compute = supportsRtx},
    {"rtx-intensity", Property::integer, 0, 100, 50, Property::readWrite},
    {.label = "dfn-plugin-path", .type = Property::path, .rebuilds = true},
};

static const Description element = {"qvxaudions", "GstAudioNS", "AudioNS", "Audio noise suppression",
                                    properties,   create};

VC_ELEMENT_PLUGIN(qvxaudions, "Quorvane Audio noise suppression", element)
