// The audio effect dialog in the real window, with the real plug-ins on running microphones.
#include "Doldraven/Interface/IDllPluginInterface.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Graph/SourceEvents.h"
#include "Doldraven/Manager/Plugin/PluginHost.h"
#include "Doldraven/UiController/Audio/WidgetAudioItem.h"
#include "Doldraven/UiController/AudioEffects/AudioPluginCoordinator.h"
#include "Doldraven/UiController/AudioEffects/RadioBtnAudioConfig.h"
#include "Doldraven/UiController/Effects/WidgetEffectFunctionItem.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "tests/harness/camera.h"
#include "tests/harness/sound.h"
#include <QMenu>
#include <dlfcn.h>
#include <qvxsdk/qvxsdk.h>

using namespace journey;
using namespace uitest;
using QVXSDK::Source::Controller::QvxAudioSourceController;
using QVXSDK::Source::Processor::QvxAudioProcessorParam;
using vc::harness::Sound;
namespace Audio = QVXSDK::Source::Processor::Audio;

namespace {
std::atomic<int> sdkWrites = 0;
}

// Takes the place of the SDK's function in this process, to count the calls on their way there.
QVXSDK::QvxResult QvxAudioSourceController::setAudioProcessorParam(const QvxAudioProcessorParam& param) const
{
    using Function = QVXSDK::QvxResult (*)(const QvxAudioSourceController*, const QvxAudioProcessorParam&);
    static const auto original =
        Function(dlsym(RTLD_NEXT, "_ZNK6QVXSDK6Source10Controller24QvxAudioSourceController"
                                  "22setAudioProcessorParamERKNS0_9Processor22QvxAudioProcessorParamE"));
    ++sdkWrites;
    return original(this, param);
}

namespace {

constexpr double inputDb = -24;

bool isOpen(const AudioEditor& source)
{
    return source.record() && source.record()->nSourceId >= 0;
}

bool hasProcessor(const AudioEditor& source, const QVXSDK::Source::Processor::QvxAudioProcessor& processor)
{
    SdkGraph::waitForAll();
    QvxAudioProcessorParam param;
    const auto* controller =
        source.graph()->sdkGraph()->api().getSourceController(source.record()->nSourceId);
    EXPECT_EQ(static_cast<const QvxAudioSourceController*>(controller)->getAudioProcessorParam(param),
              QVXSDK::SUCCESS);
    return param.isProcessorEnabled(processor.type);
}

// Waits until the source delivers a tone with this peak level.
testing::AssertionResult sounds(const AudioEditor& source, double peakDb)
{
    double heard = 0;
    QObject listener;
    QObject::connect(SourceEvents::singleton(), &SourceEvents::audioLevels, &listener,
                     [&](const QString& graphId, const QString& deviceId, const QList<double>& rms) {
                         if (AudioEditor{graphId, deviceId} == source) heard = rms.first() + 3;
                     });
    if (waitFor([&] { return std::abs(heard - peakDb) < 0.7; })) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "it sounds at " << heard << " dB";
}

SettingsGroup storedOf(const AudioEditor& source, const char* group)
{
    return source.settings().getSetting().group(group);
}

struct AnalyticsCounter final : IDllPluginInterface {
    AnalyticsCounter() { connectPlugins(this); }
    ~AnalyticsCounter() { connectPlugins(Ga4Library::getInstance()); }
    static void connectPlugins(IDllPluginInterface* receiver)
    {
        for (auto* plugin : PluginHost::instance().plugins(IPluginInterface::Audio))
            plugin->slotDeviceInfoGa(receiver);
    }
    void sendDllPropertyValue(const QString&, const QString&, bool, int, const QString&, int) override
    {
        ++events;
    }
    void sendDllPropertyStringValue(const QString&, const QString&, bool, int, const QString&,
                                    const QString&) override
    {
        ++events;
    }
    int events = 0;
};

class EffectDialog : public testing::Test {
protected:
    static void SetUpTestSuite() { vc::harness::Cameras().unplug("2"); }

    AudioEditor defaultMicrophone() const
    {
        const AudioEditor source{GraphId::DefaultAudio, idOf("Test Microphone")};
        require([&] { return isOpen(source); }, "the default microphone");
        return source;
    }

