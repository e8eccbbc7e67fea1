// RtxSupportProbe finds out whether NVIDIA's denoiser runs on this machine. It is a program of its own so
// that a crash or a hang in the driver cannot take the application with it. It has no arguments; see
// RtxSupport.h for the exit codes.
#include "platform/nvidia/audiokit.h"
#include "platform/sysinfo/graphics.h"
#include "tools/RtxSupportProbe/RtxSupport.h"
#include <algorithm>
#include <cstdio>

using vc::nvidia::AudioKit;

static bool denoiserLoads(const std::string& folder)
{
    const AudioKit kit(folder);
    return kit.library().missing().empty() && kit.startDenoiser(1).effect;
}

static RtxSupport probe()
{
    const auto isRtx = [](const std::string& card) { return card.find(AudioKit::cardFamily) != card.npos; };
    if (std::ranges::none_of(vc::sysinfo::graphicsCards(), isRtx)) return RtxSupport::NoCard;

    const auto folder = AudioKit::installedFolder();
    if (!folder) return RtxSupport::NoSdk;
    if (folder->empty()) {
        std::fputs("[TestRtx] Path empty\n", stderr);
        return RtxSupport::NoSdk;
    }
    const bool usable = denoiserLoads(*folder);
    std::fputs(usable ? "SUPPORT_SDK" : "NEED_DOWNLOAD_SDK", stdout);
    return usable ? RtxSupport::Usable : RtxSupport::NoSdk;
}

int main()
{
    return exitCodeOf(probe());
}
