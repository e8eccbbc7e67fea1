// Scenes, their previews and the program output.
#include "Studio.h"

namespace {

using vc::harness::Media;
using vc::harness::near;
using Scenes = Studio;

// The colors that a recording shows one after the other, from every frame.
std::vector<QRgb> colorRuns(const QString& path)
{
    const std::string pixels =
        vc::harness::outputOf({"ffmpeg", "-v", "error", "-i", path.toStdString(), "-vf", "scale=1:1",
                               "-pix_fmt", "rgb24", "-f", "rawvideo", "-"});
    std::vector<QRgb> runs;
    for (std::size_t i = 0; i + 2 < pixels.size(); i += 3) {
        const auto full = [&](int channel) { return uchar(pixels[i + channel]) > 127 ? 255 : 0; };
        const QRgb color = qRgb(full(0), full(1), full(2)) & RGB_MASK;
        if (runs.empty() || runs.back() != color) runs.push_back(color);
    }
    return runs;
}

TEST_F(Scenes, KeepTheirNamesAndReuseFreeOnes)
{
    for (int i = 1; i <= 11; ++i) ASSERT_TRUE(scenes->addGraph(QString("{%1}").arg(i)));
    EXPECT_FALSE(scenes->addGraph("{1}"));
    EXPECT_EQ(scenes->getSceneName("{10}"), "Scene10");
    EXPECT_EQ(scenes->getSceneName("{11}"), "");
    ASSERT_TRUE(scenes->removeGraph("{2}", true));
    EXPECT_FALSE(scenes->removeGraph("{2}", true));
    scenes->addGraph("{new}");
    EXPECT_EQ(scenes->getGraphIdBySceneName("Scene2"), "{new}");

    scenes->removeAllGraph();
    scenes->addGraph("{7}");
    scenes->addGraph("{2}");
    EXPECT_EQ(scenes->getSceneName("{7}"), "Scene7");
    EXPECT_EQ(scenes->getSceneName("{2}"), "Scene1");
}

TEST_F(Scenes, PreviewFollowsSwitchesSuspensionAndDeletion)
{
    EXPECT_FALSE(scenes->setCurrentGraph("{a}"));
    start();
    loadScene("{a}", Red);
    CGraphManager& other = loadScene("{b}", Green);
    loadScene("{c}", Blue);
    EXPECT_EQ(settings->getCurrentScene({}), "");
    EXPECT_TRUE(shows(*thumbnails["{b}"], {70, 40}, Green));

    for (int i = 0; i < 21; ++i) ASSERT_TRUE(scenes->setCurrentGraph(i % 2 ? "{b}" : "{a}"));
    SdkGraph::waitForAll();
    EXPECT_TRUE(shows(preview, {50, 50}, Red));
    EXPECT_EQ(settings->getCurrentScene({}), "{a}");

    // Both scenes number their sources from 0.
    ASSERT_TRUE(scenes->setCurrentVideoDeviceId("image"));
    other.removeDeviceFromGraph("image", true, true);
    EXPECT_EQ(scenes->getCurrentVideoDeviceId(), "image");

    scenes->forceAddRemoveMainGraphPreview(false);
    scenes->setCurrentGraph("{c}");
    QTest::qWait(300);
    EXPECT_FALSE(near(uitest::grab(preview).pixel(50, 50) & RGB_MASK, Blue));
    scenes->forceAddRemoveMainGraphPreview(true);
    EXPECT_TRUE(shows(preview, {50, 50}, Blue));

    // The thumbnail's window goes while the SDK graph is still being destroyed.
    ASSERT_TRUE(scenes->removeGraph("{c}", true));
    thumbnails.erase("{c}");
    EXPECT_EQ(scenes->getCurrentGraph(), "");
    scenes->setCurrentGraph("{a}");
    EXPECT_TRUE(shows(preview, {50, 50}, Red));
    EXPECT_EQ(DeviceSettingController::getProfileInfo(settings->getCurrentProfile()).listSceneInfo.size(), 2);
}

TEST_F(Scenes, SwitchesReachARunningRecording)
{
    const auto tone = sound.play("microphone-feed", 440, -12);
    start();
    loadScene("{a}", Red);
    loadScene("{b}", Green);
    loadScene("{c}", Blue);
    scenes->setCurrentGraph("{a}");
    ASSERT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -12));
    ASSERT_TRUE(shows(preview, {50, 50}, Red));

    // The second recording runs on a new output graph, whose ids start from 0 again.
    for (const bool deleteScene : {false, true}) {
        const QString path = folder.filePath(deleteScene ? "second.mp4" : "first.mp4");
        ASSERT_NO_FATAL_FAILURE(startRecording(path));
        for (const char* id : {"{b}", "{c}", "{a}"}) {
            QTest::qWait(700);
            if (deleteScene && scenes->getCurrenMainGraphId() == "{c}") scenes->removeGraph("{c}", true);
            ASSERT_TRUE(scenes->setCurrentGraph(id));
        }
        QTest::qWait(700);
        stopRecording();
        EXPECT_EQ(colorRuns(path), std::vector({Red, Green, Blue, Red}));
        EXPECT_NEAR(toneLevel(Media(path.toStdString())), -12, 1.5);
    }
}

