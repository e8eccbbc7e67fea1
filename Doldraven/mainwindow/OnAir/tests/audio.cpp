// Audio from the device to the file, driven through the rows and dialogs of the real window.
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Manager/Editors/AudioEditor.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/UiController/Audio/WidgetAudioItem.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "tests/harness/camera.h"
#include "tests/harness/rtmp.h"
#include "tests/harness/sound.h"
#include "tests/harness/tone.h"
#include "ui/Texts.h"
#include "ui/widgets/WidgetColorVolUnitItem.h"
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QSignalSpy>
#include <QSlider>
#include <gst/gst.h>
#include <qvxsdk/Source/Controller/QvxSourceController.h>
#include <set>

using namespace journey;
using namespace uitest;
using vc::harness::Media;
using vc::harness::outputOf;
using vc::harness::Sound;

namespace {

CSceneManager& scenes()
{
    return *CSceneManager::singleton();
}

// GStreamer cannot create this element for as long as the object exists.
class WithoutElement {
public:
    explicit WithoutElement(const char* name)
        : m_feature(gst_registry_lookup_feature(gst_registry_get(), name))
    {
        gst_registry_remove_feature(gst_registry_get(), m_feature);
    }
    ~WithoutElement()
    {
        gst_registry_add_feature(gst_registry_get(), m_feature);
        gst_object_unref(m_feature);
    }
    Q_DISABLE_COPY_MOVE(WithoutElement)

private:
    GstPluginFeature* const m_feature;
};

class Audio : public testing::Test {
protected:
    static void SetUpTestSuite() { vc::harness::Cameras().unplug("2"); }

    void TearDown() override
    {
        app.reset();
        for (const std::string& port : ports) cameras.unplug(port);
        for (const std::string& endpoint : endpoints) sound.unplug(endpoint);
        require(
            [] {
                return DeviceManager::singleton()->getAudioDeviceList().size() == 1 &&
                       DeviceManager::singleton()->getAllVideoDeviceList().isEmpty();
            },
            "the devices to go");
    }

    void plug(const std::string& port, const std::string& description)
    {
        cameras.plug("port=" + port + ",serial=S" + port + "," + description);
        ports.insert(port);
    }
    QString plugMicrophone(const std::string& name)
    {
        sound.plugMicrophone(name, name);
        endpoints.insert(name);
        return idOf(QString::fromStdString(name));
    }

    WidgetAudioItem& row(const QString& name) const
    {
        WidgetAudioItem* found = nullptr;
        require(
            [&] {
                for (auto* row : app->window().findChildren<WidgetAudioItem*>())
                    if (row->isVisible() && row->source().name() == name) found = row;
                return found != nullptr;
            },
            qPrintable("the row " + name));
        return *found;
    }

    // The meter is linear from -60 to 0 dB RMS.
    testing::AssertionResult meterShows(const QString& name, double peakDb) const
    {
        const auto shown = [&] {
            return find<WidgetColorVolUnitItem>(row(name), "levelMeter").level() * 0.6 - 57;
        };
        if (waitFor([&] { return std::abs(shown() - peakDb) < 1; })) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "the meter shows " << shown() << " dB";
    }

    // Whether the tone comes to be heard, or to be silent, on the default output.
    bool isMonitored(bool expected) const
    {
        return waitFor([&] { return (sound.level("speaker.monitor", toneHz, 0.1) > -30) == expected; });
    }

    void chooseInMenu(const QString& name, const char* action) const
    {
        click(row(name), "btnSoundMenu");
        QMenu* const menu = row(name).findChildren<QMenu*>().last();
        menu->close();
        find<QAction>(*menu, action).trigger();
    }

    QWidget& edit(const QString& name) const
    {
        chooseInMenu(name, "actionEdit");
        return waitForDialog("Monitor Output");
    }

    static void chooseDevice(QWidget& dialog, const QString& name)
    {
        auto& devices = find<QComboBox>(dialog, "cbbAudioDeviceList");
        require([&] { return devices.isEnabled() && devices.findText(name) >= 0; }, qPrintable(name));
        devices.setCurrentText(name);
        emit devices.activated(devices.currentIndex());
    }

    // Returns what the dialog said about it.
    QString addByClicks(const QString& name) const
    {
        click(app->window(), "btnAddSound");
        QWidget& dialog = waitForDialog("DialogAddAudioSourceWindow");
        auto& list = find<QListWidget>(dialog, "listAudioDevices");
        EXPECT_TRUE(list.findItems("Test Microphone", Qt::MatchExactly).isEmpty()) << "it is in every scene";
        EXPECT_TRUE(list.findItems("Not To Use", Qt::MatchContains).isEmpty());
        require([&] { return !list.findItems(name, Qt::MatchExactly).isEmpty(); }, qPrintable(name));
        clickRow(dialog, "listAudioDevices", list.row(list.findItems(name, Qt::MatchExactly).first()));
        screenshot(dialog, "add-sound");
        const QString hint = find<QLabel>(dialog, "labelHint").text();
        click(dialog, "btnOk");
        require([&] { return row(name).source().record()->nSourceId >= 0; }, "the device to open");
        return hint;
    }

    // The new scene is on air afterwards.
    void addScene() const
    {
        const QString before = app->scene().graphId();
        click(app->window(), "btnAddScene");
        require([&] { return app->scene().graphId() != before; }, "the new scene");
    }

