// Other programs' virtual cameras, on a real PipeWire server beside a USB camera.
#include "source-graph.h"
#include "tests/harness/pipewire.h"
#include <gmock/gmock.h>

using namespace tests;
using vc::harness::PipeWire;
using vc::harness::Process;

namespace {

std::optional<Device::QvxVideoSourceDevice> listed(const std::string& name)
{
    for (const auto& device : devices())
        if (device.mPath.getString() == "pipewire:" + name) return device;
    return std::nullopt;
}

Source::QvxVideoSourceProperty sourceFor(const Device::QvxVideoSourceDevice& device)
{
    const auto mode = device.mCapabilities.at(0);
    auto property = cameraSource(device, mode.mFormat, mode.mResolution);
    property.mFrameRate = mode.mFrameRates.at(0).mMax;
    return property;
}

} // namespace

TEST(OtherCameras, AreListedOnceAndShownInSeveralGraphs)
{
    const Process hardware = PipeWire::offerCamera("usb-node", "green", ",api.v4l2.path=/dev/video0");
    const Process desktop = PipeWire::offerCamera("shared-screen", "blue", ",media.role=Screen");
    const Process program = PipeWire::offerCamera("red-node", "red");
    ASSERT_TRUE(within(patience, [] { return listed("red-node").has_value(); }));
    EXPECT_EQ(devices().size(), 2u);
    const Device::QvxVideoSourceDevice device = *listed("red-node");
    EXPECT_STREQ(device.mDisplayName.getString(), "Other");
    EXPECT_EQ(device.mTransport, Device::TRANSPORT_TYPE_VIRTUAL);

    RunningGraph first(sourceFor(device), {320, 180}), second(sourceFor(device), {320, 180});
    EXPECT_TRUE(first.shows(red));
    EXPECT_TRUE(second.shows(red));

    // The USB cameras' hot-plugging leaves it alone.
    vc::harness::Cameras().plug("port=3,serial=B");
    EXPECT_TRUE(within(patience, [] { return devices().size() == 3; }));
    vc::harness::Cameras().unplug("3");
    EXPECT_TRUE(within(patience, [] { return devices().size() == 2 && listed("red-node"); }));

    const GstPtr<GstDeviceProvider> provider(gst_device_provider_factory_get_by_name("mfdeviceprovider"));
    GList* const probed = GST_DEVICE_PROVIDER_GET_CLASS(provider.get())->probe(provider.get());
    EXPECT_EQ(g_list_length(probed), 1u);
    g_list_free_full(probed, gst_object_unref);
}

TEST(OtherCameras, NoOtherCameraTakesThePlaceOfOneThatIsGone)
{
    const Process bystander = PipeWire::offerCamera("green-node", "green");
    Process program = PipeWire::offerCamera("leaving-node", "red");
    ASSERT_TRUE(within(patience, [] { return listed("leaving-node").has_value(); }));
    const auto property = sourceFor(*listed("leaving-node"));
    RunningGraph shown(property, {320, 180});
    ASSERT_TRUE(shown.shows(red));

    program.stop();
    ASSERT_TRUE(within(patience, [] { return !listed("leaving-node"); }));
    EXPECT_FALSE(within(1s, [&] { return isNear(shown.yellow(), 0x00ff00); }));
    EXPECT_EQ(shown.graph.removeSource(shown.id), SUCCESS);
    EXPECT_NE(shown.graph.addSource(property, shown.id), SUCCESS);

    // Its id is the same when it returns.
    program = PipeWire::offerCamera("leaving-node", "white");
    ASSERT_TRUE(within(patience, [] { return listed("leaving-node").has_value(); }));
    EXPECT_EQ(shown.graph.addSource(property, shown.id), SUCCESS);
    EXPECT_TRUE(shown.shows(0xffffff));
}
