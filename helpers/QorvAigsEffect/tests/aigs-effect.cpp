#include "helpers/QorvAigsEffect/QorvAigsEffect.h"
#include <cstdlib>
#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr unsigned width = 3, height = 2, pitch = 16;
const Bytes untouched(width* height * 3, 99);

// The person stands in the middle column.
Bytes frame()
{
    Bytes pixels(pitch * height, 77);
    for (unsigned y = 0; y < height; ++y)
        for (unsigned x = 0; x < width; ++x) {
            std::uint8_t* const pixel = &pixels[y * pitch + x * 3];
            pixel[0] = x == 1 ? 200 : 10;
            pixel[1] = std::uint8_t(y);
            pixel[2] = std::uint8_t(x);
        }
    return pixels;
}

class AigsEffect : public testing::Test {
protected:
    AigsEffect() { setenv("NVVFX_SDK_DIR", (std::string(std::getenv("VC_TESTS")) + "/aigs").c_str(), 1); }
    ~AigsEffect() override
    {
        for (const char* name : {"NVVFX_SDK_DIR", "NVVFX_MODEL_DIR", "KIT_FAILS"}) unsetenv(name);
    }

    int initialize(const char* models = "/models") { return effect.Initialize(width, height, models); }
    int findPerson() { return effect.ProcessAigsEffect(frame().data(), pitch, mask.data()); }
    int blur() { return effect.ProcessBlurEffect(frame().data(), pitch, 0.5f, output.data()); }

    CQorvAigsEffect effect;
    Bytes mask = Bytes(width * height), output = untouched;
};

TEST_F(AigsEffect, WritesRowsWithoutPadding)
{
    setenv("NVVFX_MODEL_DIR", "/models", 1);
    ASSERT_EQ(initialize("/overridden"), 0);
    EXPECT_EQ(findPerson(), 0);
    EXPECT_EQ(mask, (Bytes{0, 255, 0, 0, 255, 0}));
    EXPECT_EQ(blur(), 0);
    EXPECT_EQ(output, (Bytes{50, 50, 50, 200, 0, 1, 50, 50, 50, 50, 50, 50, 200, 1, 1, 50, 50, 50}));
    EXPECT_EQ(effect.UnInitialize(), 0);
    EXPECT_EQ(findPerson(), CQorvAigsEffect::notInitialized);
}

TEST_F(AigsEffect, ReturnsTheStatusOfTheKit)
{
    for (const char* function : {"NvVFX_Run", "NvCVImage_Transfer", "NvCVImage_Init"}) {
        ASSERT_EQ(initialize(), 0);
        setenv("KIT_FAILS", function, 1);
        EXPECT_EQ(findPerson(), -5) << function;
        EXPECT_EQ(blur(), -5) << function;
        unsetenv("KIT_FAILS");
    }
    EXPECT_EQ(output, untouched);
    EXPECT_EQ(initialize("/nowhere"), -5);
    EXPECT_EQ(findPerson(), CQorvAigsEffect::notInitialized);

    setenv("KIT_FAILS", "BackgroundBlur", 1);
    EXPECT_EQ(initialize(), -5);
    EXPECT_EQ(findPerson(), 0);
    EXPECT_EQ(blur(), CQorvAigsEffect::notInitialized);

    setenv("NVVFX_SDK_DIR", "/nowhere", 1);
    EXPECT_EQ(initialize(), CQorvAigsEffect::libraryMissing);
    EXPECT_EQ(blur(), CQorvAigsEffect::notInitialized);
}

} // namespace
