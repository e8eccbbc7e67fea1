// The passes of the chroma key, run synchronously.
#include "video/chromakey/chromakey.h"
#include "video/chromakey/keyer.h"
#include "video/chromakey/tests/reference.h"
#include "video/chromakey/tests/scene.h"
#include <gtest/gtest.h>

using namespace vc::harness;
using namespace vc::video;
using Config = ChromaKeyProcessorConfig;

namespace {

KeySetup setupFor(const Scene& scene, const Config& config = {})
{
    const auto [width, height] = scene;
    const TestFrame stripes(width, height, Format::bgra,
                            [](int x, int) { return Rgba{std::min(x % 24 / 8 * 0.6, 1.)}; });
    const TestFrame adjusted(width, height, Format::bgra, [&](int, int y) { return scene.screen(0, y); });
    const auto region = std::make_shared<Image>(imageOf(stripes, width, height));
    return {config,
            std::make_shared<Plate>(scene.plate(), width, height),
            std::make_shared<Plate>(adjusted, width, height),
            region,
            region,
            {region, nullptr, region, nullptr, region}};
}

// The matte takes a few frames to settle.
TestFrame keyed(const TestFrame& frame, const KeySetup& setup, int frames)
{
    Keyer keyer(frame.width, frame.height);
    const TestFrame result(frame.width, frame.height);
    for (int i = 0; i < frames; ++i) {
        copy(frame, keyer.input());
        copy(keyer.key(setup).output, result);
    }
    return result;
}

// Mean errors: of the plate alone, within the body's bounding box, and on hair.
struct AlphaErrors {
    double plate, body, hair;
};

AlphaErrors measureAlpha(const Config& config)
{
    const Scene scene{640, 360};
    const KeySetup setup = setupFor(scene, config);
    const TestFrame empty = keyed(scene.plate(), setup, 2), result = keyed(scene.frame(), setup, 15);
    double plate = 0, errors[2] = {}, counts[2] = {};
    for (int y = 0; y < scene.height; ++y)
        for (int x = 0; x < scene.width; ++x) {
            plate += empty.at(x, y)[3];
            const bool hair = scene.inHair(x, y);
            if (!hair && (std::abs(x - 320) > 135 || y < 120)) continue;
            errors[hair] += std::abs(result.at(x, y)[3] - scene.subject(x, y)[3]);
            ++counts[hair];
        }
    const AlphaErrors mean{plate / (scene.width * scene.height), errors[0] / counts[0],
                           errors[1] / counts[1]};
    std::printf("mean alpha error: %.4f on the body, %.4f on hair\n", mean.body, mean.hair);
    return mean;
}

// A configuration in which every feature is in use.
Config everything()
{
    Config config{.minH = 0.2f,
                  .colorPressRed = 0.3f,
                  .shadowColorBlend = 0.5f,
                  .smokeSmooth = 0.9f,
                  .enableDynamicProtection = 1,
                  .enableStaticProtection = 1,
                  .shadowLayerType = 1,
                  .shadowStrength2 = 0.4f,
                  .shadowSmooth2 = 0.2f,
                  .shadowColorBlend2 = 0.9f,
                  .shadowColorBlendRed2 = 0.1f,
                  .edgeProtectionStrength = 0.4f,
                  .edgeProtectionColorRed = 0.3f,
                  .edgeProtectionColorGreen = 0.2f,
                  .edgeProtectionColorBlue = 0.12f};
    config.colorProtectionConfig[0] = {1, 0.4f, 0.2f, 0.6f, 0.5f};
    config.colorProtectionConfig[1] = {1, 1, 0.2f, 0.7f, 0.2f};
    config.colorProtectionConfig[4] = {1, 0.2f, 0.5f, 0.6f, 0.2f, 1, 1, 0, 1, 1, 0};
    return config;
}

void compare(const char* name, const KeyJob& job, const Texels& plane, reference::Pass* pass)
{
    if (!plane.origin) return;
    int checked = 0, skipped = 0, wrong = 0;
    for (int y = 0; y < plane.height; ++y)
        for (int x = 0; x < plane.width; ++x) {
            const bool border = x == 0 || y == 0 || x == plane.width - 1 || y == plane.height - 1;
            if (noise() < (border ? 0.8 : 0.9)) continue;
            reference::closeCall = false;
            const reference::Texel expected = pass(job, x, y);
            ++(reference::closeCall ? skipped : checked);
            for (int c = 0; c < 4 && !reference::closeCall; ++c) {
                const double wanted = std::round(std::clamp(expected[c], 0., 1.) * 255),
                             found = *plane.at(x, y) >> 8 * c & 255;
                if (std::abs(wanted - found) > 1 && ++wrong < 3)
                    ADD_FAILURE() << name << " at " << x << ", " << y << ", channel " << c << ": " << found
                                  << " is not " << wanted;
            }
        }
    EXPECT_LT(skipped, checked / 20) << name;
}

} // namespace

