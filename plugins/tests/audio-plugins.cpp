// Tests what the audio plug-ins show, store and report. audio-effects.cpp measures how they sound.
#include "platform/log/log.h"
#include "plugins/tests/PluginStudio.h"
#include "ui/Look.h"
#include <QCheckBox>
#include <QDir>
#include <QLabel>
#include <fstream>
#include <qvxsdk/qvxsdk.h>

namespace {

using AudioPlugins = PluginStudio;

// Counts the SDK writes that a plug-in asks for.
struct CountingGraph final : IPluginGraph {
    QvxGraph& api() override { throw std::logic_error("Audio effects are applied on the worker"); }
    void post(std::function<void(QvxGraph&)>) override { ++jobs; }
    int jobs = 0;
};

TEST_F(AudioPlugins, AValueIsHeardAndReturnsAfterARebuild)
{
    const auto tone = sound.play("microphone-feed", 440, -18);
    start();
    bindMicrophone(PluginId::VoiceEffects);
    uitest::click(page, "OnOffSwitch");
    slider("Amplify").setValue(60);
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -12));

    // The plug-in is still bound to the old graph.
    start();
    SdkGraph::waitForAll();
    slider("Amplify").setValue(90);
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -18));

    bindMicrophone(PluginId::VoiceEffects);
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -9));
    uitest::click(page, "restoreButton");
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -18));
    EXPECT_EQ(analytics.events, QStringList{"VoiceEffect AudioEffectEnable on 1"});
}

TEST_F(AudioPlugins, AFailedWriteIsLoggedAndItsValueAppliedLater)
{
    const auto tone = sound.play("microphone-feed", 440, -18);
    start();
    ASSERT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -18));
    constexpr int RemovedSource = 999;
    bind(PluginId::VoiceEffects, scenes->getDefaultMicGraph()->sdkGraph(),
         defaultAudio(GRAPH_SOURCE_AUDIO_DEVICE).strDeviceId, RemovedSource);
    operate({"OnOffSwitch"});
    SdkGraph::waitForAll();

    ASSERT_TRUE(vc::log::start({.root = folder.path().toStdString()}));
    const QDir logs(QString::fromStdString(vc::log::folder()));
    operate({"AmplifySlider", 60});
    SdkGraph::waitForAll();
    vc::log::stop();
    QFile log(logs.filePath(logs.entryList({"*.log"}, QDir::Files).value(0)));
    ASSERT_TRUE(log.open(QIODevice::ReadOnly));
    EXPECT_TRUE(log.readAll().contains("Cannot change the effects of source 999"));

    bindMicrophone(PluginId::VoiceEffects);
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -12));
}

TEST_F(AudioPlugins, EchoCancellationRemovesOnlyWhatTheSpeakerPlays)
{
    const auto echo = sound.play("microphone-feed", 440, -18);
    auto playback = sound.play("speaker", 440, -18);
    start();
    bindMicrophone(PluginId::NoiseSuppression);
    ASSERT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -18));

    operate({"EchoCancellationEnableSwitch"});
    const QString microphone = defaultAudio(GRAPH_SOURCE_AUDIO_DEVICE).strDeviceId;
    int quietReadings = 0; // in a row, so that a dropout does not count
    QObject receiver;
    QObject::connect(SourceEvents::singleton(), &SourceEvents::audioLevels, &receiver,
                     [&](const QString&, const QString& deviceId, const QList<double>& levels) {
                         if (deviceId == microphone)
                             quietReadings = levels.value(0) < -36 ? quietReadings + 1 : 0;
                     });
    EXPECT_TRUE(uitest::waitFor([&] { return quietReadings >= 5; }));

    playback.reset();
    EXPECT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -18));
}

