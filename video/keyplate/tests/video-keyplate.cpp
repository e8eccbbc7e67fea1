#include "video/keyplate/keyplate.h"
#include <gtest/gtest.h>
#include <opencv2/imgcodecs.hpp>

using namespace vc::video;

static KeyPlates estimate(const cv::Mat3b& picture)
{
    std::vector<uint8_t> file;
    cv::imencode(".png", picture, file);
    KeyPlates plates;
    EXPECT_TRUE(vcEstimateKeyPlates(file, plates));
    return plates;
}

static cv::Vec3b centreOf(const std::vector<uint8_t>& file)
{
    return cv::imdecode(file, cv::IMREAD_COLOR).at<cv::Vec3b>(30, 40);
}

TEST(KeyPlates, PaintOverTheSubject)
{
    cv::Mat3b picture(60, 80, {40, 200, 40});
    picture(cv::Rect(30, 10, 20, 50)) = cv::Vec3b(120, 150, 220);
    const KeyPlates plates = estimate(picture);
    EXPECT_LE(cv::norm(centreOf(plates.files[0]), cv::Vec3b(40, 200, 40), cv::NORM_INF), 1);
    EXPECT_EQ(plates.files[1], plates.files[0]);
    EXPECT_FALSE(plates.corrected);
    EXPECT_FLOAT_EQ(plates.range.minHue, 1.f / 3 - 0.01f);
    EXPECT_FLOAT_EQ(plates.range.maxHue, 1.f / 3);
    EXPECT_FLOAT_EQ(plates.range.minSaturation, 0.79f);
}

TEST(KeyPlates, LieInsideTheRangeDespiteRounding)
{
    EXPECT_NEAR(estimate(cv::Mat3b(60, 80, {42, 200, 40})).range.maxHue, (2 + 2. / 160) / 6, 1e-6);
}

TEST(KeyPlates, CorrectACyanScreen)
{
    const KeyPlates plates = estimate(cv::Mat3b(60, 80, {150, 200, 40}));
    EXPECT_TRUE(plates.corrected);
    EXPECT_EQ(centreOf(plates.files[0]), cv::Vec3b(150, 200, 40));
    EXPECT_LT(centreOf(plates.files[1])[0], 100);
}

TEST(KeyPlates, FallBackWithoutAScreenAndRefuseOtherFiles)
{
    KeyPlates plates = estimate(cv::Mat3b(60, 80, {0, 0, 200}));
    EXPECT_EQ(plates.range.minHue, 0.25f);
    EXPECT_EQ(centreOf(plates.files[0]), cv::Vec3b(0, 200, 0));
    EXPECT_FALSE(vcEstimateKeyPlates({}, plates));
    EXPECT_FALSE(vcEstimateKeyPlates(std::span(plates.files[0]).first(70), plates));
}