TEST(Keyer, EveryPassMatchesTheReference)
{
    const std::function<void(Config&)> variants[] = {
        [](Config& c) { c = {}; },
        [](Config&) {},
        [](Config& c) { c.highPerformanceMode = 1, c.maxH = 0.37f, c.minV = 0.67f; },
        [](Config& c) {
            c.edgeErosion = 0, c.edgeSmoothLevel = 3, c.shadowLayerType = 2, c.brillianceIntensity = 1;
        },
        [](Config& c) {
            c.enableHueAdjustment = 1, c.edgeErosion = 1, c.edgeLightness = 0.9f, c.shadowUpperBound = 1;
        },
        [](Config& c) {
            c.isBlueScreen = 1, c.edgeSmoothLevel = 0, c.backgroundRemoveLevel = 0, c.shadowLowerBound = 0;
        },
        [](Config& c) { c.alphaDebugMode = 1, c.edgeErosion = 0.6f; },
    };
    for (const auto& variant : variants)
        for (const Scene scene : {Scene{251, 189}, Scene{3843, 14}}) {
            SCOPED_TRACE(testing::Message()
                         << "variant " << &variant - variants << ", width " << scene.width);
            KeySetup setup = setupFor(scene, everything());
            variant(setup.config);
            for (const KernelSet set : {KernelSet::baseline, bestKernelSet()}) {
                Keyer keyer(scene.width, scene.height, set);
                KeyJob job;
                for (int i = 0; i < 2; ++i) {
                    copy(scene.busyFrame(0.004), keyer.input());
                    job = keyer.key(setup);
                }
                compare("key", job, job.keyed, reference::keyed);
                compare("holes", job, job.holes, reference::holes);
                compare("erosion", job, job.eroded, reference::eroded);
                compare("main", job, job.main, reference::mainPass);
                compare("hair", job, job.hair, reference::hair);
                compare("edges", job, job.edges, reference::edges);
                compare("restored", job, job.restored, reference::restored);
                compare("output", job, job.output, job.main.origin ? reference::output : reference::mainPass);
            }
        }
}

// The passes see only 8-bit BGRA planes, so these two conversions are all that differs between the formats.
TEST(Keyer, ConvertsEveryFormatToAndFromItsPlanes)
{
    forEachVariant([](Format format, KernelSet set) {
        for (const int width : {1, 61}) {
            const TestFrame in = patchwork(width, 20, format, 0.5), out(width, 20, format);
            const Image image(width, 20);
            VC_PICK_KERNEL(set, importRows)(in, image.view(), 0, 20);
            const TestFrame expected(width, 20, Format::bgra, [&](int x, int y) { return in.at(x, y); });
            constexpr int border = Texels::border;
            for (int y = -border; y < 20 + border; ++y)
                for (int x = -border; x < width + border; ++x)
                    ASSERT_EQ(*image.view().at(x, y),
                              Frame(expected).row(std::clamp(y, 0, 19))[std::clamp(x, 0, width - 1)]);
            VC_PICK_KERNEL(set, exportRows)(image.view(), out, 0, 20);
            EXPECT_LE(out.stepsFrom([&](int x, int y) { return in.at(x, y); }),
                      format == Format::rgb10a2 ? 2 : 0);
        }
    });
}

TEST(Keyer, RecoversTheAlphaOfASubject)
{
    for (const Config& config : {Config{.edgeSmoothLevel = 0}, Config{.edgeErosion = 0.7f}}) {
        const AlphaErrors errors = measureAlpha(config);
        EXPECT_EQ(errors.plate, 0);
        EXPECT_LT(errors.body, 0.02);
        EXPECT_LT(errors.hair, 0.06);
    }
}

// A known limit: these two modes miss 0.06 on strands five pixels wide. The figures are pinned so that a
// change in either direction shows. By default, erosion and then smoothing lower the matte, and a still frame
// feeds that back into the next. The high-performance mode has no erosion, so 25 % cover comes out as 70 %.
TEST(Keyer, MisjudgesFineHairByDefaultAndInHighPerformanceMode)
{
    for (const auto& [config, hair] : {std::pair{Config{}, 0.082}, {{.highPerformanceMode = 1}, 0.084}}) {
        const AlphaErrors errors = measureAlpha(config);
        EXPECT_EQ(errors.plate, 0);
        EXPECT_LT(errors.body, 0.02);
        EXPECT_NEAR(errors.hair, hair, 0.003);
    }
}

