// The real plug-in and its probe on simulated machines. The stand-in for NVIDIA's engine attenuates by its
// strength while the AI engine lets a high tone pass, so a level tells which engine runs.
#include "plugins/tests/PluginStudio.h"
#include "tests/nvidia/machine.h"
#include <QPushButton>
#include <QRadioButton>

using vc::harness::NvidiaMachine;

namespace {

const std::string rtx4070 = "NVIDIA GeForce RTX 4070";
constexpr char redetect[] = "pushButtonNvidiaSdkRedetect";

class NoisePanel : public PluginStudio {
protected:
    void SetUp() override
    {
        Studio::SetUp();
        page.resize(424, 461);
    }
    void TearDown() override
    {
        unload();
        PluginStudio::TearDown();
    }

    // As at the start of the application: a new plug-in object, which starts its probe.
    void load()
    {
        unload();
        host.load(pluginFolder(), &analytics, "libAudioPluginNoiseRemoval2.so");
    }
    void unload()
    {
        qDeleteAll(page.findChildren<QWidget*>(Qt::FindDirectChildrenOnly));
        delete host.find(PluginId::NoiseSuppression);
        host = {};
    }
    void waitForProbe() const
    {
        uitest::require([&] { return uitest::find(page, redetect).isEnabled(); }, "the probe");
    }

    QRadioButton& radio(const char* engine) const
    {
        return uitest::find<QRadioButton>(page, QString("radioButton") + engine);
    }
    // Only the indicator and the text take clicks.
    void choose(const char* engine) const { QTest::mouseClick(&radio(engine), Qt::LeftButton, {}, {10, 12}); }
    bool isShown(const char* name) const { return uitest::find(page, name).isVisible(); }
};

TEST_F(NoisePanel, OffersWhatTheMachineCanDoAndKeepsTheChoice)
{
    const struct {
        const char* name;
        std::string card;
        void (*prepare)(const NvidiaMachine&);
        int result;
    } cases[] = {
        {"usable", rtx4070, nullptr, 10002},
        {"no-export", rtx4070, [](auto& m) { m.dropExport("libNVAudioEffects.so"); }, 10001},
        {"gtx", "NVIDIA GeForce GTX 1660", nullptr, 10000},
        {"crash", rtx4070, [](auto& m) { m.write(NvidiaMachine::audioModel, "crash"); }, 10000},
    };
    const SettingsGroup values = stored("microphone", "NoiseRemoval/0000");
    values.set("NoiseRemovalEnable", true);
    values.set("NoiseRemovalType", 1);
    std::ofstream(vc::paths::config() / "endpoints.ini")
        << "[Nvidia]\nAudioEffectsSdk=https://example.org/sdk\n";
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const NvidiaMachine machine(row.card);
        if (row.prepare) row.prepare(machine);
        load();
        bind(PluginId::NoiseSuppression, {}, "microphone", 0);
        waitForProbe();

        EXPECT_EQ(radio("Nvidia").isVisible(), row.result != 10000);
        EXPECT_EQ(radio("Nvidia").isEnabled(), row.result == 10002);
        EXPECT_TRUE(radio(row.result == 10002 ? "Nvidia" : "Ai").isChecked());
        EXPECT_EQ(isShown("NvidiaSuppressLevelSlider"), row.result == 10002);
        EXPECT_EQ(isShown("pushButtonNvidiaSdkDownload"), row.result == 10001);
        EXPECT_FALSE(uitest::visibleText(page).contains("LAB_"));
        uitest::screenshot(page, QString("noise-") + row.name);
        EXPECT_EQ(values.get("NoiseRemovalType", 0), 1);
    }
    EXPECT_EQ(analytics.events, QStringList());
}

