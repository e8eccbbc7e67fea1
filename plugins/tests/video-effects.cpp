// The video effects as a viewer gets them: the camera films a known picture, the panel is operated, and the
// recording is measured.
#include "plugins/tests/CameraStudio.h"

namespace {

constexpr char noiseReductionId[] = "88d9163f-af1f-4ef1-a496-ed3d05891bd8";

using VideoEffects = CameraStudio;

TEST_F(VideoEffects, NoiseReductionCalmsANoisyCamera)
{
    film({"-f", "lavfi", "-i", "color=gray:s=640x360:r=30,noise=c0s=3:c0f=t"});
    IPluginInterface& plugin = bindCamera(noiseReductionId);
    const double noisy = recordScene().picture(0.4).grain();
    const QSignalSpy reports(&plugin, &IPluginInterface::onValueChanged);
    operate({"NoiceReductionOnOffSwitch"});
    EXPECT_EQ(reports.size(), 1);
    EXPECT_LT(recordScene().picture(0.4).grain(), 0.75 * noisy) << "of " << noisy;

    // The switch of background removal.
    plugin.slotStateChange("F91C7BC4-495C-4F2D-88AF-0B5318E6833F", false);
    EXPECT_FALSE(plugin.getOnOff());
    EXPECT_EQ(reports.size(), 1) << "the change travelled back";
    EXPECT_GT(recordScene().picture(0.4).grain(), 0.9 * noisy);
}

} // namespace