TEST(Keyer, EverySupportedFieldChangesThePicture)
{
#define CHANGE(field, value)                                                                                 \
    {                                                                                                        \
#field, [](Config & c) { c.field = value; }                                                          \
    }
    const std::pair<const char*, void (*)(Config&)> changes[] = {
        CHANGE(shadowStrength, 0.3f),
        CHANGE(minH, 0.33f),
        CHANGE(minS, 0.8f),
        CHANGE(minV, 0.7f),
        CHANGE(maxH, 0.33f),
        CHANGE(maxS, 0.7f),
        CHANGE(maxV, 0.7f),
        CHANGE(colorPressRed, 1),
        CHANGE(backgroundRemoveLevel, 0.1f),
        CHANGE(colorPressBlueGreen, 0),
        CHANGE(shadowSmooth, 0),
        CHANGE(smokeSmooth, 0),
        CHANGE(enableStaticProtection, 0),
        {"colorProtectionConfig", [](Config& c) { c.colorProtectionConfig[0].enable = 0; }},
        CHANGE(shadowLayerType, 2),
        CHANGE(shadowLayerLinePosition, 0.6f),
        CHANGE(shadowStrength2, 1),
        CHANGE(shadowSmooth2, 0),
        CHANGE(enableHueAdjustment, 1),
        CHANGE(edgeSmoothLevel, 3),
        CHANGE(shadowColorBlend, 0),
        CHANGE(shadowColorBlendRed, 0),
        CHANGE(shadowColorBlendGreen, 0),
        CHANGE(shadowColorBlendBlue, 0),
        CHANGE(edgeErosion, 0),
        CHANGE(colorSaturation, 0),
        CHANGE(enableDynamicProtection, 0),
        CHANGE(dynamicProtectionStrength, 0.1f),
        CHANGE(dynamicProtectionEdgeInhibition, 0),
        CHANGE(shadowColorBlend2, 0),
        CHANGE(shadowColorBlendRed2, 1),
        CHANGE(shadowColorBlendGreen2, 0),
        CHANGE(shadowColorBlendBlue2, 0),
        CHANGE(brillianceIntensity, 0),
        CHANGE(edgeProtectionStrength, 0),
        CHANGE(edgeProtectionColorRed, 1),
        CHANGE(edgeProtectionColorGreen, 1),
        CHANGE(edgeProtectionColorBlue, 1)};
    const Scene scene{400, 300};
    TestFrame frame = scene.busyFrame(0.004), plate = scene.plate();
    // Edge protection only matters where something bright is in the plate too, next to the protected colour.
    for (int y = 40; y < 80; ++y)
        for (int x = 200; x < 202; ++x) frame.set(x, y, {1, 1, 1, 1}), plate.set(x, y, {1, 1, 1, 1});
    KeySetup setup = setupFor(scene);
    setup.plate = std::make_shared<Plate>(plate, scene.width, scene.height);
    for (const bool fast : {false, true}) {
        Config base = everything();
        base.highPerformanceMode = fast;
        base.minH = 0;
        base.shadowLayerLinePosition = 0.36f; // through the olive prop, which both layers then affect
        base.backgroundRemoveLevel = 0.07f;   // up to 0.05, the plain key exceeds what shadowSmooth can add
        setup.config = base;
        const TestFrame before = keyed(frame, setup, 1);
        for (const auto& [name, change] : changes) {
            bool supported = false;
            EXPECT_TRUE(qvxGetChromaKeyVideoProcessorSupport(fast, name, &supported)) << name;
            change(setup.config = base);
            EXPECT_EQ(keyed(frame, setup, 1).pixels != before.pixels, supported) << name << ", fast " << fast;
        }
    }
}

TEST(Keyer, ClustersTheGreenHuesAwayFromTheEdges)
{
    const TestFrame frame(160, 120, Format::bgra, [](int x, int) {
        return x < 50   ? Rgba{0, 0.8, 0.7, 1}
               : x < 70 ? Rgba{0.4, 0.8, 0, 1}
               : x < 90 ? Rgba{0.8, 0.4, 0, 1}
                        : Rgba{0, 0.8, 0, 1};
    });
    EXPECT_EQ(findHueClusters(imageOf(frame, 160, 120).view()), (std::array<float, 8>{0.25f, 0.33f}));
}