    void removeGreenScreen() const
    {
        using namespace QVXSDK::Source;
        const int camera = app->scene().videoSources().first().nSourceId;
        const auto* const source = dynamic_cast<const Controller::QvxVideoSourceController*>(
            app->scene().getSourceController(camera));
        Processor::Video::QvxVideoChromaKeyBGRMProcessor key;
        std::tie(key.minHue, key.maxHue, key.minSaturation) = std::tuple(0.25f, 0.4f, 0.3f);
        const std::filesystem::path wall = folder / "wall.png";
        QImage picture(1280, 720, QImage::Format_RGB32);
        picture.fill(0x2f9e44);
        ASSERT_TRUE(picture.save(wall.c_str()));
        key.originBackground1Path.setString(wall.u16string().c_str());
        key.originBackground2Path = key.originBackground1Path;
        Processor::QvxVideoProcessorParam effects;
        ASSERT_TRUE(source);
        ASSERT_EQ(effects.enableProcessor(key), QVXSDK::SUCCESS);
        ASSERT_EQ(source->setVideoProcessorParam(effects), QVXSDK::SUCCESS);
        letRun(1s);
    }

    Media record(std::chrono::milliseconds time) const
    {
        startRecording(*app);
        letRun(time);
        stopRecording(*app);
        return Media(app->recordings().last().toStdString());
    }
    // In dB, of all that is heard. A device that was just opened drops its backlog, and a tone whose phase
    // jumps in the middle of a recording looks fainter than it is.
    double recordedLevel() const { return record(1s).level(); }

