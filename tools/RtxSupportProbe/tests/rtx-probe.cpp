#include "platform/paths/paths.h"
#include "tests/nvidia/machine.h"
#include <gtest/gtest.h>

using namespace vc::harness;

TEST(RtxSupportProbe, ReportsByExitCodeAndWord)
{
    const std::string rtx = "NVIDIA GeForce RTX 4070";
    const struct {
        const char* name;
        std::string card;
        void (*prepare)(const NvidiaMachine&);
        int code;
        const char* output;
    } cases[] = {
        {"usable", rtx, nullptr, 18, "SUPPORT_SDK"},
        {"old driver", "GeForce RTX 2080", nullptr, 18, "SUPPORT_SDK"},
        {"no card", "", nullptr, 16, ""},
        {"GTX", "NVIDIA GeForce GTX 1660", nullptr, 16, ""},
        {"professional", "NVIDIA RTX A4000", nullptr, 16, ""},
        {"empty folder name", rtx, [](auto&) { setenv("NVAFX_SDK_DIR", "", 1); }, 17,
         "[TestRtx] Path empty\n"},
        {"no library", rtx, [](auto& m) { m.remove("libNVAudioEffects.so"); }, 17, "NEED_DOWNLOAD_SDK"},
        {"no dependency", rtx, [](auto& m) { m.remove("libNVRuntimeStub.so"); }, 17, "NEED_DOWNLOAD_SDK"},
        {"no export", rtx, [](auto& m) { m.dropExport("libNVAudioEffects.so"); }, 17, "NEED_DOWNLOAD_SDK"},
        {"no model", rtx, [](auto& m) { m.remove("models"); }, 17, "NEED_DOWNLOAD_SDK"},
    };
    for (const auto& row : cases) {
        const NvidiaMachine machine(row.card);
        if (row.prepare) row.prepare(machine);
        const auto output = machine.sdk() / "output";
        Process probe({vc::paths::program() / "RtxSupportProbe"}, {.output = output, .cameras = true});
        EXPECT_EQ(probe.wait(), row.code) << row.name;
        EXPECT_EQ(contents(output), row.output) << row.name;
    }
}
