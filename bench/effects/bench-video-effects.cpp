// What one step of a video effect's slider costs, while a camera streams through the effect.
//
//   build/alone 60 --fresh with-display with-sound with-camera test_bench-video-effects
#include "bench/effects/slider-steps.h"
#include "plugins/tests/CameraStudio.h"

namespace {

TEST_F(CameraStudio, SliderStep)
{
    film({"-f", "lavfi", "-i", "color=0x2f9e44:s=640x360"});
    const QString removal = bindCamera("F91C7BC4-495C-4F2D-88AF-0B5318E6833F").getName();
    operate({"btnCaptureImage"});
    uitest::require([&] { return uitest::find(page, "BackgroundRemovalLevelSlider").isVisible(); },
                    "the background");
    operate({"cbbAdvanceFunc"});

    SliderSteps::printHead();
    SliderSteps::measure(removal, slider("BackgroundRemovalLevel"));
}

} // namespace