    Sound sound{Sound::around};
    vc::harness::Cameras cameras;
    vc::harness::Folder folder;
    std::set<std::string> ports, endpoints;
    std::optional<RunningApp> app;
};

// Also when a green screen is removed, which takes time.
TEST_F(Audio, AFlashAndItsBeepAreRecordedTogether)
{
    const Sound::Beeps beeps(sound, "Beeper");
    outputOf({"pactl", "set-default-source", "Beeper"});
    plug("2", "flash=1,formats=YUY2:1280x720@" + std::to_string(fps));
    app.emplace(chooseFormat);
    outputOf({"pactl", "set-default-source", "microphone"});
    require([&] { return find<WidgetColorVolUnitItem>(row("Beeper"), "levelMeter").level() > 50; }, "a beep");
    require([&] { return cameras.state("2").streaming; }, "the first camera");
    // Somebody in front of the screen. A picture without any screen takes too long to key at 60 fps.
    cameras.film("2", 1280, 720,
                 {"-f", "lavfi", "-i", "color=0x2f9e44:s=1280x720,drawbox=470:200:330:520:0xc08060:fill"});
    letRun(2s);
    for (const bool isKeyed : {false, true}) {
        SCOPED_TRACE(isKeyed);
        if (isKeyed) removeGreenScreen();
        const Media media = record(longForm ? 20s : 2s);
        const std::vector<std::uint32_t> colours = frameColours(app->recordings().last());
        const std::vector<double> flashes = onsets(
            colours.size(), 1, [&](std::size_t i) { return vc::harness::near(colours[i], 0xFFFFFF); },
            [&](std::size_t i) { return media.video().times.at(i); });
        const std::vector<float> samples = media.samples();
        const double rate = media.audio().rate, start = std::max(0.0, media.audio().times.front());
        const std::vector<double> heard = onsets(
            samples.size(), std::size_t(rate / 100), [&](std::size_t i) { return samples[i] > 0.1f; },
            [&](std::size_t i) { return start + double(i) / rate; });
        ASSERT_FALSE(flashes.empty());
        ASSERT_FALSE(heard.empty());
        for (const double flash : flashes) {
            const double beep =
                std::ranges::min(heard, {}, [&](double time) { return std::abs(time - flash); });
            std::printf("flash at %.3f s, beep %+.1f ms later\n", flash, 1000 * (beep - flash));
            if (longForm && flash > 0.1 && flash < media.video().duration - 0.1) {
                // The camera and the canvas each round by half a frame.
                EXPECT_NEAR(beep, flash, 1.0 / fps);
            }
        }
    }
    app.reset();
}

TEST_F(Audio, SliderMuteAndANewDefaultSpeakerAreHeardInTheRecording)
{
    const MicrophoneTone voice;
    sound.plugSpeaker("headphones", "Headphones");
    endpoints.insert("headphones");
    const auto music = sound.play("headphones", 3000, -20);
    app.emplace(chooseFormat);
    ASSERT_TRUE(meterShows("Test Microphone", toneDb));
    EXPECT_EQ(scenes().getDefaultMicGraph()->audioSources().size(), 1) << "other programs are on air unasked";
    addByClicks("Default Audio Output");
    find<QSlider>(row("Test Microphone"), "sliderVolume").setValue(50);
    ASSERT_TRUE(meterShows("Test Microphone", toneDb - 20));

    startRecording(*app);
    letRun(1s);
    click(row("Test Microphone"), "cbMute");
    outputOf({"pactl", "set-default-sink", "headphones"});
    EXPECT_TRUE(meterShows("Default Audio Output", -20));
    letRun(1500ms);
    stopRecording(*app);
    outputOf({"pactl", "set-default-sink", "speaker"});

    // The mute marks the moment of the switch.
    const Media media(app->recordings().last().toStdString());
    const std::vector<float> samples = media.samples();
    const std::size_t step = media.audio().rate / 50;
    std::vector<double> voiceDb, musicDb;
    for (std::size_t at = 0; at + step <= samples.size(); at += step) {
        voiceDb.push_back(
            vc::harness::toneLevel(std::span(samples).subspan(at, step), toneHz, media.audio().rate));
        musicDb.push_back(
            vc::harness::toneLevel(std::span(samples).subspan(at, step), 3000, media.audio().rate));
    }
    EXPECT_NEAR(std::ranges::max(voiceDb), toneDb - 20, 0.5);
    EXPECT_NEAR(std::ranges::max(musicDb), -20, 0.5);
    const auto muted =
        std::find_if(voiceDb.rbegin(), voiceDb.rend(), [](double db) { return db > -40; }).base();
    const auto followed = std::ranges::find_if(musicDb, [](double db) { return db > -26; });
    EXPECT_GT(voiceDb.end() - muted, 25) << "the microphone is not muted";
    const double delay = double((followed - musicDb.begin()) - (muted - voiceDb.begin())) / 50;
    std::printf("the new speaker is in the recording after %.2f s\n", delay);
    if (longForm) {
        EXPECT_LT(delay, 1);
    }
}

TEST_F(Audio, ScenesHaveSourcesOfTheirOwnThatAreMonitoredOnlyWhileEdited)
{
    app.emplace();
    const QString first = app->scene().graphId(), guitar = plugMicrophone("Guitar");
    plugMicrophone("Piano");
    const auto tone = sound.play("Guitar-feed", toneHz, toneDb);
    addByClicks("Piano");
    addByClicks("Guitar");
    chooseInMenu("Guitar", "actionUp");
    ASSERT_TRUE(isMonitored(false));
    QWidget& dialog = edit("Guitar");
    {
        const WithoutElement output("pulsesink"); // the first attempt to play fails
        click(dialog, "cbMonitor_2");
        SdkGraph::waitForAll();
    }
    EXPECT_TRUE(isMonitored(true));
    screenshot(dialog, "microphone-settings");
    click(dialog, "btnFinish_2");
    chooseInMenu("Guitar", "actionRename");
    QWidget& question = waitForDialog("Rename");
    type(question, question.findChild<QLineEdit*>()->objectName(), "Test Microphone");
    click(question, "btnRed");

    // Of inputs with one name, remote control means the edited scene's first one.
    const AudioEditor piano{first, idOf("Piano")};
    ASSERT_TRUE(piano.rename("Test Microphone"));
    QString deviceId, graphId;
    EXPECT_TRUE(scenes().findAudioDeviceByNameForWebSocket("Test Microphone", deviceId, graphId));
    EXPECT_EQ(deviceId, guitar);
    ASSERT_TRUE(piano.rename({}));
    addScene();
    EXPECT_TRUE(isMonitored(false));
    EXPECT_TRUE(scenes().findAudioDeviceByNameForWebSocket("Test Microphone", deviceId, graphId));
    EXPECT_EQ(graphId, GraphId::DefaultAudio);

    GlobalSettingController::getInstance()->setCurrentScene(
        GlobalSettingController::getInstance()->getCurrentProfile(), first);
    app->reload();
    EXPECT_TRUE(isMonitored(true));
    EXPECT_EQ(AudioEditor::sourcesOf(first), (QList<AudioEditor>{{first, guitar}, {first, idOf("Piano")}}));
    chooseInMenu("Piano", "actionDelete");
    click(waitForDialog("Delete Source"), "btnRed");
    app->reload();
    EXPECT_EQ(AudioEditor::sourcesOf(first).size(), 1);
}

TEST_F(Audio, WhatTheAudienceHearsStaysInReachWhileAnotherSceneIsEdited)
{
    app.emplace();
    plugMicrophone("Guest");
    addByClicks("Guest");
    const AudioEditor guest{app->scene().graphId(), idOf("Guest")};
    click(app->window(), "cbModeSwitch");
    waitForDialog("DialogInstructions").close();
    click(app->window(), "btnAddScene");
    require([&] { return app->find("labelProgramSounds").isVisible(); }, "the sounds of the scene on air");
    screenshot(app->window(), "audio-director");
    EXPECT_EQ(row("Guest").source(), guest);
    click(row("Guest"), "cbMute");
    EXPECT_TRUE(guest.settings().getAudioMute());

    click(app->window(), "cbDirectorSwitching");
    EXPECT_TRUE(waitFor([&] { return app->find("labelSceneSounds").isVisible(); }));
    click(app->window(), "cbModeSwitch");
    EXPECT_TRUE(waitFor([&] { return !app->find("labelProgramSounds").isVisible(); }));
}

// The default output plays what is monitored, and the computer's sound captures that.
TEST_F(Audio, AnEditedSceneIsHeardUnlessTheComputersSoundIsOnAir)
{
    app.emplace();
    const AudioEditor speaker{app->scene().graphId(), DefaultSpeakerId};
    plugMicrophone("Guest");
    const auto tone = sound.play("Guest-feed", toneHz, toneDb);
    click(app->window(), "cbModeSwitch");
    waitForDialog("DialogInstructions").close();
    click(app->window(), "btnAddScene");
    require([&] { return app->find("labelProgramSounds").isVisible(); }, "the edited scene");
    addByClicks("Guest");
    ASSERT_TRUE(row("Guest").source().setMonitor(true));
    EXPECT_TRUE(isMonitored(true));
    ASSERT_TRUE(speaker.add(GRAPH_SOURCE_DESKTOP_AUDIO));
    EXPECT_TRUE(isMonitored(false));
    ASSERT_TRUE(speaker.remove());
    EXPECT_TRUE(isMonitored(true));

    QWidget& dialog = edit("Guest");
    EXPECT_FALSE(visibleText(dialog).contains("hear an echo"));
    click(dialog, "btnFinish_2");
    EXPECT_TRUE(addByClicks("Default Audio Output").contains("hear an echo"));
    EXPECT_TRUE(isMonitored(true)) << "only the edited scene has the computer's sound";
    EXPECT_TRUE(visibleText(edit("Guest")).contains("hear an echo"));
}

TEST_F(Audio, AMicrophoneIsMutedInOneSceneAndLiveInAnother)
{
    app.emplace(chooseFormat);
    const QString device = plugMicrophone("Guest");
    const auto tone = sound.play("Guest-feed", toneHz, toneDb);
    addByClicks("Guest");
    const AudioEditor pause{app->scene().graphId(), device};
    click(row("Guest"), "cbMute");
    addScene();
    addByClicks("Guest");
    const AudioEditor talk{app->scene().graphId(), device};
    EXPECT_NEAR(recordedLevel(), toneDb, 0.5);
    ASSERT_TRUE(talk.setMute(true));
    click(row("Guest"), "cbMute");
    EXPECT_FALSE(talk.settings().getAudioMute());
    ASSERT_TRUE(scenes().setCurrentGraph(pause.graphId));
    EXPECT_LT(record(1s).level(toneHz), -60);
    screenshot(app->window(), "audio-pause");
}

// Another mode can have made it the main microphone, or it stands in for a missing one.
TEST_F(Audio, AMicrophoneThatComesIntoAllScenesIsHeardOnceAndStaysMuted)
{
    app.emplace(chooseFormat);
    const QString guest = plugMicrophone("Guest");
    const auto tone = sound.play("Guest-feed", toneHz, toneDb);
    addByClicks("Guest");
    CGraphManager& inAllScenes = *scenes().getDefaultMicGraph();
    const auto replace = [&](const QString& oldId, const QString& newId) {
        ASSERT_TRUE(inAllScenes.replaceAudioDevice(oldId, newId));
        require([&] { return inAllScenes.audioSources().keys() == QStringList{newId}; }, "the replacement");
    };
    const QString main = idOf("Test Microphone");
    replace(main, guest);
    EXPECT_TRUE(waitFor([&] { return visibleText(app->window()).contains("Guest (see above)"); }));
    EXPECT_NEAR(recordedLevel(), toneDb, 0.5);
    screenshot(app->window(), "audio-double");
    const AudioEditor inScene{app->scene().graphId(), guest};
    for (auto* each : app->window().findChildren<WidgetAudioItem*>())
        if (each->source() == inScene) click(*each, "cbMute");
    EXPECT_LT(record(1s).level(toneHz), -60) << "the scene has it muted";
    addScene();
    EXPECT_NEAR(recordedLevel(), toneDb, 0.5) << "the other scene does not";
    ASSERT_TRUE(scenes().setCurrentGraph(inScene.graphId));
    ASSERT_TRUE(inScene.setMute(false));
    ASSERT_TRUE((AudioEditor{GraphId::DefaultAudio, guest}.setMute(true)));
    replace(guest, main);
    EXPECT_LT(record(1s).level(toneHz), -60) << "it went live by itself";
}

TEST_F(Audio, ASpeakerThatBecomesTheDefaultOutputIsHeardOnce)
{
    sound.plugSpeaker("headphones", "Headphones");
    endpoints.insert("headphones");
    app.emplace(chooseFormat);
    scenes().getDefaultMicGraph()->addDefaultAduioSpeakerToGraph(); // as older settings have it
    addByClicks("Headphones");
    const auto music = sound.play("headphones", toneHz, -20);
    outputOf({"pactl", "set-default-sink", "headphones"});
    EXPECT_TRUE(waitFor([&] { return visibleText(app->window()).contains("Headphones (see above)"); }));
    EXPECT_TRUE(meterShows("Default Audio Output", -20));
    EXPECT_NEAR(recordedLevel(), -20, 0.5);
    outputOf({"pactl", "set-default-sink", "speaker"});
    EXPECT_TRUE(waitFor([&] { return !visibleText(app->window()).contains("(see above)"); }));
    // The sound follows a moment after the row. Twice the sound would be 6 dB more.
    EXPECT_NEAR(record(2s).level(toneHz, 1), -20, 2);

    outputOf({"pactl", "set-default-sink", "headphones"});
    EXPECT_TRUE(waitFor([&] { return visibleText(app->window()).contains("Headphones (see above)"); }));
    click(row("Default Audio Output"), "cbMute");
    EXPECT_LT(record(1s).level(toneHz), -60);
    outputOf({"pactl", "set-default-sink", "speaker"});
}

TEST_F(Audio, AMicrophoneThatIsLostOnAirIsNamedUntilItIsBack)
{
    app.emplace();
    plugMicrophone("Guest");
    addByClicks("Guest");
    const auto isNamed = [] {
        return std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* window) {
            return window->isVisible() && visibleText(*window).contains("Disconnected: Guest\n");
        });
    };
    startRecording(*app);
    sound.unplug("Guest");
    screenshot(waitForDialog("Disconnected: Guest"), "microphone-lost");
    plugMicrophone("Guest");
    EXPECT_TRUE(waitFor([&] { return !isNamed(); }));

    // A loose plug: the second notice does not wait until the first one is deleted.
    const auto change = [](bool insert) {
        emit DeviceManager::singleton()->deviceChange(insert, QVXSDK::Device::DEVICE_TYPE_AUDIO_SOURCE,
                                                      idOf("Guest"), false);
    };
    for (const bool insert : {false, true, false}) change(insert);
    EXPECT_TRUE(isNamed());
    ASSERT_TRUE((AudioEditor{app->scene().graphId(), idOf("Guest")}.remove()));
    EXPECT_TRUE(waitFor([&] { return !isNamed(); })) << "the scene no longer has it";
    addByClicks("Guest");
    change(false);
    EXPECT_TRUE(isNamed());
    stopRecording(*app);
    sound.unplug("Guest");
    endpoints.erase("Guest");
    require([&] { return row("Guest").source().record()->bBuildFail; }, "the end of the microphone");
    EXPECT_FALSE(isNamed()) << "off air";
    startRecording(*app);
    EXPECT_TRUE(waitFor(isNamed)) << "the next recording lacks it, too";
    stopRecording(*app);

    const QString sceneId = app->scene().graphId();
    addScene();
    startRecording(*app);
    EXPECT_FALSE(isNamed());
    ASSERT_TRUE(app->window().setCurrentSceneBySceneId(sceneId));
    EXPECT_TRUE(waitFor(isNamed)) << "its scene is on air now";
    click(waitForDialog("Disconnected: Guest"), "btnCancel");
    const QStringList sceneIds = app->sceneIds();
    for (const QString& id : {sceneIds.last(), sceneId}) {
        ASSERT_TRUE(app->window().setCurrentSceneBySceneId(id));
        EXPECT_FALSE(isNamed()) << "the user knows";
    }
    stopRecording(*app);
    startRecording(*app);
    EXPECT_TRUE(waitFor(isNamed)) << "in the next show";
    stopRecording(*app);
}