// The plug-ins' tables repeat these ranges.
TEST_F(AudioPlugins, SlidersSpanTheRangesOfTheSdk)
{
    using namespace QVXSDK::Source::Processor::Audio;
    const auto expectRange = [&]<class T>(const char* key, void (*getRange)(QVXSDK::QvxSettingRange<T>&),
                                          int positionsPerUnit = 1) {
        QVXSDK::QvxSettingRange<T> range;
        getRange(range);
        EXPECT_EQ(slider(key).minimum(), qRound(double(range.mMin) * positionsPerUnit)) << key;
        EXPECT_EQ(slider(key).maximum(), qRound(double(range.mMax) * positionsPerUnit)) << key;
    };
    for (const char* id : {PluginId::Compressor, PluginId::DeEsser, PluginId::NoiseGate,
                           PluginId::NoiseSuppression, PluginId::Reverb, PluginId::VoiceEffects})
        bind(id, {}, "microphone", 0);

    expectRange("Threshold", QvxCompressorAudioProcessor::getThresholdRange);
    expectRange("Attack", QvxCompressorAudioProcessor::getAttackTimeRange);
    expectRange("Release", QvxCompressorAudioProcessor::getReleaseTimeRange);
    expectRange("Output", QvxCompressorAudioProcessor::getOutputGainRange);
    expectRange("DeThreshold", QvxAudioDeEsserProcessor::getThresholdRange);
    expectRange("DeRange", QvxAudioDeEsserProcessor::getRangeRange);
    expectRange("DeFrequency", QvxAudioDeEsserProcessor::getFrequencyRange);
    EXPECT_EQ(slider("DeFrequency").singleStep(), 100); // for the arrow keys
    expectRange("VgThreshold", QvxNoiseGateAudioProcessor::getThresholdRange);
    expectRange("VgRange", QvxNoiseGateAudioProcessor::getRangeRange);
    expectRange("VgRatio", QvxNoiseGateAudioProcessor::getRatioRange);
    expectRange("VgAttack", QvxNoiseGateAudioProcessor::getAttackTimeRange, 100);
    expectRange("VgRelease", QvxNoiseGateAudioProcessor::getReleaseTimeRange);
    expectRange("NvidiaSuppressLevel", QvxAudioNVIDIAMaxineNoiseSupprProcessor::getIntensityRange);
    expectRange("RoomSize", QvxAudioReverbProcessor::getRoomSizeRange, 100);
    expectRange("Damp", QvxAudioReverbProcessor::getDampRange, 100);
    expectRange("Wet", QvxAudioReverbProcessor::getWetRange, 100);
    expectRange("Dry", QvxAudioReverbProcessor::getDryRange, 100);
    expectRange("Pitch", QvxAudioPitchProcessor::getSemitoneRange);
    expectRange("Amplify", QvxAudioAmplifyProcessor::getAmplifyRange);
}

TEST_F(AudioPlugins, AnEffectDoesNotUndoAMute)
{
    using namespace QVXSDK::Source;
    start();
    bindMicrophone(PluginId::VoiceEffects);
    operate({"OnOffSwitch"});
    CGraphManager& graph = *scenes->getDefaultMicGraph();
    const GraphAudioSourceInfo microphone = defaultAudio(GRAPH_SOURCE_AUDIO_DEVICE);
    const auto& controller = dynamic_cast<const Controller::QvxAudioSourceController&>(
        *graph.sdkGraph()->api().getSourceController(microphone.nSourceId));

    for (int round = 0; round < 200; ++round) {
        const bool mute = round % 2;
        for (int gain = 1; gain <= 10; ++gain) slider("Amplify").setValue(gain);
        for (const bool state : {mute, !mute, mute}) graph.setAudioMute(microphone.strDeviceId, state);
        SdkGraph::waitForAll();
        Processor::QvxAudioProcessorParam param;
        ASSERT_EQ(controller.getAudioProcessorParam(param), QVXSDK::SUCCESS);
        ASSERT_EQ(static_cast<const Processor::Audio::QvxAudioVolumeProcessor*>(
                      param.getProcessor(Processor::VOLUME))
                      ->mute,
                  mute);
        ASSERT_EQ(static_cast<const Processor::Audio::QvxAudioAmplifyProcessor*>(
                      param.getProcessor(Processor::AMPLIFY))
                      ->amplify,
                  10);
    }
}

