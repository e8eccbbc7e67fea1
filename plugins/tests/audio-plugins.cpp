// The real plug-in libraries, driven as the host drives them, on the microphone of a running graph.
#include "Doldraven/Interface/IDllPluginInterface.h"
#include "Doldraven/Manager/Plugin/PluginHost.h"
#include "Doldraven/Manager/tests/Studio.h"
#include "platform/paths/paths.h"
#include <QCheckBox>
#include <QLabel>
#include <QPushButton>
#include <QSlider>

namespace {

const QString voiceId = "1C79770B-82F3-45D1-9A7C-153011EB862B";
const QString gateId = "F165C273-2931-458F-9F4E-FD00871F3F19";

QString pluginFolder()
{
    return QString::fromStdString(vc::paths::program() / "dll");
}

struct Analytics final : IDllPluginInterface {
    void sendDllPropertyValue(const QString& event, const QString&, bool on, int, const QString& property,
                              int) override
    {
        events << event + ' ' + property + (on ? " on" : " off");
    }
    void sendDllPropertyStringValue(const QString& event, const QString& device, bool on, int value,
                                    const QString& property, const QString&) override
    {
        sendDllPropertyValue(event, device, on, value, property, 0);
    }
    QStringList events;
};

class AudioPlugins : public Studio {
protected:
    void SetUp() override
    {
        Studio::SetUp();
        host.load(pluginFolder(), &analytics);
    }

    // As the audio effect dialog does for a source that was just added.
    IPluginInterface& bind(const QString& pluginId, const PluginGraph& graph, const QString& deviceId,
                           int sourceId)
    {
        IPluginInterface& plugin = *host.find(pluginId);
        const auto [root, sub] = DeviceSettingController::pluginPath({}, GraphId::DefaultAudio);
        plugin.slotDeviceChanged(graph, {}, deviceId, sourceId);
        plugin.initSettingControllerPath(root, sub);
        plugin.setCurrentAudioConfig(0);
        plugin.getMainUiWidget()->setParent(&page);
        plugin.getMainUiWidget()->setGeometry(page.rect());
        plugin.getMainUiWidget()->show();
        uitest::show(page);
        plugin.slotUpdateUi();
        plugin.slotForceUpdateDeviceValue();
        return plugin;
    }

    IPluginInterface& bindMicrophone(const QString& pluginId)
    {
        uitest::require([&] { return defaultAudio(GRAPH_SOURCE_AUDIO_DEVICE).nSourceId >= 0; },
                        "the microphone");
        const GraphAudioSourceInfo microphone = defaultAudio(GRAPH_SOURCE_AUDIO_DEVICE);
        return bind(pluginId, scenes->getDefaultMicGraph()->sdkGraph(), microphone.strDeviceId,
                    microphone.nSourceId);
    }

    QSlider& slider(const QString& key) const { return uitest::find<QSlider>(page, key + "Slider"); }

    static SettingsGroup stored(const QString& deviceId, const char* path)
    {
        return SettingsGroup("Global/DefaultAudioGraph/Audio").child(deviceId).group(path);
    }

    PluginHost host;
    Analytics analytics;
    QWidget page;
};

TEST_F(AudioPlugins, AValueIsHeardAndReturnsAfterARebuild)
{
    const auto tone = sound.play("microphone-feed", 440, -18);
    start();
    bindMicrophone(voiceId);
    uitest::click(page, "OnOffSwitch");
    slider("Amplify").setValue(60);
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -12));

    // The plug-in is still bound to the old graph.
    start();
    SdkGraph::waitForAll();
    slider("Amplify").setValue(90);
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -18));

    bindMicrophone(voiceId);
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -9));
    uitest::click(page, "restoreButton");
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -18));
    EXPECT_EQ(analytics.events, QStringList{"VoiceEffect AudioEffectEnable on"});
}