TEST_F(Audio, TheMicrophoneThatTakesThePlaceOfAMissingOneIsNamed)
{
    app.emplace();
    CGraphManager& inAllScenes = *scenes().getDefaultMicGraph();
    ASSERT_TRUE(inAllScenes.replaceAudioDevice(idOf("Test Microphone"), plugMicrophone("Headset")));
    row("Headset");
    sound.unplug("Headset");
    endpoints.erase("Headset");
    require([&] { return row("Headset").source().record()->bBuildFail; }, "the end of the microphone");
    app->reload();
    QWidget& box = waitForDialog("\"Headset\" is not connected. \"Test Microphone\" takes its place.");
    screenshot(box, "microphone-replaced");
    click(box, "btnCancel");
}

TEST_F(Audio, TheDialogChangesTheDeviceOnlyWhenAskedAndWhenTheNewOneWorks)
{
    app.emplace();
    const QString headset = plugMicrophone("Headset");
    addByClicks("Headset");
    QWidget& dialog = edit("Test Microphone");
    auto& devices = find<QComboBox>(dialog, "cbbAudioDeviceList");
    chooseDevice(dialog, "Headset");
    click(waitForDialog("already a source"), "btnCancel");
    EXPECT_EQ(devices.currentText(), "Test Microphone");
    find<QSlider>(dialog, "micVolumeSlider").setValue(50);
    click(dialog, "btnMuteIcon");
    const QString first = devices.itemText(0);
    chooseDevice(dialog, "Headset");
    click(waitForDialog("already a source"), "btnRed");
    require([&] { return app->scene().audioSources().isEmpty() && devices.isEnabled(); }, "the replacement");
    EXPECT_EQ(devices.itemText(0), first);
    EXPECT_TRUE(find<QAbstractButton>(dialog, "btnMuteIcon").isChecked()) << "a muted source stays muted";
    EXPECT_EQ(find<QSlider>(dialog, "micVolumeSlider").value(), 100);
    click(dialog, "btnMuteIcon");
    find<QSlider>(dialog, "micVolumeSlider").setValue(8);
    EXPECT_EQ(find<QLabel>(dialog, "micValue").text(), "-49 dB");
    EXPECT_EQ(find<QSlider>(row("Headset"), "sliderVolume").value(), 8);

    sound.unplug("Headset");
    require([&] { return devices.currentText() == "Headset (disconnected)"; }, "the unplugged device");
    devices.addItem("Ghost", "ghost");
    chooseDevice(dialog, "Ghost");
    require([&] { return visibleText(dialog).contains("could not be opened"); }, "the error");
    screenshot(dialog, "microphone-disconnected");
    screenshot(app->window(), "microphone-unavailable");
    click(dialog, "btnFinish_2");
    EXPECT_EQ(GlobalSettingController::getInstance()->getDefaultAudioGraphMicId(), headset);
    plugMicrophone("Headset");
    const auto tone = sound.play("Headset-feed", toneHz, 0);
    EXPECT_TRUE(meterShows("Headset", -49));

    CGraphManager& inAllScenes = *scenes().getDefaultMicGraph();
    ASSERT_TRUE(inAllScenes.addDefaultAduioSpeakerToGraph()); // as older settings have it
    QWidget& speaker = edit("Default Audio Output");
    chooseDevice(speaker, "Feed of Headset");
    EXPECT_TRUE(meterShows("Feed of Headset", 0));
    app->reload();
    EXPECT_TRUE(meterShows("Feed of Headset", 0));
    EXPECT_EQ(scenes().getDefaultMicGraph()->audioSources().size(), 2);
    EXPECT_TRUE(scenes().hasUnusedAudioSinkDevice());
    chooseInMenu("Feed of Headset", "actionDelete");
    click(waitForDialog("Delete Source"), "btnRed");
    app->reload();
    EXPECT_EQ(scenes().getDefaultMicGraph()->audioSources().keys(), QStringList{headset});
}