TEST_F(AudioPlugins, KeepValuesForEachSourceAndConfiguration)
{
    const QString a = "usb/A", b = "usb/B";
    IPluginInterface& gate = bind(PluginId::NoiseGate, {}, a, 0);
    uitest::click(page, "EnableNoiseGateSwitch");
    slider("VgAttack").setValue(116);
    EXPECT_EQ(stored(a, "NoiseGate/0000").get("VgAttack", 0.0), 1.16);

    stored(b, "NoiseGate/0000").set("VgRelease", 99999);
    gate.slotUpdateTempValue();
    bind(PluginId::NoiseGate, {}, b, 1);
    gate.slotRestoreLastValue();
    EXPECT_FALSE(slider("VgAttack").isEnabled());
    EXPECT_EQ(slider("VgAttack").value(), 100);
    EXPECT_EQ(uitest::find<QLabel>(page, "VgReleaseLevel").text(), "2000 ms");
    bind(PluginId::NoiseGate, {}, a, 0);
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

TEST_F(AudioPlugins, ANewSourceCostsOneWriteAndNoEvent)
{
    stored("microphone", "").set("DeviceName", "Castelle MIC 195");
    stored("microphone", "Compressor/0000").set("OnOff", true);
    stored("microphone", "Eq/0000").set("EqIndex", 2);
    for (IPluginInterface* plugin : host.plugins(IPluginInterface::Audio)) {
        const auto graph = std::make_shared<CountingGraph>();
        bind(plugin->getPluginGuid(), graph, "microphone", 0);
        EXPECT_EQ(graph->jobs, 1) << plugin->getName().toStdString();
    }
    EXPECT_EQ(analytics.events, QStringList());
    EXPECT_EQ(stored("microphone", "").children(), (QStringList{"Compressor", "Eq"}));
}

TEST_F(AudioPlugins, AnEqualizerPresetTurnsIntoTheManualCurve)
{
    const SettingsGroup values = stored("microphone", "Eq/0000");
    values.set("EqIndex", -3);
    values.set("EqValue0", 77);
    bind(PluginId::Equalizer, {}, "microphone", 0);
    const auto& list = uitest::find<QComboBox>(page, "EqIndexList");
    EXPECT_EQ(list.currentText(), "Manual");
    EXPECT_EQ(slider("EqValue0").value(), 77);
    operate({"EqIndexList", 2});
    EXPECT_EQ(slider("EqValue0").value(), -100);
    EXPECT_EQ(values.get("EqValue0", 0), 77);

    // The curve follows a drag at once, the list when the handle is released.
    QSlider& band = slider("EqValue4");
    QWidget& unit = uitest::find(page, "widgetDraw");
    const auto curveHeight = [&] {
        const QImage image = unit.grab().toImage();
        int y = 0;
        while (y < image.height() && image.pixelColor(band.x(), y) != Look::color("chosen")) ++y;
        return image.height() - y;
    };
    const int before = curveHeight();
    const QPoint top(band.width() / 2, 0);
    QTest::mousePress(&band, Qt::LeftButton, {}, band.rect().center());
    QTest::mouseMove(&band, top);
    EXPECT_GT(curveHeight(), before + band.height() / 5);
    EXPECT_EQ(list.currentIndex(), 2);
    uitest::screenshot(page, "effect-EQ-dragged");
    QTest::mouseRelease(&band, Qt::LeftButton, {}, top);
    EXPECT_EQ(list.currentText(), "Manual");
    EXPECT_EQ(values.get("EqIndex", 0), 8);
    EXPECT_EQ(values.get("EqValue0", 0), -100);
    EXPECT_EQ(values.get("EqValue4", 0), 120);

    // From then on every step counts.
    QTest::mousePress(&band, Qt::LeftButton, {}, top + QPoint(0, 6));
    QTest::mouseMove(&band, {top.x(), band.height()});
    EXPECT_EQ(values.get("EqValue4", 0), -120);
    QTest::mouseRelease(&band, Qt::LeftButton, {}, {top.x(), band.height()});
    EXPECT_EQ(analytics.events, (QStringList{"Eq EqPreset on 2", "Eq EqPreset on 8"}));
}

TEST_F(AudioPlugins, TheEqualizerReportsADepartureFromAPresetAsAMap)
{
    IPluginInterface& equalizer = bind(PluginId::Equalizer, {}, "microphone", 0);
    EXPECT_TRUE(equalizer.slotUpdateAudioConfigAllParamters("0001", {{"EqIndex", 1}}));
    equalizer.setCurrentAudioConfig(1);
    equalizer.slotUpdateUi();
    const QSignalSpy reported(&equalizer, &IPluginInterface::onEqValueChanged);
    QTest::keyClick(&slider("EqValue9"), Qt::Key_Up);
    EXPECT_EQ(stored("microphone", "Eq/0001").get("EqIndex", 0), 1);
    operate({"EqIndexList", 1});
    ASSERT_EQ(reported.size(), 1);
    const QVariantMap properties = reported[0][0].toMap();
    EXPECT_EQ(properties.size(), 11);
    EXPECT_EQ(properties["EqIndex"], 8);
    EXPECT_EQ(properties["EqValue1"], -30);
    EXPECT_EQ(properties["EqValue9"], -15);
    EXPECT_EQ(reported[0][1], "0001");
}

TEST_F(AudioPlugins, ScenariosAreOfferedForOneMicrophoneModel)
{
    // The temporary folder stands in for the device's folder in sysfs.
    std::ofstream(folder.filePath("idVendor").toStdString()) << "3a9f\n";
    std::ofstream(folder.filePath("idProduct").toStdString()) << "e4c7\n";
    sound.plugMicrophone("usb", "USB Audio", "sysfs.path=/.." + folder.path().toStdString());
    start();
    IPluginInterface& dirac = bindMicrophone(PluginId::Scenario);
    EXPECT_FALSE(dirac.isFunctionEnabled());
    EXPECT_FALSE(dirac.slotUpdateAudioConfigAllParamters("0000", {}));

    QString usb;
    ASSERT_TRUE(uitest::waitFor([&] {
        for (const AudioDeviceInfo& device : DeviceManager::singleton()->getAudioDeviceList())
            if (device.strName == "USB Audio") usb = device.strId;
        return !usb.isEmpty();
    }));
    CGraphManager& graph = *scenes->getDefaultMicGraph();
    graph.addAudioDeviceToGraph(usb);
    ASSERT_TRUE(uitest::waitFor([&] { return graph.audioSources()[usb].nSourceId >= 0; }));
    EXPECT_TRUE(bind(PluginId::Scenario, {}, usb, 0).isFunctionEnabled());
    sound.unplug("usb");

    stored("named", "").set("DeviceName", "Microphone (castelle mic 195)");
    EXPECT_TRUE(bind(PluginId::Scenario, {}, "named", 0).isFunctionEnabled());
}

TEST_F(AudioPlugins, AScenarioIsStoredUnlessItDepartsFromAPreset)
{
    stored("microphone", "").set("DeviceName", "Castelle MIC 195");
    stored("microphone", "Dirac/0000").set("DiracIndex", 9);
    IPluginInterface& dirac = bind(PluginId::Scenario, {}, "microphone", 0);
    const auto tile = [&](int index) -> auto&
    {
        return uitest::find<QAbstractButton>(page, "DiracIndexTile" + QString::number(index));
    };
    EXPECT_TRUE(tile(0).isChecked());
    QTest::mouseClick(&tile(2), Qt::RightButton);
    uitest::drag(tile(3), {5, 5}, {-50, -50});
    uitest::click(tile(3));
    EXPECT_EQ(stored("microphone", "Dirac/0000").get("DiracIndex", -1), 3);
    EXPECT_EQ(analytics.events, QStringList{"Dirac DiracAudioType on 3"});

    const QSignalSpy reported(&dirac, &IPluginInterface::onAudioValueChanged);
    for (const int preset : {1, 2}) {
        EXPECT_TRUE(dirac.slotUpdateAudioConfigAllParamters("000" + QString::number(preset), {}));
        dirac.setCurrentAudioConfig(preset);
        dirac.slotUpdateUi();
        uitest::click(tile(0));
        uitest::click(tile(1));
    }
    EXPECT_EQ(reported, (QList<QVariantList>{{"DiracIndex", 1, "0001"}, {"DiracIndex", 0, "0002"}}));
    EXPECT_EQ(stored("microphone", "Dirac/0001").get("DiracIndex", -1), 0);
    EXPECT_EQ(stored("microphone", "Dirac/0002").get("DiracIndex", -1), 1);
}

TEST_F(AudioPlugins, EveryPanelIsComplete)
{
    for (IPluginInterface* plugin : host.plugins(IPluginInterface::Audio)) {
        SCOPED_TRACE(plugin->getName().toStdString());
        QWidget& panel = *bind(plugin->getPluginGuid(), {}, "microphone", 0).getMainUiWidget();
        if (auto* box = panel.findChild<QCheckBox*>(); box && box->isVisible()) {
            uitest::screenshot(panel, "effect-" + plugin->getName() + "-off");
            const qsizetype groups = stored("microphone", "").children().size();
            uitest::click(*box);
            EXPECT_EQ(stored("microphone", "").children().size(), groups + 1)
                << "another effect has the same settings group";
        }
        QString texts = uitest::visibleText(panel);
        for (const QComboBox* list : panel.findChildren<QComboBox*>())
            for (int i = 0; i < list->count(); ++i) texts += list->itemText(i);
        EXPECT_FALSE(texts.contains("LAB_")) << texts.toStdString();
        uitest::screenshot(panel, "effect-" + plugin->getName());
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
    EXPECT_EQ(host.plugins(IPluginInterface::Audio),
              (QList{host.find(PluginId::NoiseGate), host.find(PluginId::VoiceEffects)}));
    EXPECT_TRUE(host.plugins(IPluginInterface::Video).isEmpty());
}

TEST(PluginHost, DescribesTheGraphicsCards)
{
    const QVariantMap info = PluginHost::describe({{.Name = "NVIDIA rtx 3060 for Intel", .RamSize = 12},
                                                   {.Name = "GTX 1660", .RamSize = 6, .Provider = "nvidia"},
                                                   {.Name = "Radeon 780M", .RamSize = 2},
                                                   {}});
    EXPECT_EQ(info["listDisplayCardName"].toStringList().size(), 3);
    EXPECT_EQ(info["nvidiaRamSizeGb"], 12.0);
    for (const char* key : {"bDisplayCardNvidia", "bSupportRtx", "bDisplayCardAmd"})
        EXPECT_EQ(info[key], true) << key;
    for (const char* key : {"bDisplayCardIntel", "bSupportArc"}) EXPECT_EQ(info[key], false) << key;
}

} // namespace