TEST_F(Scenes, DualStreamRecordsBothOrientationsWithTheMicrophoneOnce)
{
    settings->setProfileKind(settings->getCurrentProfile(), PROFILE_DUAL);
    const auto tone = sound.play("microphone-feed", 440, -12);
    start();
    for (const auto& [id, color] : {std::pair("{a}", Blue), std::pair("{b}", Green)}) {
        loadScene(id, Red);
        CGraphManager* const twin = scenes->getGraph(CSceneManager::toVerticalGraphId(id));
        ASSERT_TRUE(twin && twin->isGraphRunning());
        twin->addImageToGraph("image", "Image", image(twin->graphId(), color, Canvas.transposed()));
    }
    scenes->setCurrentGraph("{a}");
    scenes->setSourceControlVertical(true);
    EXPECT_EQ(scenes->getCurrentGraph(), "{a}_vertical");
    ASSERT_TRUE(meterShows(GRAPH_SOURCE_AUDIO_DEVICE, -12));

    const QString wide = folder.filePath("wide.mp4"), tall = folder.filePath("tall.mp4");
    ASSERT_NO_FATAL_FAILURE(startRecording(wide));
    ASSERT_NO_FATAL_FAILURE(startRecording(tall, true));
    QTest::qWait(1000);
    scenes->setCurrentGraph("{b}");
    QTest::qWait(1000);
    // The end of the portrait output must not take the microphone from the landscape one.
    stopRecording(true);
    QTest::qWait(1500);
    stopRecording();

    const Media portrait(tall.toStdString()), landscape(wide.toStdString());
    EXPECT_EQ(portrait.video().height, unsigned(Canvas.width()));
    EXPECT_EQ(colorRuns(tall), std::vector({Blue, Green}));
    EXPECT_NEAR(toneLevel(portrait), -12, 1.5);
    EXPECT_NEAR(toneLevel(landscape, landscape.audio().duration - 1.2), -12, 1.5);

    scenes->removeGraph("{b}", true);
    EXPECT_EQ(scenes->getAllGraphList().size(), 2);
}

TEST_F(Scenes, SnapshotReportsItsResult)
{
    start();
    loadScene("{a}", Red);
    ASSERT_TRUE(shows(*thumbnails["{a}"], {70, 40}, Red));
    QSignalSpy finished(scenes, &CSceneManager::snapshotFinished);
    EXPECT_FALSE(scenes->takeGraphSnapShot({}, folder.filePath("none.png")));
    ASSERT_TRUE(scenes->takeGraphSnapShot("{a}", folder.filePath("shot.png")));
    ASSERT_TRUE(scenes->takeGraphSnapShot("{a}", folder.filePath("missing/shot.png")));
    ASSERT_TRUE(uitest::waitFor([&] { return finished.size() == 2; }));
    EXPECT_TRUE(finished[0][1].toBool());
    EXPECT_FALSE(finished[1][1].toBool());
    EXPECT_EQ(QImage(folder.filePath("shot.png")).pixel(50, 50) & RGB_MASK, Red);
}

// Ends the SDK as the application does, after the last test.
struct Shutdown : testing::Environment {
    void TearDown() override { CSceneManager::singleton()->shutdown(); }
};
const auto* const shutdownAtEnd = testing::AddGlobalTestEnvironment(new Shutdown);

} // namespace