TEST_F(Audio, TheUq195ThatIsBeingEditedIsControlledAndReportsNoise)
{
    app.emplace();
    plug("4", "product=c195,name=Other 195");
    plug("5", "product=c195,name=My 195");
    cameras.command("value 5 shield 01");
    cameras.command("value 5 pattern 01");
    const auto fan = sound.play("port5-feed", 100, -30);
    QSignalSpy noise(&scenes(), &CSceneManager::showNoiseDetectMsgEvent);
    addByClicks("My 195");

    cameras.command("fail 5 2 1"); // the first read of the shield
    QWidget& dialog = edit("My 195");
    auto& shield = find<QCheckBox>(dialog, "cbAgc_2");
    require([&] { return shield.isEnabled(); }, "the shield's state");
    EXPECT_TRUE(shield.isChecked());
    EXPECT_TRUE(visibleText(dialog).contains("Omnidirectional"));
    EXPECT_EQ(cameras.transcript("5").find("00 01 07"), std::string::npos) << "it wrote without being asked";
    screenshot(dialog, "uq195-settings");
    click(shield);
    cameras.command("value 5 pattern 00");
    EXPECT_TRUE(waitFor([&] { return cameras.command("value 5 shield") == "00"; }));
    EXPECT_TRUE(waitFor([&] { return visibleText(dialog).contains("Cardioid"); }));
    cameras.command("fail 5 0 1000");
    click(shield);
    EXPECT_TRUE(
        waitFor([&] { return !shield.isChecked() && visibleText(dialog).contains("did not accept"); }));
    EXPECT_EQ(cameras.transcript("4"), "");

    require([&] { return !noise.isEmpty(); }, "the noise notice");
    EXPECT_EQ(noise.first(), (QVariantList{idOf("My 195"), app->scene().graphId()}));

    // Noise suppression delays the audio, so the mixer waits longer while any source has it.
    const auto mixerLatency = [&] {
        QVXSDK::Graph::Mixer::QvxAudioMixerParam mixer;
        EXPECT_EQ(app->scene().sdkGraph()->api().getAudioMixerInfo(mixer), QVXSDK::SUCCESS);
        return mixer.mLatency;
    };
    const QString graphId = app->scene().graphId(), other = idOf("Other 195");
    ASSERT_TRUE(app->scene().addAudioDeviceToGraph(other));
    require([&] { return row("Other 195").source().record()->nSourceId >= 0; }, "the other microphone");
    for (const QString& id : {other, idOf("My 195")})
        scenes().setAudioDeviceNoiseRemoval(false, graphId, id, true);
    scenes().setAudioDeviceNoiseRemoval(false, graphId, idOf("My 195"), false);
    EXPECT_EQ(mixerLatency(), 30);
    ASSERT_TRUE((AudioEditor{graphId, other}.remove()));
    EXPECT_EQ(mixerLatency(), 20);
}