    AudioEditor add(const QString& name) const
    {
        const AudioEditor source{app.scene().graphId(), idOf(name)};
        app.scene().addAudioDeviceToGraph(source.deviceId);
        require([&] { return isOpen(source); }, qPrintable(name));
        return source;
    }

    // Null if the row's menu has no such entry.
    QAction* effectsEntry(const AudioEditor& source) const
    {
        WidgetAudioItem* found = nullptr;
        require(
            [&] {
                for (auto* row : app.window().findChildren<WidgetAudioItem*>())
                    if (row->isVisible() && row->source() == source) found = row;
                return found != nullptr;
            },
            "the source's row");
        click(*found, "btnSoundMenu");
        QMenu* const menu = found->findChildren<QMenu*>().last();
        menu->close();
        return menu->findChild<QAction*>("actionEffects");
    }

    QWidget& open(const AudioEditor& source, const QString& effect) const
    {
        effectsEntry(source)->trigger();
        QWidget& dialog = waitForDialog("DialogAudioEffectEdit");
        click(effectRow(dialog, effect));
        return dialog;
    }

    // Ten steps are one decibel.
    static QSlider& gain(const QWidget& dialog) { return find<QSlider>(dialog, "AmplifySlider"); }

    Sound sound{Sound::around};
    vc::harness::Cameras cameras;
    RunningApp app;
};

TEST_F(EffectDialog, EachMicrophoneKeepsItsOwnEffectsThroughARestartAndReplugging)
{
    sound.plugMicrophone("Guest", "Guest");
    const auto hostVoice = sound.play("microphone-feed", 440, inputDb);
    auto guestVoice = sound.play("Guest-feed", 1000, inputDb);
    const AudioEditor host = defaultMicrophone(), guest = add("Guest");

    QWidget* dialog = &open(host, "Effects");
    click(*dialog, "OnOffSwitch");
    gain(*dialog).setValue(60);
    EXPECT_TRUE(sounds(host, inputDb + 6));
    click(*dialog, "btnOk");

    dialog = &open(guest, "Effects");
    click(*dialog, "OnOffSwitch");
    EXPECT_EQ(gain(*dialog).value(), 0);
    EXPECT_TRUE(hasProcessor(guest, Audio::QvxAudioAmplifyProcessor()));
    EXPECT_TRUE(sounds(guest, inputDb));
    gain(*dialog).setValue(-120);
    click(*dialog, "btnOk");

    // Not even the first moment is heard without the effect.
    double loudest = -100;
    QObject listener;
    QObject::connect(SourceEvents::singleton(), &SourceEvents::audioLevels, &listener,
                     [&](const QString&, const QString& deviceId, const QList<double>& rms) {
                         if (deviceId == guest.deviceId) loudest = std::max(loudest, rms.first() + 3);
                     });
    app.reload();
    EXPECT_TRUE(sounds(host, inputDb + 6));
    EXPECT_TRUE(sounds(guest, inputDb - 12));

    const QPointer<QWidget> shown = &open(guest, "Effects");
    guestVoice.reset();
    sound.unplug("Guest");
    EXPECT_TRUE(waitFor([&] { return !shown; })) << "the dialog outlives its microphone";
    require(
        [&] {
            return !DeviceManager::singleton()->findAudioDevice(guest.deviceId) && guest.record()->bBuildFail;
        },
        "the guest to go");
    EXPECT_FALSE(effectsEntry(guest)->isEnabled());
    sound.plugMicrophone("Guest", "Guest");
    guestVoice = sound.play("Guest-feed", 1000, inputDb);
    loudest = -100;
    require([&] { return guest.record()->nSourceId >= 0 || !guest.record()->bBuildFail; },
            "the guest's return");
    QThread::msleep(500); // a busy window is late with the effects
    EXPECT_TRUE(sounds(guest, inputDb - 12));
    EXPECT_LT(loudest, inputDb - 10);

    startRecording(app);
    letRun(1500ms);
    stopRecording(app);
    const vc::harness::Media media(app.recordings().last().toStdString());
    EXPECT_NEAR(media.level(440) - media.level(1000), 18, longForm ? 0.5 : 9);
    guestVoice.reset();
    sound.unplug("Guest");
}

TEST_F(EffectDialog, StaysWithItsMicrophoneWhileOthersAreAddedAndTheGraphsAreRebuilt)
{
    sound.plugMicrophone("Second", "Second");
    const auto voice = sound.play("microphone-feed", 440, inputDb);
    const AudioEditor host = defaultMicrophone();
    const QPointer<QWidget> dialog = &open(host, "Effects");
    click(*dialog, "OnOffSwitch");
    gain(*dialog).setValue(30);

    const AnalyticsCounter analytics;
    SdkGraph::waitForAll();
    sdkWrites = 0;
    const AudioEditor second = add("Second");
    SdkGraph::waitForAll();
    constexpr int volume = 1;
    const auto plugins = PluginHost::instance().plugins(IPluginInterface::Audio);
    EXPECT_EQ(sdkWrites, std::ranges::count_if(plugins, &IPluginInterface::isFunctionEnabled) + volume);
    EXPECT_EQ(gain(*dialog).value(), 30);
    gain(*dialog).setValue(60);
    EXPECT_TRUE(sounds(host, inputDb + 6));

    // The slider is moved in every turn of the event loop, also while there is no graph.
    QTimer hand;
    hand.callOnTimeout([&] {
        if (dialog && gain(*dialog).isEnabled())
            gain(*dialog).setValue(gain(*dialog).value() == 40 ? 50 : 40);
    });
    hand.start(0);
    app.reload();
    require([&] { return isOpen(host) && isOpen(second); }, "both microphones");
    hand.stop();
    ASSERT_TRUE(dialog && dialog->isVisible());
    gain(*dialog).setValue(90);
    EXPECT_TRUE(sounds(host, inputDb + 9));
    EXPECT_EQ(storedOf(second, "VoiceEffect/0000").get("Amplify", -1), 0);
    EXPECT_EQ(analytics.events, 0);
    click(*dialog, "btnOk");

    // A scene's source is missing for a moment during a rebuild, and for good after its removal.
    const QPointer<QWidget> next = &open(second, "Effects");
    app.reload();
    require([&] { return isOpen(second); }, "the second microphone");
    ASSERT_TRUE(next && next->isVisible());
    click(*next, "OnOffSwitch");
    EXPECT_TRUE(hasProcessor(second, Audio::QvxAudioAmplifyProcessor()));
    ASSERT_TRUE(second.remove());
    EXPECT_TRUE(waitFor([&] { return !next; }));
    EXPECT_TRUE(DeviceSettingController::getSceneInfo(
                    GlobalSettingController::getInstance()->getCurrentProfile(), second.graphId)
                    .listAudioId.isEmpty());
    sound.unplug("Second");
}

TEST_F(EffectDialog, ClosesWhenItsSceneIsDeletedOrTheModeChanges)
{
    const auto* const settings = GlobalSettingController::getInstance();
    const auto isStored = [&](const AudioEditor& source) {
        return SettingsGroup("Profile")
            .child(settings->getCurrentProfile())
            .children()
            .contains(source.graphId);
    };
    sound.plugMicrophone("Second", "Second");
    app.addScenes({Qt::red, Qt::green, Qt::blue});
    for (const bool leaveFirst : {false, true}) {
        const AudioEditor source = add("Second");
        const QPointer<QWidget> dialog = &open(source, "Effects");
        ASSERT_TRUE(isStored(source));
        if (leaveFirst) {
            ASSERT_TRUE(app.window().setCurrentSceneBySceneId(app.sceneIds().first()));
        }
        ASSERT_TRUE(app.window().removeSceneBySceneId(source.graphId));
        ASSERT_TRUE(waitFor([&] { return !dialog; })) << "the dialog outlives its scene";
        EXPECT_FALSE(isStored(source));
    }

    const AudioEditor source = add("Second");
    const QPointer<QWidget> dialog = &open(source, "Effects");
    waitUntilUsable(app, "rbVoice");
    app.find<QAbstractButton>("rbVoice").click();
    EXPECT_TRUE(waitFor([&] { return !dialog; })) << "the dialog outlives its mode";
    require([&] { return app.window().areScenesLoaded(); }, "the voice mode");
    EXPECT_FALSE(isStored(source)) << "the scene has appeared in the other mode";
    sound.unplug("Second");
}

TEST_F(EffectDialog, TheFocusGoesFromTheListThroughThePageToTheButton)
{
    QWidget& dialog = open(defaultMicrophone(), "Reverb");
    dialog.activateWindow();
    require([&] { return dialog.isActiveWindow(); }, "the focus");
    click(dialog, "OnOffSwitch");
    find(dialog, "OnOffSwitch").setFocus();
    click(effectRow(dialog, "Effects"));
    EXPECT_EQ(dialog.focusWidget(), &dialog) << "a focus frame marks a second row";

    find<QCheckBox>(*effectRow(dialog, "Effects").plugin().getMainUiWidget(), "OnOffSwitch").click();
    effectRow(dialog, "Effects").setFocus();
    QStringList order;
    while (order.size() < 20 && !order.contains("btnOk")) {
        QTest::keyClick(dialog.focusWidget(), Qt::Key_Tab);
        order << dialog.focusWidget()->objectName();
    }
    EXPECT_EQ(order.value(order.size() - 2), "AmplifySlider") << qPrintable(order.join(' '));
    click(dialog, "btnOk");
}

TEST_F(EffectDialog, OffersWhatSuitsTheSource)
{
    cameras.plug("port=4,serial=S4,product=c195,name=Castelle MIC 195");
    cameras.plug("port=6,serial=S6,model=8,name=Plain card,formats=YUY2:640x360@30");
    cameras.plug("port=7,serial=S7,model=14,name=Card with input,formats=YUY2:640x360@30");
    const AudioEditor speaker{app.scene().graphId(), DefaultSpeakerId};
    ASSERT_TRUE(speaker.add(GRAPH_SOURCE_DESKTOP_AUDIO));
    EXPECT_EQ(effectsEntry(speaker), nullptr);
    for (const auto& [name, offered] : {std::pair("Plain card", false), {"Card with input", true}}) {
        const AudioEditor card = add(name);
        EXPECT_EQ(effectsEntry(card)->isEnabled(), offered) << name;
        card.remove();
    }

    QWidget& ordinary = open(defaultMicrophone(), "Reverb");
    EXPECT_FALSE(effectRow(ordinary, "Scenario").isVisible());
    click(ordinary, "btnOk");

    QWidget& dialog = open(add("Castelle MIC 195"), "Scenario");
    int pages = 0;
    for (auto* row : dialog.findChildren<WidgetEffectFunctionItem*>()) {
        if (!row->isVisible()) continue;
        click(*row);
        EXPECT_TRUE(row->plugin().getMainUiWidget()->isVisible());
        if (auto* box = row->plugin().getMainUiWidget()->findChild<QCheckBox*>()) click(*box);
        EXPECT_FALSE(visibleText(dialog).contains("LAB_"));
        screenshot(dialog, "effect-dialog-" + QString::number(++pages));
    }
    EXPECT_EQ(pages, PluginHost::instance().plugins(IPluginInterface::Audio).size());
    click(dialog, "btnOk");
    for (const char* port : {"4", "6", "7"}) cameras.unplug(port);
}

TEST_F(EffectDialog, TheNoiseNoticeSwitchesSuppressionOnForTheMakersMicrophonesOnly)
{
    const Audio::QvxAudioAINoiseSupprProcessor suppression;
    const auto mixerLatency = [](const AudioEditor& source) {
        QVXSDK::Graph::Mixer::QvxAudioMixerParam info;
        EXPECT_EQ(source.graph()->sdkGraph()->api().getAudioMixerInfo(info), QVXSDK::SUCCESS);
        return info.mLatency;
    };
    cameras.plug("port=4,serial=S4,product=c195,name=Noisy 195");
    cameras.plug("port=5,serial=S5,product=c195,name=Later 195");
    const auto fan = sound.play("port4-feed", 100, -30);
    const AudioEditor other = defaultMicrophone(), noisy = add("Noisy 195");
    QWidget* dialog = &open(other, "Noise Suppression");

    find<QPushButton>(waitForDialog("DialogMessageControl"), "btnEnableNs").click();
    EXPECT_TRUE(hasProcessor(noisy, suppression));
    EXPECT_FALSE(hasProcessor(other, suppression));
    EXPECT_EQ(mixerLatency(noisy), 30);
    EXPECT_EQ(mixerLatency(other), 20);
    click(*dialog, "NoiseRemovalEnableSwitch");
    EXPECT_TRUE(hasProcessor(other, suppression));
    EXPECT_EQ(mixerLatency(other), 30);
    click(*dialog, "btnOk");

    dialog = &open(noisy, "Noise Suppression");
    click(*dialog, "NoiseRemovalEnableSwitch");
    EXPECT_EQ(mixerLatency(noisy), 20);
    click(*dialog, "btnOk");
    EXPECT_TRUE(hasProcessor(add("Later 195"), suppression));
    EXPECT_EQ(mixerLatency(noisy), 30);

    app.reload();
    require([&] { return isOpen(noisy); }, "the microphone");
    EXPECT_FALSE(hasProcessor(noisy, suppression)) << "the user has switched it off";
    for (const char* port : {"4", "5"}) cameras.unplug(port);
}

TEST_F(EffectDialog, VoiceProfilesAreAddedForkedRenamedAndDeleted)
{
    cameras.plug("port=4,serial=S4,product=c195,name=Castelle MIC 195");
    const AudioEditor source = add("Castelle MIC 195");
    EXPECT_EQ(storedOf(source, "NoiseGate").children(), (QStringList{"0000", "0001", "0002"}));
    QWidget* dialog = &open(source, "Noise Gate");
    const auto tiles = [&] {
        QMap<QString, RadioBtnAudioConfig*> byName;
        for (auto* tile : dialog->findChildren<RadioBtnAudioConfig*>())
            if (tile->isVisible()) byName.insert(tile->configName(), tile);
        return byName;
    };
    const auto choose = [&](const QString& name, const char* entry) {
        find<QAction>(*tiles().value(name, nullptr), entry).trigger();
    };

    // A change to a preset becomes a profile.
    IPluginInterface& gate = effectRow(*dialog, "Noise Gate").plugin();
    gate.setCurrentAudioConfig(1);
    gate.slotUpdateUi();
    find<QSlider>(*dialog, "VgThresholdSlider").setValue(-50);
    EXPECT_EQ(storedOf(source, "NoiseGate/0001").get("VgThreshold", 0), -35);
    EXPECT_EQ(storedOf(source, "NoiseGate/0003").get("VgThreshold", 0), -50);
    EXPECT_EQ(storedOf(source, "VoiceEffect/0003").get("Amplify", 0), 50);

    effectRow(*dialog, "Voice Profile").setChecked(true);
    auto& add = find<QPushButton>(*dialog, "addBtn");
    EXPECT_FALSE(add.isEnabled()) << "the plug-ins would not use the new profile";
    emit add.clicked();
    click(waitForDialog("Voice Profile Name"), "btnRed");
    ASSERT_EQ(tiles().keys(), (QStringList{"Custom", "Custom2", "Man", "ManCustom1", "Woman"}));
    screenshot(*dialog, "effect-dialog-profiles");

    choose("Custom2", "actionRename");
    QWidget& question = waitForDialog("Voice Profile Name");
    const QString field = question.findChild<QLineEdit*>()->objectName();
    type(question, field, "Woman");
    EXPECT_FALSE(find(question, "btnRed").isEnabled());
    type(question, field, "Evening show");
    click(question, "btnRed");
    choose("ManCustom1", "actionDelete");
    click(waitForDialog("Delete Profile"), "btnRed");
    click(*dialog, "btnOk");

    app.reload();
    require([&] { return isOpen(source); }, "the microphone");
    dialog = &open(source, "Noise Gate");
    effectRow(*dialog, "Voice Profile").setChecked(true);
    EXPECT_EQ(tiles().keys(), (QStringList{"Custom", "Evening show", "Man", "Woman"}));
    EXPECT_EQ(storedOf(source, "NoiseGate").children(), (QStringList{"0000", "0001", "0002", "0004"}));
    click(*dialog, "btnOk");

    // Gaps are filled only after the highest number.
    const VoiceProfileStore store(source.settings().getSetting());
    EXPECT_EQ(store.nextProfileNumber(), 5);
    store.writeProfile(9999, {"Last", VoiceProfileStore::Neutral});
    EXPECT_EQ(store.nextProfileNumber(), 3);
    cameras.unplug("4");
}

} // namespace
