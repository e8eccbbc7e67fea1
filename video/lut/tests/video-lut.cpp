#include "video/lut/lut.h"
#include <gtest/gtest.h>
#include <opencv2/imgcodecs.hpp>

namespace {

class Lut : public testing::Test {
protected:
    ~Lut() override { qvxDeleteColorAdjustmentLUT(lut); }

    // The entry for blue 40, green 81 and red 162, in that order.
    cv::Vec3b entry()
    {
        EXPECT_EQ(qvxCalculateAndSaveColorAdjustmentLUT(lut, wide.c_str()), 0);
        return cv::imread(path).at<cv::Vec3b>(64 + 20, 2 * 64 + 40);
    }
    void expectOnce(cv::Vec3b expected, int tolerance = 0)
    {
        const cv::Vec3b found = entry();
        EXPECT_LE(cv::norm(found, expected, cv::NORM_INF), tolerance) << found << " is not " << expected;
        qvxResetAllParams(lut);
    }

    ColorAdjustmentLUT* const lut = qvxCreateColorAdjustmentLUT();
    const std::string path = testing::TempDir() + "table.png";
    const std::wstring wide{path.begin(), path.end()};
};

} // namespace

TEST_F(Lut, AppliesEachAdjustment)
{
    expectOnce({40, 81, 162});
    const double rotate[] = {0, 1, 0, 0, 0, 1, 1, 0, 0};
    qvxSetCCM(lut, rotate);
    expectOnce({162, 40, 81});
    const WhiteBalanceParams warmer{1000, 500};
    qvxSetWhiteBalanceParams(lut, &warmer);
    expectOnce({30, 86, 172});
    const CommonAdjustmentParams neutral, brightGrey{0.1, 1, 0, 0};
    qvxSetCommonAdjustmentParams(lut, &neutral);
    expectOnce({40, 81, 162}, 1);
    qvxSetCommonAdjustmentParams(lut, &brightGrey);
    expectOnce({130, 130, 130}, 1);
    const LiftGammaGainParams graded{.liftBlue = 0.2, .gammaGreen = 0.5, .gainRed = 0.5};
    qvxSetLiftGammaGainParams(lut, &graded);
    expectOnce({83, 26, 81});

    qvxSetCCM(lut, rotate);
    entry();
    qvxResetAllParams(lut);
    EXPECT_EQ(qvxSetCustomLUT(lut, wide.c_str(), 0.5f), 0);
    expectOnce({101, 60, 121}, 3);
}

TEST_F(Lut, ReportsErrors)
{
    EXPECT_EQ(qvxResetAllParams(nullptr), -7);
    EXPECT_EQ(qvxSetWhiteBalanceParams(lut, nullptr), -8);
    EXPECT_EQ(qvxSetCustomLUT(lut, wide.c_str(), 1.5f), -5);
    cv::imwrite(path, cv::Mat3b(256, 256, cv::Vec3b()));
    EXPECT_EQ(qvxSetCustomLUT(lut, wide.c_str(), 1), -4);
    EXPECT_EQ(qvxCalculateAndSaveColorAdjustmentLUT(lut, L"/nowhere/table.png"), -6);
    EXPECT_EQ(qvxCalculateAndSaveColorAdjustmentLUT(lut, (wide + L".unknown").c_str()), -6);
    expectOnce({40, 81, 162});
}
