// The checker on a simulated machine, with stand-ins for NVIDIA's libraries.
#include "helpers/RtxCapabilityChecker/RtxCapabilityChecker.h"
#include "tests/nvidia/machine.h"
#include <QCoreApplication>
#include <dlfcn.h>
#include <gmock/gmock.h>

using vc::harness::NvidiaMachine;
using Checker = RtxCapabilityChecker;
using enum Checker::CheckResult;
using testing::ElementsAre;

namespace {

const std::string rtx4070 = "NVIDIA GeForce RTX 4070";

// Records the signals about state, progress and results, on the thread that emits them.
void record(Checker& checker, std::vector<std::string>& events)
{
    const auto add = [&](auto signal, std::string name) {
        QObject::connect(&checker, signal, [&events, name](auto value) {
            events.push_back(name + ' ' + std::to_string(int(value)));
        });
    };
    add(&Checker::audioCheckingChanged, "audio checking");
    add(&Checker::videoCheckingChanged, "video checking");
    add(&Checker::audioResultChanged, "audio result");
    add(&Checker::videoResultChanged, "video result");
    add(&Checker::audioCheckCompleted, "audio completed");
    add(&Checker::videoCheckCompleted, "video completed");
    QObject::connect(&checker, &Checker::detailedCheckCompleted, [&events] { events.push_back("detailed"); });
    QObject::connect(&checker, &Checker::videoProgressUpdated,
                     [&events](const QString& text, int percentage) {
                         events.push_back(std::to_string(percentage) + ' ' + text.toStdString());
                     });
}

TEST(RtxChecker, ClassifiesCardsByName)
{
    const std::pair<const char*, const char*> cases[] = {
        {"NVIDIA GeForce RTX 4070 SUPER",
         "GeForce RTX|RTX 40 Series|High-End|Ada Lovelace|SUPER|rtx turing tensor 30+"},
        {"NVIDIA GeForce RTX 3060 Laptop GPU",
         "GeForce RTX|RTX 30 Series|Mainstream|Ampere|Mobile|rtx turing tensor laptop 30+"},
        {"NVIDIA GeForce RTX 5090", "GeForce RTX|RTX 50 Series|Enthusiast|Blackwell||rtx turing tensor 30+"},
        {"NVIDIA GeForce RTX 2050", "GeForce RTX|RTX 20 Series|Entry Level|Turing||rtx turing tensor"},
        {"NVIDIA GeForce GTX 1660 Ti", "GeForce GTX|GTX 16 Series|Mainstream|Turing|Ti|turing"},
        {"NVIDIA GeForce GTX 1080", "GeForce GTX|Unknown|High-End|Unknown||"},
        {"NVIDIA RTX A6000", "RTX Professional|Future Series|Professional|Unknown||rtx turing tensor 30+"},
        {"Tesla T4", "RTX Professional|Unknown|Unknown|||rtx turing tensor"},
        {"NVIDIA TITAN RTX", "TITAN|Unknown|Unknown|||rtx turing tensor"},
    };
    for (const auto& [name, expected] : cases) {
        const NvidiaMachine machine(name);
        const Checker::GpuInfo gpu = Checker::getGpuInfo();
        QStringList flags;
        for (const auto& [set, word] : {std::pair(gpu.hasRtx, "rtx"),
                                        {gpu.isTuringOrNewer, "turing"},
                                        {gpu.hasTensorCores, "tensor"},
                                        {gpu.isLaptop, "laptop"},
                                        {gpu.isRtx30OrNewer(), "30+"}})
            if (set) flags << word;
        const QStringList fields{gpu.typeString(), gpu.seriesString(), gpu.tierString(),
                                 gpu.architecture, gpu.variant,        flags.join(' ')};
        EXPECT_EQ(fields.join('|').toStdString(), expected) << name;
        EXPECT_EQ(gpu.driverVersion.toStdString(), "535.54.03");
    }
}

TEST(RtxChecker, JudgesTheCardAndEachSdk)
{
    const struct {
        std::string card;
        void (*prepare)(const NvidiaMachine&);
        Checker::CheckResult audio, video;
        const char* error; // a regular expression for the whole message
    } cases[] = {
        {rtx4070, nullptr, SupportSdk, SupportSdk, ""},
        // As NVIDIA's guide for Linux names the files, with a model for each kind of card.
        {rtx4070,
         [](auto& m) {
             for (const char* folder : {"lib", "models/sm_89"})
                 std::filesystem::create_directories(m.sdk() / folder);
             std::filesystem::rename(m.sdk() / "libNVAudioEffects.so", m.sdk() / "lib/libnv_audiofx.so");
             std::filesystem::copy_file(m.sdk() / "libNVRuntimeStub.so", m.sdk() / "lib/libNVRuntimeStub.so");
             std::filesystem::rename(m.sdk() / m.audioModel, m.sdk() / "models/sm_89/denoiser_48k.trtpkg");
         },
         SupportSdk, SupportSdk, ""},
        {"", nullptr, NotNvidiaCard, NotNvidiaCard, "No NVIDIA GPU detected"},
        {"NVIDIA GeForce GTX 1660", nullptr, NotNvidiaCard, NotNvidiaCard, ".*no RTX support: .*1660"},
        {rtx4070, [](auto& m) { m.dropExport("libNVAudioEffects.so"); }, NeedDownloadSdk, SupportSdk,
         "\r\nMissing SDK functions: NvAFX_GetU32"},
        {rtx4070, [](auto& m) { m.dropExport("libNVVideoEffects.so"); }, SupportSdk, NeedDownloadSdk,
         "\r\nMissing required Video SDK functions: NvVFX_Load"},
        {rtx4070, [](auto& m) { m.remove("libNVAudioEffects.so"); }, NeedDownloadSdk, SupportSdk,
         "\r\nlibNVAudioEffects.so not found at: /.*"},
        {rtx4070, [](auto& m) { m.write("libNVVideoEffects.so", "text"); }, SupportSdk, NeedDownloadSdk,
         "\r\nFailed to load libNVVideoEffects.so.*"},
        {rtx4070, [](auto& m) { m.remove("models"); }, NeedDownloadSdk, NeedDownloadSdk,
         "\r\nFailed to load effect. Status: 1.*"},
        {rtx4070, [](auto& m) { m.remove("libNVCVImage.so"); }, SupportSdk, SupportSdk, ""},
        {rtx4070, [](auto&) { setenv("NVAFX_SDK_DIR", "/nowhere", 1); }, NeedDownloadSdk, SupportSdk,
         "\r\nNVIDIA Audio Effects SDK not found\r\nAudio SDK directory does not exist: /nowhere"},
        {rtx4070,
         [](auto& m) {
             setenv("NVVFX_SDK_DIR", "  ", 1);
             setenv("NVVFX_MODEL_DIR", (m.sdk() / "Models/").c_str(), 1);
         },
         SupportSdk, SupportSdk, ""},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        const NvidiaMachine machine(row.card);
        if (row.prepare) row.prepare(machine);
        Checker checker;
        const Checker::DetailedResult result = checker.checkDetailedSync();
        EXPECT_EQ(result.audioResult, row.audio);
        EXPECT_EQ(result.videoResult, row.video);
        EXPECT_THAT(result.errorMessage.toStdString(), testing::MatchesRegex(*row.error ? row.error : "^$"));
        EXPECT_EQ(checker.audioCheckSync(), row.audio);
        EXPECT_EQ(checker.videoCheckSync(), row.video);
        EXPECT_EQ(checker.audioCheckDetailedSync().videoResult, NotChecked);
        EXPECT_EQ(checker.videoCheckDetailedSync().videoResult, row.video);
        for (const char* library : {"libNVAudioEffects.so", "libNVVideoEffects.so", "libNVRuntimeStub.so"})
            EXPECT_EQ(dlopen(library, RTLD_NOW | RTLD_NOLOAD), nullptr) << library << " stays loaded";
    }
}

TEST(RtxChecker, DescribesTheSdksAndFreesWhatItTried)
{
    const NvidiaMachine machine("NVIDIA GeForce RTX 2060 Mobile");
    machine.remove("models/SuperRes.model");
    machine.write("models/Denoising.model", "model");
    machine.write("models/AIGS_86.engine", "model");
    machine.write("VERSION", " 1.2.3 \nmore");
    const auto counter = [&](const char* library, const char* name) {
        const std::shared_ptr<void> handle(dlopen((machine.sdk() / library).c_str(), RTLD_NOW), dlclose);
        return std::shared_ptr<int>(handle, static_cast<int*>(dlsym(handle.get(), name)));
    };
    const auto effects = counter("libNVVideoEffects.so", "liveEffects"),
               images = counter("libNVCVImage.so", "liveImages");

    Checker checker;
    std::vector<std::string> warnings;
    QObject::connect(&checker, &Checker::warningOccurred,
                     [&](const QString& text) { warnings.push_back(text.toStdString()); });
    const Checker::DetailedResult result = checker.checkDetailedSync();
    EXPECT_THAT(warnings, ElementsAre("Optional Video SDK function missing: NvVFX_SetFloat",
                                      "Failed to load effect 'SuperRes' (status=-13)"));
    EXPECT_EQ(result.sdkInfo.type, Checker::SdkType::Both);
    EXPECT_THAT(result.sdkInfo.audio.availableEffects, ElementsAre("denoiser"));
    EXPECT_THAT(result.sdkInfo.video.availableEffects, ElementsAre("denoiser", "green_screen"));
    EXPECT_THAT(result.sdkInfo.video.missingFunctions, ElementsAre("NvVFX_SetFloat"));
    EXPECT_EQ(result.sdkInfo.video.version.toStdString(), "1.2.3");
    EXPECT_EQ(result.warnings.size(), 2) << "RTX 20 and laptop";
    EXPECT_EQ(*effects, 0);
    EXPECT_EQ(*images, 0);
}

TEST(RtxChecker, SignalsInOrderAndFinishesBeforeItIsDestroyed)
{
    const NvidiaMachine machine(rtx4070);
    std::vector<std::string> events;
    {
        Checker checker;
        record(checker, events);
        checker.checkAsync();
    }
    EXPECT_THAT(events, ElementsAre("audio checking 1", "video checking 1", "10 Checking GPU...",
                                    "30 Found: " + rtx4070, "50 Checking SDK...",
                                    "100 Video SDK validated successfully", "audio checking 0",
                                    "video checking 0", "audio result 10002", "audio completed 10002",
                                    "video result 10002", "video completed 10002"));

    // Checks that are started together do not interleave.
    const std::vector<std::string> one{"video checking 1",
                                       "10 Checking GPU...",
                                       "30 GPU: " + rtx4070,
                                       "50 Checking Video SDK installation...",
                                       "70 Validating Video SDK...",
                                       "100 All checks passed",
                                       "video checking 0",
                                       "video result 10002",
                                       "detailed"};
    std::vector<std::string> expected;
    events.clear();
    {
        Checker checker;
        record(checker, events);
        for (int i = 0; i < 4; ++i) {
            checker.videoCheckDetailedAsync();
            expected.insert(expected.end(), one.begin(), one.end());
        }
    }
    EXPECT_EQ(events, expected);
}

TEST(RtxChecker, SlotMayWaitForACheckOnAnotherThread)
{
    const NvidiaMachine machine(rtx4070);
    Checker checker;
    Checker::CheckResult other = NotChecked;
    QObject::connect(&checker, &Checker::audioCheckCompleted, [&] {
        EXPECT_FALSE(checker.isAudioChecking());
        std::jthread([&] { other = checker.videoCheckSync(); });
    });
    EXPECT_EQ(checker.audioCheckSync(), SupportSdk);
    EXPECT_EQ(other, SupportSdk);
}

TEST(RtxChecker, DeliversTheResultToAnotherThread)
{
    int count = 0;
    const QCoreApplication application(count, nullptr);
    const NvidiaMachine machine(rtx4070);
    machine.write(NvidiaMachine::audioModel, "hang");
    Checker checker;
    Checker::DetailedResult delivered;
    QObject::connect(&checker, &Checker::detailedCheckCompleted, &application,
                     [&](const auto& result) { delivered = result; });
    checker.checkDetailedAsync();
    EXPECT_TRUE(vc::harness::eventually([&] { return checker.isAudioChecking(); }));
    EXPECT_FALSE(checker.lastDetailedResult().hasGpu());

    machine.write(NvidiaMachine::audioModel, "model");
    EXPECT_TRUE(vc::harness::eventually([&] {
        QCoreApplication::processEvents();
        return delivered.isVideoSuccess();
    }));
    EXPECT_TRUE(delivered.sdkInfo.video.hasSuperResolution());
    EXPECT_FALSE(checker.isAudioChecking());
    EXPECT_EQ(checker.lastAudioResult(), SupportSdk);
    EXPECT_TRUE(checker.lastDetailedResult().gpuInfo.isRtx40Series());
}

} // namespace
