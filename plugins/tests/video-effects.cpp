// The video effects as a viewer gets them: the camera films a known picture, the panel is operated, and the
// recording is measured.
#include "Doldraven/Interface/PluginIds.h"
#include "plugins/tests/CameraStudio.h"

namespace {

using VideoEffects = CameraStudio;

TEST_F(VideoEffects, NoiseReductionCalmsANoisyCamera)
{
    film({"-f", "lavfi", "-i", "color=gray:s=640x360:r=30,noise=c0s=3:c0f=t"});
    IPluginInterface& plugin = bindCamera(PluginId::VideoDetails);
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

class SmallCamera : public CameraStudio {
protected:
    SmallCamera() { description = "formats=YUY2:320x180@30"; }

    // The brightness gained across the soft edge in the middle of the recording.
    int steepness()
    {
        const vc::harness::Picture picture = recordScene().picture(0.4);
        const auto brightness = [&](unsigned x) { return int(picture.colour(x, 100) >> 8 & 0xff); };
        return brightness(323) - brightness(319);
    }
};

TEST_F(SmallCamera, SuperResolutionSharpensItsEdges)
{
    constexpr std::array<uint, 7> edge{0x50, 0x54, 0x60, 0x80, 0xa0, 0xac, 0xb0};
    QImage picture(320, 180, QImage::Format_RGB32);
    for (int x = 0; x < picture.width(); ++x)
        for (int y = 0; y < picture.height(); ++y)
            picture.setPixel(x, y, 0x010101 * edge[std::clamp(x - 157, 0, 6)]);
    film(picture);

    IPluginInterface& plugin = bindCamera(PluginId::SuperResolution);
    const QSignalSpy notices(&plugin, &IPluginInterface::onStateChanged);
    const int plain = steepness();
    operate({"SuperResOnOffSwitch"});
    uitest::screenshot(page, "effect-Super Resolution");
    const int best = steepness();
    operate({"SuperResLevelSlider", 1});
    const int lightest = steepness();
    EXPECT_GT(lightest, plain + 1);
    EXPECT_GT(best, lightest + 1);
    operate({"restoreButton"});
    EXPECT_NEAR(steepness(), plain, 1);
    EXPECT_EQ(notices,
              (QList<QVariantList>{{PluginId::SuperResolution, true}, {PluginId::SuperResolution, true}}));
}

TEST_F(SmallCamera, AnEffectThatCannotBeStartedIsShownAsOffAndTriedAgain)
{
    const auto expectShown = [&](bool on) {
        SdkGraph::waitForAll();
        QCoreApplication::processEvents();
        const QString text = uitest::visibleText(page);
        EXPECT_EQ(uitest::find<QAbstractButton>(page, "SuperResOnOffSwitch").isChecked(), on);
        EXPECT_EQ(text.contains("Not in use"), !on);
        EXPECT_EQ(text.contains("could not be started"), !on);
    };
    constexpr int Unknown = 1000;
    bind(PluginId::SuperResolution, scene->sdkGraph(), deviceId, Unknown, SceneId);
    for (int attempt = 0; attempt < 2; ++attempt) {
        operate({"SuperResOnOffSwitch"});
        expectShown(false);
    }
    uitest::screenshot(page, "effect-failed");
    bindCamera(PluginId::SuperResolution);
    expectShown(true);
}

class HdrBox : public CameraStudio {
protected:
    HdrBox() { description = "product=1364,formats=NV12:640x360@30+P010:640x360@30"; }

    void receive(bool hdr)
    {
        cameras.command(hdr ? "signal 7 640x360p30 hdr" : "signal 7 640x360p30");
        const DeviceControllerPtr device = DeviceManager::singleton()->getDeviceController(deviceId);
        DeviceController::StateInfo state;
        uitest::require(
            [&] {
                return device->getDeviceSourceStateInfo(state) && state.width == Canvas.width() &&
                       (state.dynamicRange == QVXSDK::Device::Controller::DYNAMIC_RANGE_HDR) == hdr;
            },
            "the signal");
    }
    void setFormat(int format) const
    {
        DeviceManager::singleton()->getDeviceSetting("Video", deviceId, {}, SceneId)->setLastFormat(format);
    }
    int highlight() { return recordScene().picture(0.4).colour(20, 100) >> 8 & 0xff; }
};

TEST_F(HdrBox, TheChosenBrightnessBecomesWhite)
{
    constexpr int Flat = 242, White = 255;
    receive(false);
    setFormat(QVXSDK::VIDEO_FORMAT_P010);
    scenes->onPluginNeedRebuild(deviceId);
    uitest::require([&] { return record().nVideoFormat == QVXSDK::VIDEO_FORMAT_P010; }, "the 10-bit video");
    waitUntilOpen();
    IPluginInterface& plugin = bindCamera(PluginId::HdrToneMapping);
    EXPECT_FALSE(plugin.isFunctionEnabled());
    slider("HdrToneMapping").setValue(203);
    receive(true);
    EXPECT_NEAR(highlight(), White, 3) << "the camera did not keep the value for an HDR signal";

    bindCamera(PluginId::HdrToneMapping);
    EXPECT_TRUE(plugin.isFunctionEnabled());
    uitest::screenshot(page, "effect-HDR Tone Mapping");
    operate({"restoreButton"});
    EXPECT_NEAR(highlight(), Flat, 3);
    setFormat(QVXSDK::VIDEO_FORMAT_NV12);
    EXPECT_FALSE(plugin.isFunctionEnabled()) << "although the device maps 8-bit video by itself";
}

} // namespace