TEST_F(AudioPlugins, KeepValuesForEachSourceAndConfiguration)
{
    const QString a = "usb/A", b = "usb/B";
    IPluginInterface& gate = bind(gateId, {}, a, 0);
    uitest::click(page, "EnableNoiseGateSwitch");
    slider("VgAttack").setValue(116);
    EXPECT_EQ(stored(a, "NoiseGate/0000").get("VgAttack", 0.0), 1.16);

    stored(b, "NoiseGate/0000").set("VgRelease", 99999);
    bind(gateId, {}, b, 1);
    EXPECT_FALSE(slider("VgAttack").isEnabled());
    EXPECT_EQ(slider("VgAttack").value(), 100);
    EXPECT_EQ(uitest::find<QLabel>(page, "VgReleaseLevel").text(), "2000 ms");
    bind(gateId, {}, a, 0);
    EXPECT_EQ(slider("VgAttack").value(), 116);

    // A preset is created once, and a departure from it goes to the host instead of the settings.
    EXPECT_TRUE(
        gate.slotUpdateAudioConfigAllParamters("0001", {{"NoiseGateThreshold", "-35"}, {"Other", 1}}));
    EXPECT_TRUE(gate.slotUpdateAudioConfigAllParamters("0001", {{"NoiseGateThreshold", -1}}));
    gate.setCurrentAudioConfig(1);
    gate.slotUpdateUi();
    EXPECT_FALSE(uitest::find(page, "restoreButton").isEnabled());
    const QSignalSpy reported(&gate, &IPluginInterface::onAudioValueChanged);
    slider("VgThreshold").setValue(-36);
    slider("VgThreshold").setValue(-35);
    ASSERT_EQ(reported.size(), 1);
    EXPECT_EQ(reported[0], (QVariantList{"NoiseGateThreshold", -36, "0001"}));
    EXPECT_EQ(stored(a, "NoiseGate/0001").keys(), QStringList{"VgThreshold"});
    gate.slotDeleteaAudioConfig("0001");
    EXPECT_EQ(stored(a, "NoiseGate").children(), QStringList{"0000"});

    gate.slotDeviceDelete();
    slider("VgRange").setValue(-5);
    EXPECT_EQ(SettingsGroup("Global/DefaultAudioGraph/Audio").children(), (QStringList{a, b}));
}

TEST_F(AudioPlugins, EveryPanelIsComplete)
{
    page.resize(300, 520);
    for (IPluginInterface* plugin : host.plugins(IPluginInterface::Audio)) {
        QWidget& panel = *bind(plugin->getPluginGuid(), {}, "microphone", 0).getMainUiWidget();
        if (auto* box = panel.findChild<QCheckBox*>(); box && box->isVisible()) uitest::click(*box);
        EXPECT_FALSE(uitest::visibleText(panel).contains("LAB_")) << plugin->getName().toStdString();
        uitest::screenshot(panel, "effect-" + plugin->getName());
        panel.hide();
    }
}

TEST(PluginHost, SkipsForeignFilesAndOrdersTheRest)
{
    const QTemporaryDir folder;
    const auto link = [&](const QString& file, const char* name) {
        ASSERT_TRUE(QFile::link(pluginFolder() + '/' + file, folder.filePath(name)));
    };
    link("libVoiceEffectAudioPlugin.so", "a.so");
    link("libNoiseGateAudio.so", "b.so");
    link("libNoiseGateAudio.so", "again.so");
    link("../libvcplatform.so", "foreign.so");
    link("../ApInfo.ini", "notes.txt");
    PluginHost host;
    host.load(folder.path(), nullptr);
    EXPECT_EQ(host.plugins(IPluginInterface::Audio), (QList{host.find(gateId), host.find(voiceId)}));
    EXPECT_TRUE(host.plugins(IPluginInterface::Video).isEmpty());
}

TEST(PluginHost, DescribesTheGraphicsCards)
{
    const QVariantMap info = PluginHost::describe(
        {{"NVIDIA rtx 3060 for Intel", "", 12}, {"GTX 1660", "nvidia", 6}, {"Radeon 780M", "", 2}, {}});
    EXPECT_EQ(info["listDisplayCardName"].toStringList().size(), 3);
    EXPECT_EQ(info["nvidiaRamSizeGb"], 12.0);
    for (const char* key : {"bDisplayCardNvidia", "bSupportRtx", "bDisplayCardAmd"})
        EXPECT_EQ(info[key], true) << key;
    for (const char* key : {"bDisplayCardIntel", "bSupportArc"}) EXPECT_EQ(info[key], false) << key;
}

} // namespace