TEST_F(Audio, ADolbyCardIsDecodedOpenedOnceAndSurvivesReplugging)
{
    const std::string card = "model=18,name=Box,formats=YUY2:640x360@30";
    app.emplace();
    plug("6", card + ",bitstream=1");
    const QString id = idOf("Box"), first = app->scene().graphId();
    idOf("Not To Use (Box)");
    app->scene().addAudioDeviceToGraph(id);
    Sound::encodeAc3(folder / "film.ac3", toneHz, 60);
    auto player = sound.playAc3("port6-bitstream-feed", folder / "film.ac3");
    EXPECT_TRUE(meterShows("Box", -12));

    addScene();
    addByClicks("Box");
    EXPECT_TRUE(row("Box").source().record()->bIsCopySource);
    find<QSlider>(row("Box"), "sliderVolume").setValue(75);
    EXPECT_TRUE(meterShows("Box", -21));
    EXPECT_EQ((AudioEditor{first, id}.settings().getAudioLevel()), 75);
    const Media media = record(1500ms);
    EXPECT_GT(media.level(toneHz), -45);

    ASSERT_TRUE((AudioEditor{first, id}.remove()));
    require([&] { return !row("Box").source().record()->bIsCopySource; }, "the copy to take over");
    letRun(600ms); // the meter forgets the old source
    EXPECT_TRUE(meterShows("Box", -21));

    player.stop();
    cameras.unplug("6");
    require([&] { return row("Box").source().record()->bBuildFail; }, "the source to fail");
    plug("6", card + ",bitstream=1");
    player = sound.playAc3("port6-bitstream-feed", folder / "film.ac3");
    letRun(600ms);
    EXPECT_TRUE(meterShows("Box", -21));

    // It returns with Dolby switched off, so the bitstream endpoint never arrives.
    player.stop();
    cameras.unplug("6");
    require([&] { return row("Box").source().record()->bBuildFail; }, "the source to fail");
    plug("6", card);
    const auto tone = sound.play("port6-feed", toneHz, -6);
    EXPECT_TRUE(meterShows("Box", -15));
    EXPECT_EQ(app->scene().audioSources().size(), 1);
}

