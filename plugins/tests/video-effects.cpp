// The video effects as a viewer gets them: the camera films a known picture, the panel is operated, and the
// recording is measured.
#include "plugins/tests/CameraStudio.h"

namespace {

constexpr char noiseReductionId[] = "88d9163f-af1f-4ef1-a496-ed3d05891bd8";

using VideoEffects = CameraStudio;

// The standard deviation of the green channel around the middle of a frame.
double grain(const vc::harness::Picture& picture)
{
    double sum = 0, squares = 0;
    int count = 0;
    for (unsigned y = picture.height / 4; y < picture.height * 3 / 4; ++y)
        for (unsigned x = picture.width / 4; x < picture.width * 3 / 4; ++x, ++count) {
            const double value = picture.colour(x, y) >> 8 & 0xff;
            sum += value;
            squares += value * value;
        }
    return std::sqrt(squares / count - sum / count * sum / count);
}

TEST_F(VideoEffects, NoiseReductionCalmsANoisyCamera)
{
    film({"-f", "lavfi", "-i", "color=gray:s=640x360:r=30,noise=c0s=3:c0f=t"});
    IPluginInterface& plugin = bindCamera(noiseReductionId);
    const double noisy = grain(recordScene().picture(0.4));
    const QSignalSpy reports(&plugin, &IPluginInterface::onValueChanged);
    operate({"NoiceReductionOnOffSwitch"});
    EXPECT_EQ(reports.size(), 1);
    EXPECT_LT(grain(recordScene().picture(0.4)), 0.75 * noisy) << "of " << noisy;

    // The switch of background removal.
    plugin.slotStateChange("F91C7BC4-495C-4F2D-88AF-0B5318E6833F", false);
    EXPECT_FALSE(plugin.getOnOff());
    EXPECT_EQ(reports.size(), 1) << "the change travelled back";
    EXPECT_GT(grain(recordScene().picture(0.4)), 0.9 * noisy);
}

} // namespace