TEST_F(NoisePanel, RedetectsAfterAnInstallationAndSwitchesEngines)
{
    const NvidiaMachine machine(rtx4070);
    machine.remove(NvidiaMachine::audioModel);
    const auto tone = sound.play("microphone-feed", 6000, -30);
    start();
    load();
    bindMicrophone(PluginId::NoiseSuppression);
    waitForProbe();

    machine.write(NvidiaMachine::audioModel, "hang");
    uitest::click(page, redetect);
    EXPECT_EQ(uitest::find<QPushButton>(page, redetect).text(), "Detecting…");
    machine.write(NvidiaMachine::audioModel, "model");
    waitForProbe();
    EXPECT_FALSE(isShown(redetect));
    EXPECT_FALSE(radio("Nvidia").isEnabled()) << "while suppression is off";

    uitest::click(page, "NoiseRemovalEnableSwitch");
    choose("Nvidia");
    slider("NvidiaSuppressLevel").setValue(75);
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -42));
    uitest::click(page, "EchoCancellationEnableSwitch");
    uitest::click(page, "restoreButton");
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -30));
    EXPECT_EQ(slider("NvidiaSuppressLevel").value(), 100);
    EXPECT_TRUE(radio("Nvidia").isChecked());
    EXPECT_EQ(analytics.events,
              (QStringList{"NoiseRemoval NoiseRemovalEnable on 1", "NoiseRemoval NoiseRemovalType on 1",
                           "NoiseRemoval NoiseRemovalType on 1", "NoiseRemoval EchoCancelEnable on 1",
                           "NoiseRemoval NoiseRemovalEnable off 0", "NoiseRemoval EchoCancelEnable off 0"}));
}

TEST_F(NoisePanel, ASourceRestoredBeforeTheProbeEndsGetsItsEngineAfterwards)
{
    const NvidiaMachine machine(rtx4070);
    machine.write(NvidiaMachine::audioModel, "hang");
    const auto tone = sound.play("microphone-feed", 6000, -30);
    start();
    ASSERT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -30));
    const SettingsGroup values =
        stored(defaultAudio(GRAPH_SOURCE_AUDIO_DEVICE).strDeviceId, "NoiseRemoval/0000");
    values.set("NoiseRemovalEnable", true);
    values.set("NoiseRemovalType", 1);
    values.set("NvidiaSuppressLevel", 75);

    load();
    bindMicrophone(PluginId::NoiseSuppression);
    EXPECT_TRUE(uitest::find<QAbstractButton>(page, "NoiseRemovalEnableSwitch").isChecked());
    EXPECT_TRUE(radio("Ai").isChecked());
    bind(PluginId::NoiseSuppression, {}, "another microphone", 1);
    machine.write(NvidiaMachine::audioModel, "model");
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -42));
}

TEST_F(NoisePanel, OnlyAClickCountsAsSwitchedOffByHand)
{
    load();
    IPluginInterface& plugin = bind(PluginId::NoiseSuppression, {}, "microphone", 0);
    const QSignalSpy states(&plugin, &IPluginInterface::onStateChanged);
    const auto isDisabledByHand = [&] {
        bool disabled = true;
        EXPECT_TRUE(plugin.getManualDisableFunction(disabled));
        return disabled;
    };
    plugin.slotUpdateUi();
    EXPECT_FALSE(isDisabledByHand());

    EXPECT_TRUE(plugin.setForeceOpenModeOnOff(true));
    plugin.slotForceUpdateDeviceValue();
    uitest::click(page, "NoiseRemovalEnableSwitch");
    EXPECT_TRUE(isDisabledByHand());
    EXPECT_EQ(states, (QList<QVariantList>{{PluginId::NoiseSuppression, false}}));
    EXPECT_TRUE(plugin.setForeceOpenModeOnOff(true));
    EXPECT_FALSE(isDisabledByHand());
    EXPECT_TRUE(plugin.getOnOff());

    // In a preset, suppression is on and echo cancellation off; the host gets any departure from that.
    plugin.slotUpdateAudioConfigAllParamters("0001", {{"NoiseRemovalEnable", true}});
    plugin.setCurrentAudioConfig(1);
    plugin.slotUpdateUi();
    const QSignalSpy reported(&plugin, &IPluginInterface::onAudioValueChanged);
    uitest::click(page, "NoiseRemovalEnableSwitch");
    uitest::click(page, "EchoCancellationEnableSwitch");
    EXPECT_EQ(reported, (QList<QVariantList>{{"NoiseRemovalEnable", false, "0001"},
                                             {"EchoCancellationEnable", true, "0001"}}));
    EXPECT_TRUE(stored("microphone", "NoiseRemoval/0001").get("NoiseRemovalEnable", false));
}

} // namespace