TEST_F(Audio, ACardsAudioDependsOnItsVideoAndOnADecoder)
{
    app.emplace();
    DeviceManager* const devices = DeviceManager::singleton();
    QSignalSpy announced(devices, &DeviceManager::deviceChange_AfterDeviceControllerInit);
    plug("6", "model=23,away=300,name=Box,formats=YUY2:640x360@30,bitstream=1");
    require([&] { return !app->scene().videoSources().isEmpty(); }, "the card in the empty profile");
    const QString video = app->scene().videoSources().firstKey();
    const auto isVideoAnnounced = [&] {
        return std::ranges::any_of(announced, [&](const QVariantList& call) { return call[2] == video; });
    };
    QSize size, rate;
    require(
        [&] {
            return isVideoAnnounced() && scenes().getOutputGraphVrrDeviceResolutionFps(video, size, rate);
        },
        "the card's video");
    const QString id = idOf("Box"), bitstream = idOf("Not To Use (Box)"), graphId = app->scene().graphId();
    AudioEditor{graphId, id}.remove();

    // While the card records by itself, that recording has its audio.
    const auto isOffered = [&] {
        const auto choices = AudioEditor::unusedDevices(graphId, GRAPH_SOURCE_AUDIO_DEVICE);
        return std::ranges::count(choices, id, &AudioRules::Choice::deviceId) == 1;
    };
    for (const bool recording : {true, false}) {
        ASSERT_EQ(switchSourceRecording(video, recording), 0);
        EXPECT_EQ(isOffered(), !recording);
        if (recording) letRun(300ms);
    }

    // After a switch of the card's mode, its video is released when its audio has opened.
    const WithoutElement decoder("avdec_ac3");
    const QString container = devices->findAudioDevice(id)->strContainerId;
    devices->relinkVideoAfterAudio(video);
    ASSERT_EQ(devices->relinkVideoDeviceOf(container), video);
    announced.clear();
    ASSERT_TRUE(app->scene().addAudioDeviceToGraph(id));
    require([&] { return devices->relinkVideoDeviceOf(container).isEmpty(); }, "the video's release");
    EXPECT_TRUE(isVideoAnnounced());

    // Without a decoder PCM still works, and Dolby audio is reported.
    require([&] { return app->scene().audioSources().value(bitstream).bBuildFail; }, "the missing decoder");
    EXPECT_GE(row("Box").source().record()->nSourceId, 0);
    cameras.command("signal 6 640x360p30 dolby");
    waitForDialog("AC-3 decoder is not detected").close();
}

TEST_F(Audio, ASpeakersNewFormatIsNoticedAndCaptured)
{
    app.emplace();
    const auto plugAmplifier = [&](const std::string& format) {
        outputOf({"pactl", "load-module", "module-null-sink", "sink_name=amplifier", "norewinds=1", format,
                  "sink_properties=device.description=Amplifier"});
        endpoints.insert("amplifier");
        return idOf("Amplifier");
    };
    const auto sampleRate = [&] {
        const GraphAudioSourceInfo source = *row("Amplifier").source().record();
        return source.nSourceId >= 0 ? source.nSampleRate : 0;
    };
    ASSERT_TRUE(app->scene().addAudioSinkDeviceToGraph(plugAmplifier("rate=44100")));
    require([&] { return sampleRate() == 44100; }, "the amplifier");
    letRun(500ms); // the first format is only remembered

    // The server changes the format of an output that is at rest, here to that of the tone.
    outputOf({"pactl", "suspend-sink", "amplifier", "1"});
    auto tone = sound.play("amplifier", toneHz, toneDb);
    require(
        [&] {
            return outputOf({"pactl", "list", "sinks", "short"}).find("48000Hz\tSUSPENDED") !=
                   std::string::npos;
        },
        "the new format");
    outputOf({"pactl", "suspend-sink", "amplifier", "0"});
    EXPECT_TRUE(waitFor([&] { return sampleRate() == 48000; }));
    outputOf({"pactl", "set-sink-volume", "amplifier", "100%"});
    EXPECT_TRUE(meterShows("Amplifier", toneDb));

    // Another profile of a sound card replaces the output.
    tone.reset();
    sound.unplug("amplifier");
    plugAmplifier("channels=6");
    EXPECT_TRUE(waitFor([&] { return row("Amplifier").source().record()->nChannel == 6; }));
}

TEST_F(Audio, APciCardFollowsTheAudioFormatOfItsInput)
{
    app.emplace();
    plug("7", "model=22,name=Card,endpoint=0,formats=YUY2:640x360@30");
    sound.plugMicrophone("port7", "Card", cameras.microphone("7"), 8);
    endpoints.insert("port7");
    const auto tone = sound.play("port7-feed", toneHz, toneDb);
    EXPECT_TRUE(meterShows("Card", toneDb));
    EXPECT_TRUE(isMonitored(true)) << "a player does not hear the game";

    // Six channels at 44.1 kHz, from byte 28 of the driver's audio property.
    cameras.command("value 7 Device.1043 " + std::string(56, '0') + "06000000" + "44ac0000" + "00000000");
    EXPECT_TRUE(waitFor([&] {
        const GraphAudioSourceInfo source = *row("Card").source().record();
        return source.nSourceId >= 0 && source.nChannel == 8 && source.nSampleRate == 44100;
    }));
    EXPECT_GT(record(1s).level(toneHz), -40);
}

