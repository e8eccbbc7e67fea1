// The default audio graph: which devices it takes, their volume, and devices that come and go.
#include "Doldraven/Manager/Graph/GraphSettings.h"
#include "Studio.h"

namespace {

constexpr auto Microphone = GRAPH_SOURCE_AUDIO_DEVICE;
constexpr auto Speaker = GRAPH_SOURCE_DESKTOP_AUDIO;

class DefaultAudio : public Studio {
protected:
    static void pactl(const char* command, const char* device)
    {
        vc::harness::outputOf({"pactl", command, device});
    }

    static bool waitForMicrophones(int count)
    {
        return uitest::waitFor(
            [=] { return DeviceManager::singleton()->getAudioDeviceList().size() == count; });
    }
};

TEST_F(DefaultAudio, VolumeAndMuteAreHeardAndSurviveARestart)
{
    const auto voice = sound.play("microphone-feed", 440, -6);
    const auto music = sound.play("speaker", 1000, -12);
    ASSERT_EQ(start(), 0);
    EXPECT_EQ(scenes->getDefaultMicGraph()->audioSources().size(), 1);
    ASSERT_TRUE(scenes->getDefaultMicGraph()->addDefaultAduioSpeakerToGraph()); // as older settings have it
    ASSERT_TRUE(meterShows(Speaker, -12));
    ASSERT_TRUE(scenes->getDefaultMicGraph()->setAudioLevel(defaultAudio(Microphone).strDeviceId, 50));
    ASSERT_TRUE(scenes->getDefaultMicGraph()->setAudioMute(DefaultSpeakerId, true));
    EXPECT_TRUE(meterShows(Microphone, -26));

    ASSERT_EQ(start(), 0);
    loadScene("{a}", Red);
    scenes->setCurrentGraph("{a}");
    ASSERT_TRUE(meterShows(Microphone, -26));
    const QString path = folder.filePath("quiet.mp4");
    ASSERT_NO_FATAL_FAILURE(startRecording(path));
    QTest::qWait(1500);
    stopRecording();
    const vc::harness::Media media(path.toStdString());
    EXPECT_NEAR(toneLevel(media), -26, 1.5);
    EXPECT_LT(media.level(1000), -50);
}

TEST_F(DefaultAudio, SpeakerFollowsTheSystemDefaultWithItsVolume)
{
    start();
    scenes->getDefaultMicGraph()->addDefaultAduioSpeakerToGraph();
    scenes->getDefaultMicGraph()->setAudioLevel(DefaultSpeakerId, 75);
    sound.plugSpeaker("headphones", "Headphones");
    {
        const auto music = sound.play("headphones", 1000, -12);
        pactl("set-default-sink", "headphones");
        EXPECT_TRUE(meterShows(Speaker, -21));
    }
    pactl("set-default-sink", "speaker");
    sound.unplug("headphones");
    const auto music = sound.play("speaker", 1000, -20);
    EXPECT_TRUE(meterShows(Speaker, -29));
}

TEST_F(DefaultAudio, MicrophoneIsKeptAcrossUnplugAndReplacedWhenItIsMissingAtTheStart)
{
    sound.plugMicrophone("headset", "Headset");
    pactl("set-default-source", "headset");
    ASSERT_TRUE(uitest::waitFor([] {
        return std::ranges::any_of(DeviceManager::singleton()->getAudioDeviceList(), [](const auto& device) {
            return device.strName == "Headset" && device.bIsDefault;
        });
    }));
    ASSERT_EQ(start(), 0);
    ASSERT_TRUE(uitest::waitFor([&] { return defaultAudio(Microphone).nSourceId >= 0; }));
    EXPECT_EQ(defaultAudio(Microphone).strDeviceName, "Headset");

    sound.unplug("headset");
    ASSERT_TRUE(uitest::waitFor([&] { return defaultAudio(Microphone).bBuildFail; }));
    EXPECT_EQ(defaultAudio(Microphone).strDeviceName, "Headset");
    sound.plugMicrophone("headset", "Headset");
    {
        const auto voice = sound.play("headset-feed", 440, -18);
        EXPECT_TRUE(meterShows(Microphone, -18));
    }

    const QString headset = defaultAudio(Microphone).strDeviceId;
    ASSERT_TRUE(scenes->getDefaultMicGraph()->setAudioLevel(headset, 50));
    sound.unplug("headset");
    ASSERT_TRUE(waitForMicrophones(1));
    const auto voice = sound.play("microphone-feed", 440, -6);
    const QSignalSpy missing(SourceEvents::singleton(), &SourceEvents::defaultMicMissing);
    ASSERT_EQ(start(), 0);
    EXPECT_TRUE(meterShows(Microphone, -6)) << "it has the other one's level";
    const QString replacement = defaultAudio(Microphone).strDeviceId;
    EXPECT_EQ(settings->getDefaultAudioGraphMicId(), replacement);
    EXPECT_EQ(missing.size(), 1);

    sound.plugMicrophone("headset", "Headset");
    ASSERT_TRUE(waitForMicrophones(2));
    ASSERT_EQ(start(), 0);
    EXPECT_EQ(defaultAudio(Microphone).strDeviceId, replacement);
    EXPECT_EQ(missing.size(), 1);
    sound.unplug("headset");
    ASSERT_TRUE(waitForMicrophones(1));
}

TEST_F(DefaultAudio, WhatIsMutedDoesNotGoLiveWhenItReplacesAMissingMicrophone)
{
    const QString microphone = DeviceManager::singleton()->getAudioDeviceList().value(0).strId;
    const auto replaceMissing = [&](bool muted) {
        GraphSettings({}, GraphId::DefaultAudio).audio(microphone).removeSetting();
        DeviceSettingController& missing = GraphSettings({}, GraphId::DefaultAudio).audio("missing");
        missing.setSceneChildType(Microphone);
        missing.setAudioMute(muted);
        start();
        EXPECT_TRUE(uitest::waitFor([&] { return defaultAudio(Microphone).nSourceId >= 0; }));
        return GraphSettings({}, GraphId::DefaultAudio).audio(microphone).getAudioMute();
    };
    EXPECT_FALSE(replaceMissing(false));
    EXPECT_TRUE(replaceMissing(true));
}

TEST_F(DefaultAudio, AReplacementThatIsTakenBackCanBeTriedAgain)
{
    sound.plugMicrophone("headset", "Headset");
    ASSERT_TRUE(waitForMicrophones(2));
    ASSERT_EQ(start(), 0);
    CGraphManager& graph = *scenes->getDefaultMicGraph();
    const QString old = defaultAudio(Microphone).strDeviceId;
    QString headset;
    for (const AudioDeviceInfo& device : DeviceManager::singleton()->getAudioDeviceList())
        if (device.strId != old) headset = device.strId;

    QList<bool> results;
    const auto note = [&](bool success) { results << success; };
    ASSERT_TRUE(graph.replaceAudioDevice(old, headset, note));
    ASSERT_TRUE(graph.removeAudioDeviceFromGraph(headset, true));
    EXPECT_EQ(results, QList<bool>{false});
    ASSERT_TRUE(graph.replaceAudioDevice(old, headset, note));
    ASSERT_TRUE(uitest::waitFor([&] { return results.size() == 2; }));
    EXPECT_TRUE(results[1]);
    EXPECT_EQ(graph.audioSources().keys(), QStringList{headset});
    sound.unplug("headset");
    ASSERT_TRUE(waitForMicrophones(1));
}

TEST_F(DefaultAudio, FirstMicrophoneReplacesThePlaceholder)
{
    sound.unplug("microphone");
    ASSERT_TRUE(waitForMicrophones(0));
    EXPECT_EQ(start(), QVXSDK::DEVICE_NOT_FOUND);
    EXPECT_EQ(defaultAudio(Microphone).strDeviceId, NoDefaultMicId);

    QSignalSpy arrived(scenes, &CSceneManager::closeNeedInsertMicMsg);
    sound.plugMicrophone("microphone", "Microphone");
    const auto voice = sound.play("microphone-feed", 440, -12);
    EXPECT_TRUE(meterShows(Microphone, -12));
    EXPECT_EQ(arrived.size(), 1);
    EXPECT_FALSE(scenes->getDefaultMicGraph()->audioSources().contains(NoDefaultMicId));
}

} // namespace
