// Every library of the program folder loads by itself.
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <vector>

namespace {

const std::filesystem::path dist = std::getenv("VC_DIST");

[[noreturn]] void load(const std::filesystem::path& library)
{
    if (dlopen(library.c_str(), RTLD_NOW)) std::exit(0);
    std::fprintf(stderr, "%s\n", dlerror());
    std::exit(1);
}

} // namespace

TEST(DistContents, EachLibraryLoadsInAProcessOfItsOwn)
{
    const std::map<std::string, std::vector<std::string>> libraries{
        {"",
         {"Clampford", "DiracBridge", "Gatewick", "NoiseRemoval", "QorvARGateway", "QorvAigsEffect",
          "QorvChromaKeyVideoProcessor", "QorvColorAdjustmentLUT", "QorvSource", "Relaybrook",
          "RtxCapabilityChecker", "VideoDeviceStateProbe", "VistrelleCommunitySDK", "qvxAiDetectors",
          "qvxcompressoraudio", "qvxcrypto-1.0.0", "qvxequalizer", "qvxsdk", "qvxvoice"}},
        {"Plugin",
         {"gstqvxaudioaec",
          "gstqvxaudioamp",
          "gstqvxaudiodeesser",
          "gstqvxaudioeffect",
          "gstqvxaudioeffect2",
          "gstqvxaudioeq",
          "gstqvxaudions",
          "gstqvxcompressoraudio",
          "gstqvxd3d11atanr",
          "gstqvxd3d11beautyface",
          "gstqvxd3d11chromakey",
          "gstqvxd3d11keystone",
          "gstqvxd3d11nr",
          "gstqvxd3d11sharedsink",
          "gstqvxd3d11vsr",
          "gstqvxdiracaudio",
          "gstqvxdsaudiosrc",
          "gstqvxfacelandmark",
          "gstqvxnoisegateaudio",
          "gstqvxsc",
          "gstqvxsharedsink",
          "gstqvxvideostabilizer",
          "gstqvxvirtualaudiodevice",
          "gstqvxwdmaudiosrc",
          "gstvellmoor"}},
        {"dll",
         {"AdvancedVideoSetting", "AiBackgroundRemoveVideoPlugin", "AudioPluginNoiseRemoval2",
          "AutoFramingVideo", "CompressorAudio", "DeEsserAudioPlugin", "DiracAudio", "Eq", "FacialEffect",
          "FocusVideoSetting", "HdrToneMappingVideo", "KeystoneCorrectionVideoPlugin", "NoiseGateAudio",
          "NoiseReductionVideoSetting", "NormalVideoSetting", "Reverb", "SuperResolutionVideo",
          "VoiceEffectAudioPlugin"}},
        {"deviceSetting", {"HotButtonDeviceSetting", "ResolutionLockSetting"}}};
    for (const auto& [folder, names] : libraries)
        for (const std::string& name : names)
            EXPECT_EXIT(load(dist / folder / ("lib" + name + ".so")), testing::ExitedWithCode(0), "") << name;
}
