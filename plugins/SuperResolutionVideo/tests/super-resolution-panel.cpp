// The page of super resolution on machines with and without NVIDIA's engine.
#include "plugins/SuperResolutionVideo/SuperResolutionPanel.h"
#include "plugins/frame/EffectPanel.h"
#include "tests/nvidia/machine.h"
#include "tests/ui/UiTest.h"
#include <QAbstractButton>

using namespace SuperResolution;
using vc::harness::NvidiaMachine;

namespace {

class SuperResolutionPanel : public testing::Test {
protected:
    SuperResolutionPanel()
    {
        fillPanel(panel, &checker, [this] {
            return State{hasDevice ? supportOf(checker.lastDetailedResult()) : Support::NoDevice, isSmall};
        });
        panel.resize(260, 460);
        uitest::show(panel);
        QObject::connect(&checker, &RtxCapabilityChecker::detailedCheckCompleted, &panel,
                         [this] { show(true); });
    }

    void show(bool on)
    {
        EffectValues values(table);
        values.set(OnOff, on);
        panel.showValues(values);
    }

    QAbstractButton& onOff() const { return uitest::find<QAbstractButton>(panel, "SuperResOnOffSwitch"); }

    RtxCapabilityChecker checker;
    EffectPanel panel{"LAB_RTX_VSR", "LAB_SUPER_RESOLUTION_I"};
    bool hasDevice = true, isSmall = true;
};

} // namespace

TEST_F(SuperResolutionPanel, SaysWhyItCannotBeUsed)
{
    const struct {
        const char* name;
        std::string card;
        bool hasDevice, hasSdk;
        const char* text;
    } cases[] = {
        {"no-device", "NVIDIA GeForce RTX 4070", false, true, "This device does not support"},
        {"no-card", "", true, true, "Your graphics card does not support"},
        {"gtx", "NVIDIA GeForce GTX 1660", true, true, "Your graphics card does not support"},
        {"rtx-20", "NVIDIA GeForce RTX 2070", true, true, "Your graphics card does not support"},
        {"no-sdk", "NVIDIA GeForce RTX 4070", true, false, "Video Effects SDK"},
        {"usable", "NVIDIA GeForce RTX 3060", true, true, "In use"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const NvidiaMachine machine(row.card);
        if (!row.hasSdk) machine.dropExport("libNVVideoEffects.so");
        hasDevice = row.hasDevice;
        checker.videoCheckDetailedSync();
        const QString text = uitest::visibleText(panel);
        EXPECT_TRUE(text.contains(row.text)) << qPrintable(text);
        EXPECT_FALSE(text.contains("LAB_"));
        EXPECT_EQ(onOff().isEnabled(), text.contains("Quality"));
        EXPECT_TRUE(onOff().isChecked());
        uitest::screenshot(panel, QString("super-resolution-") + row.name);
    }
}

TEST_F(SuperResolutionPanel, LooksForTheSdkAgain)
{
    const NvidiaMachine machine("NVIDIA GeForce RTX 4070");
    machine.remove("models");
    checker.videoCheckDetailedSync();
    machine.write("models/SuperRes.model", "model");
    uitest::click(panel, "pushButtonNvidiaSdkRedetect");
    EXPECT_TRUE(uitest::waitFor([&] { return uitest::visibleText(panel).contains("In use"); }));
}

TEST_F(SuperResolutionPanel, TellsWhenTheSourceIsTooLarge)
{
    const NvidiaMachine machine("NVIDIA GeForce RTX 4070");
    isSmall = false;
    checker.videoCheckDetailedSync();
    EXPECT_TRUE(uitest::visibleText(panel).contains("Cannot be enabled"));
    EXPECT_TRUE(onOff().isChecked() && onOff().isEnabled());
    uitest::screenshot(panel, "super-resolution-too-large");
    show(false);
    EXPECT_TRUE(uitest::visibleText(panel).contains("Not in use"));
    EXPECT_FALSE(uitest::visibleText(panel).contains("Cannot be enabled"));

    const QSize canvas(1920, 1080);
    EXPECT_TRUE(isUpscaled({1280, 720}, canvas));
    for (const QSize size : {QSize(1920, 720), QSize(1280, 1080), canvas, QSize()})
        EXPECT_FALSE(isUpscaled(size, canvas));
}