// In a recording in 5.1 and its stream in stereo, also while the scene changes.
TEST_F(Audio, EachSourceIsAtItsLevelOnItsSide)
{
    const struct Tone {
        int hz, side;       // the channel in 5.1
        double level;       // there
        double left, right; // in stereo
    } microphone[] = {{200, 0, -18, -18, -99}, {300, 1, -18, -99, -18}},
      music[] = {{400, 0, -20, -20, -99}, {500, 1, -20, -99, -20}},
      film[] = {{600, 0, -24, -24, -99}, {700, 1, -24, -99, -24}, {800, 2, -24, -30, -30},
                {60, 3, -24, -33, -33},  {900, 4, -24, -33, -99}, {1000, 5, -24, -99, -33}};
    const auto tones = [](std::span<const Tone> tones, double db, const std::string& layout) {
        std::string source = "aevalsrc='";
        for (const Tone& tone : tones)
            source += std::to_string(std::pow(10, db / 20)) + "*sin(" + std::to_string(tone.hz) + "*2*PI*t)|";
        source.back() = '\'';
        return std::vector<std::string>{
            "ffmpeg", "-v", "error", "-f", "lavfi", "-i", source + ":s=48000:c=" + layout};
    };
    const auto play = [&](std::vector<std::string> command, const std::string& sink) {
        command.insert(command.end(), {"-f", "pulse", "-device", sink, "tones"});
        return vc::harness::Process(command);
    };
    const std::string four = "channel_map=front-left,front-right,rear-left,rear-right";
    outputOf({"pactl", "load-module", "module-null-sink", "sink_name=interface-feed", "norewinds=1",
              "format=float32le", "rate=48000", "channels=4", four});
    outputOf({"pactl", "load-module", "module-remap-source", "source_name=interface",
              "master=interface-feed.monitor", "remix=no",
              "source_properties=\"device.class=sound device.description=Interface\""});
    sound.plugLateSpeaker("headphones", "Headphones");
    endpoints = {"interface", "headphones"};
    const auto speaks = play(tones(microphone, -18, "stereo"), "interface-feed");
    const auto plays = play(tones(music, -20, "stereo"), "headphones");
    auto encode = tones(film, -24, "5.1");
    encode.insert(encode.end(), {"-t", "120", "-b:a", "448k", "-dialnorm", "-31", folder / "film.ac3"});
    outputOf(encode);
    plug("6", "model=18,name=Box,formats=YUY2:640x360@30,bitstream=1");
    const auto player = sound.playAc3("port6-bitstream-feed", folder / "film.ac3");

    const vc::harness::RtmpServer server;
    app.emplace([&] {
        chooseFormat();
        auto* const settings = GlobalSettingController::getInstance();
        settings->setRecordAudioChannel(6);
        settings->setStreamProfileInfo2("show", CDN_RTMP, "show", QString::fromStdString(server.url()),
                                        "show", 800, "640x360", 30, "H.264");
    });
    const QString first = app->scene().graphId();
    const auto fill = [&] {
        for (const char* name : {"Interface", "Headphones", "Box"})
            if (!app->scene().audioSources().contains(idOf(name))) addByClicks(name);
        ASSERT_TRUE(row("Box").source().setMonitor(false));
    };
    fill();
    addScene();
    fill();
    letRun(1s);
    startRecording(*app);
    click(app->window(), "streamFuncBtn");
    click(waitForDialog(uiText("LAB_STREAM_SET")), "btnRed");
    require([&] { return server.recorded("show") > 100'000; }, "the stream");
    letRun(1s);
    ASSERT_TRUE(scenes().setCurrentGraph(first));
    letRun(2s);
    click(app->window(), "streamStopFuncBtn");
    waitUntilUsable(*app, "streamFuncBtn");
    stopRecording(*app);

    const Media recording(app->recordings().last().toStdString()), stream(server.recording("show"));
    const auto expect = [](const Media& media, int channel, int hz, double level) {
        // The median of short windows: a busy machine loses a few samples. Low tones: it stretches late sound
        // a little, and high ones would be looked for beside their frequency.
        const std::vector<float> samples = media.samples(0, channel);
        const std::size_t rate = media.audio().rate, window = rate / 10;
        std::vector<double> levels;
        for (std::size_t at = 0; at + window <= samples.size(); at += window)
            levels.push_back(vc::harness::toneLevel(std::span(samples).subspan(at, window), hz, rate));
        ASSERT_FALSE(levels.empty());
        std::ranges::nth_element(levels, levels.begin() + long(levels.size() / 2));
        const double heard = levels[levels.size() / 2];
        EXPECT_TRUE(level < -60 ? heard < -60 : std::abs(heard - level) < 1)
            << hz << " Hz on channel " << channel << " of " << media.audio().channels << ": " << heard;
    };
    ASSERT_EQ(recording.audio().channels, 6u);
    for (const std::span<const Tone> source : {std::span<const Tone>(microphone), {music}, {film}})
        for (const Tone& tone : source) {
            for (int channel = 0; channel < 6; ++channel)
                expect(recording, channel, tone.hz, channel == tone.side ? tone.level : -99);
            expect(stream, 0, tone.hz, tone.left);
            expect(stream, 1, tone.hz, tone.right);
        }
}

} // namespace
