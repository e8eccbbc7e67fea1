#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"
#include "tests/ui/UiTest.h"
#include <QFile>
#include <QSettings>

namespace {

using Source = DeviceSettingController;

class Stores : public testing::Test {
protected:
    void SetUp() override { root.clear(); }

    static QString savedFile()
    {
        EXPECT_TRUE(vc::settings::flushAll());
        return QString::fromStdString(vc::paths::config() / "Vireocast.conf");
    }
    static vc::settings::List allKeys() { return vc::settings::store().all(""); }

    const SettingsGroup root;
    GlobalSettingController& settings = *GlobalSettingController::getInstance();
};

TEST_F(Stores, OtherProgramsFindTheValuesUnderTheirKeys)
{
    settings.setCurrentProfile("P");
    settings.setCurrentScene("", "{A}");
    settings.setHotkeyStream(Qt::Key_A, Qt::ControlModifier);
    settings.setStreamVideoBitrate(4000);
    settings.setStreamProfileInfo("VerticalProfiles/1", "c", "rtmp://a.b", "k", 1234);
    Source("Video", "P", "{A}", "cam").setAudioLevel(1);
    Source("Video", "P", "{A}_vertical", "cam").setAudioLevel(2);
    Source("Audio", "P", "DefaultAudioGraph", "mic").setAudioLevel(3);
    Source("", "P", "{A}", "").setOrder(4);

    const QSettings file(savedFile(), QSettings::IniFormat);
    const std::pair<const char*, QString> expected[] = {
        {"Global/P/CurrentScene", "{A}"},
        {"Global/HotkeyStreamKey", "65"},
        {"Global/HotkeyStreamModifiers", "67108864"},
        {"Global/StreamProfile/VideoBitrate", "4000"},
        {"StreamProfile/VerticalProfiles/1/nBitRate", "1234"},
        {"Profile/P/{A}/Video/cam/AudioLevel", "1"},
        {"Profile/P/{A}/{A}_vertical/Video/cam/AudioLevel", "2"},
        {"Global/DefaultAudioGraph/Audio/mic/AudioLevel", "3"},
        {"Profile/P/{A}/Order", "4"},
    };
    for (const auto& [key, value] : expected) EXPECT_EQ(file.value(key).toString(), value) << key;
}

TEST_F(Stores, DerivedValuesFollowTheirInputs)
{
    EXPECT_EQ(settings.getRecordAudioBitrate(), 192);
    settings.setRecordAudioChannel(6);
    EXPECT_EQ(settings.getRecordAudioBitrate(), 1152);

    settings.setWebSocketPassword("  ");
    EXPECT_FALSE(settings.getWebSocketAuthRequired());
    settings.setWebSocketPassword("x");
    EXPECT_TRUE(settings.getWebSocketAuthRequired());
    settings.setWebSocketAuthRequired(false);
    EXPECT_FALSE(settings.getWebSocketAuthRequired());

    settings.setCurrentMode("P", 1);
    EXPECT_EQ(settings.getCurrentMode("P"), 1);
    settings.setProfileKind("P", PROFILE_DUAL);
    EXPECT_EQ(settings.getCurrentMode("P"), 0);

    EXPECT_EQ(settings.getHotkeyVTuberFacialExpressionKey("m", "Joy"), Qt::Key_2);
    EXPECT_EQ(settings.getHotkeyVTuberFacialExpressionKey("m", "joy"), Qt::Key_unknown);
    const QString userId = settings.getUserId();
    EXPECT_EQ(userId.size(), 38);
    EXPECT_EQ(settings.getUserId(), userId);
}

// No encoder accepts them, so nothing could be recorded or streamed.
TEST_F(Stores, ImpossibleValuesReadAsTheDefault)
{
    const StreamProfileInfo2 defaults;
    for (const int value : {-5, 0, 1'000'000}) {
        SCOPED_TRACE(value);
        settings.setRecordVideoBitrate(value);
        settings.setRecordGop(value);
        settings.setRecordAudioBitrate(value);
        settings.setStreamVideoBitrate(value);
        settings.setStreamGop(value);
        settings.setStreamAudioBitrate(value);
        EXPECT_EQ(settings.getRecordVideoBitrate(), 15000);
        EXPECT_EQ(settings.getRecordGop(), 1);
        EXPECT_EQ(settings.getRecordAudioBitrate(), 192);
        EXPECT_EQ(settings.getStreamVideoBitrate(), 3000);
        EXPECT_EQ(settings.getStreamGop(), 2);
        EXPECT_EQ(settings.getStreamAudioBitrate(), 192);

        settings.setStreamProfileInfo2("1", CDN_RTMP, "c", "u", "k", value, "none", value, "H.264");
        const StreamProfileInfo2 target = settings.getStreamProfileInfo2("1");
        EXPECT_EQ(target.bitRate, defaults.bitRate);
        EXPECT_EQ(target.fps, defaults.fps);
        EXPECT_EQ(target.size(), defaults.size());
    }
    settings.setRecordGop(5);
    EXPECT_EQ(settings.getRecordGop(), 5);
}

TEST_F(Stores, SecretsNeverReachTheFileInTheClear)
{
    const QString secret = "live_0123456789abcdef";
    ASSERT_TRUE(settings.setWebSocketPassword(secret));
    ASSERT_TRUE(settings.setStreamProfileInfo2("1", CDN_RTMP, "c", "u", secret, 1, "1x1", 30, "H.264"));
    ASSERT_TRUE(settings.setStreamProfileInfo2TokenAndExpireOn("1", secret, secret, 3'000'000'000u));
    ASSERT_TRUE(settings.setStreamProfileInfo2SoopPlatformToken("1", secret, secret));

    QFile file(savedFile());
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QByteArray bytes = file.readAll();
    EXPECT_TRUE(bytes.contains("SoopRefreshToken"));
    EXPECT_FALSE(bytes.contains(secret.toUtf8()));
    EXPECT_FALSE(bytes.contains(secret.toUtf8().toBase64()));

    QString token, refreshToken;
    int expire = 0;
    settings.getStreamProfileInfo2TokenAndExpireOn("1", token, refreshToken, expire);
    EXPECT_EQ(refreshToken, secret);
    EXPECT_EQ(unsigned(expire), 3'000'000'000u);
    EXPECT_EQ(settings.getStreamProfileInfo2("1").key, secret);
    EXPECT_EQ(settings.getWebSocketPassword(), secret);
}

TEST_F(Stores, TheInstallersConsentIsAppliedOnceEvenIfItsFileStays)
{
    QFile file(QCoreApplication::applicationDirPath() + "/GA.ini");
    const auto install = [&](const char* text, qint64 time) {
        ASSERT_TRUE(file.open(QIODevice::WriteOnly | QIODevice::Unbuffered));
        file.write(text);
        ASSERT_TRUE(file.setFileTime(QDateTime::fromSecsSinceEpoch(time), QFile::FileModificationTime));
        file.close();
    };
    install("agree=true", 1000);
    EXPECT_TRUE(settings.getAgreeGa());
    EXPECT_FALSE(file.exists());

    settings.setAgreeGa(false);
    install("agree=true", 1000);
    EXPECT_FALSE(settings.getAgreeGa());
    install("agree=true", 2000);
    EXPECT_TRUE(settings.getAgreeGa());
}

TEST_F(Stores, StreamTargetsAreListedByOrientation)
{
    settings.setCurrentStreamProfile("1");
    settings.setStreamVideoFormat("1", "av1");
    settings.setStreamVideoFormat("2", "AV1");
    settings.setStreamProfileInfo2Enable("2", false);
    settings.setStreamVideoFormat("3", "h.265");
    settings.setStreamVideoFormat("VerticalProfiles/4", "AV1");
    EXPECT_EQ(settings.getVerticalProfileList(false), (QStringList{"1", "2", "3"}));
    EXPECT_EQ(settings.getStreamVideoFormat("3"), "HEVC");
    EXPECT_EQ(settings.getStreamProfileInfo2("3").encoder, "HEVC");

    settings.setCurrentProfile("P");
    EXPECT_EQ(settings.getStreamVideoFormatAv1IdList(), QStringList{"1"});
    settings.setProfileKind("P", PROFILE_DUAL);
    EXPECT_EQ(settings.getStreamVideoFormatAv1IdList(), (QStringList{"1", "VerticalProfiles/4"}));

    const auto before = allKeys();
    settings.removeStreamProfileKey("");
    EXPECT_FALSE(settings.setStreamProfileInfo("", "c", "u", "k", 1));
    EXPECT_EQ(allKeys(), before);
    settings.removeStreamProfileKey("VerticalProfiles/4");
    EXPECT_TRUE(settings.getVerticalProfileList(true).isEmpty());
    EXPECT_EQ(settings.getVerticalProfileList(false).size(), 3);
}

TEST_F(Stores, AnyTextIsOneLevel)
{
    for (const QString id : {"abc/def==", "/dev//video0/", "50%2F", "a\\b", "Küche [1]"}) {
        root.clear();
        Source("Video", id, "{A}", id).setOrder(7);
        Source microphone("Audio", "", "DefaultAudioGraph", id);
        microphone.setSceneChildType(6);

        const SceneInfoEntry profile = Source::getProfileInfo(id);
        ASSERT_EQ(profile.listSceneInfo.size(), 1) << qPrintable(id);
        EXPECT_EQ(profile.listSceneInfo[0].listVideoId, QStringList{id});
        EXPECT_EQ(settings.getDefaultAudioGraphMicId(), id);

        // A store that loads the saved file sees what the next start would.
        static int run = 0;
        const std::string name = "Restart" + std::to_string(++run);
        const QString copy = QString::fromStdString(vc::paths::config() / (name + ".conf"));
        QFile::remove(copy);
        ASSERT_TRUE(QFile::copy(savedFile(), copy));
        EXPECT_EQ(SettingsGroup("Profile", name).child(id).group("{A}/Video").children(), QStringList{id});
    }
}

TEST_F(Stores, RenamingAProfileMovesEveryKey)
{
    Source scene("", "Old", "{A}", "");
    scene.setGraphSceneName("Intro");
    scene.setGraphOrder(2);
    Source("Video", "Old", "{A}_vertical", "cam").setEptzPos({1234.5625, -4});
    Source("", "Old", "MainGraph", "").setGraphFps(60);
    settings.setCurrentScene("Old", "{A}");

    ASSERT_TRUE(Source::editProfile("Old", "New"));
    ASSERT_TRUE(GlobalSettingController::editProfile("Old", "New"));

    const SceneInfoEntry profile = Source::getProfileInfo("New");
    ASSERT_EQ(profile.listSceneInfo.size(), 1);
    EXPECT_EQ(profile.listSceneInfo[0].nOrder, 2);
    EXPECT_EQ(Source("", "New", "{A}", "").getGraphSceneName(), "Intro");
    EXPECT_EQ(Source("Video", "New", "{A}_vertical", "cam").getEptzPos(), QPointF(1234.5625, -4));
    EXPECT_EQ(settings.getCurrentScene("New"), "{A}");
    for (const std::string& key : allKeys()) EXPECT_EQ(key.find("Old"), key.npos) << key;

    Source::deleteScene("New", "{A}");
    EXPECT_TRUE(Source::getSceneInfo("New", "{A}_vertical").listVideoId.isEmpty());
}

TEST_F(Stores, BadProfileNamesChangeNothing)
{
    settings.setCurrentProfile("P");
    settings.setCurrentScene("P", "{A}");
    settings.setRecordGop(3);
    settings.setOpenVSync(true);
    settings.addMessageForBalloon({}, false);
    Source("", "P", "{A}", "").setGraphOrder(1);
    const auto before = allKeys();

    for (const QString name : {"", " ", "P", "p", "recordprofile", "00001"}) {
        EXPECT_FALSE(Source::editProfile("P", name)) << qPrintable(name);
        EXPECT_FALSE(GlobalSettingController::editProfile("P", name));
        EXPECT_FALSE(GlobalSettingController::editProfile(name, "P"));
    }
    for (const QString name : {"", "RecordProfile", "00001", "VSync"}) {
        settings.deleteProfile(name);
        Source::deleteProfile(name);
    }
    Source::deleteScene("P", "");
    Source::deleteScene("", "P");
    Source("", "P", "{A}", "").removeSetting();
    EXPECT_EQ(allKeys(), before);
}

TEST_F(Stores, BalloonEntriesStayApartFromProfiles)
{
    settings.setCurrentScene("2026", "{A}");
    settings.addMessageForBalloon({.messageType = 0}, false);
    settings.addMessageForBalloon({.messageType = 1, .versionText = "2", .deviceId = "a"}, true);
    settings.addMessageForBalloon({.messageType = 1, .versionText = "2", .deviceId = "b"}, true);
    settings.addMessageForBalloon({.messageType = 1, .versionText = "2", .deviceId = "a"}, false);

    const QList<MESSAGE_INFO> messages = settings.getMessageForBalloon();
    ASSERT_EQ(messages.size(), 3);
    EXPECT_FALSE(messages[1].showPopupsToday);
    EXPECT_TRUE(messages[2].showPopupsToday);
    EXPECT_TRUE(messages[2].showPopupsTime.isValid());
    EXPECT_EQ(root.group("Global/2026").keys(), QStringList{"CurrentScene"});
}

TEST_F(Stores, APositionIsRescaledToTheCanvas)
{
    Source source("Video", "P", "{A}", "cam");
    EXPECT_EQ(source.getPosition({1920, 1080}), QRectF(-1, -1, -1, -1));
    source.setPosition({960, 540, 480, 270}, {1920, 1080});
    EXPECT_EQ(source.getPosition({1080, 1920}).toRect(), QRect(540, 960, 270, 480));
    source.setPosition({1, 2, 3, 4}, {0, 0});
    EXPECT_EQ(source.getPosition({1920, 1080}), QRectF(1, 2, 3, 4));
}

TEST_F(Stores, EachFillModeKeepsItsOwnLayout)
{
    Source base("Video", "P", "{A}", "a/b");
    base.setOrder(1);
    base.setTextSource("@x, y");
    bool initialised = false;
    base.switchFillModeConfig(FILL_MODE_BLUR, initialised);
    EXPECT_TRUE(initialised);
    EXPECT_EQ(base.getTextSource(), "@x, y");
    base.setOrder(2);
    EXPECT_EQ(Source("Video", "P", "{A}", "a/b").getOrder(), 2);
    EXPECT_EQ(Source("Video", "P", "{A}", "a/b_FillMode1").getSetting().path(),
              "Profile/P/{A}/Video/a%2Fb/FileMode/Blur");

    initialised = false;
    base.switchFillModeConfig(FILL_MODE_OFF, initialised);
    EXPECT_EQ(base.getOrder(), 1);
    base.switchFillModeConfig(FILL_MODE_BLUR, initialised);
    EXPECT_EQ(base.getOrder(), 2);
    EXPECT_FALSE(initialised);

    // Removed while a mode is on, then added again through the same controller.
    base.removeSetting();
    base.setOrder(5);
    EXPECT_EQ(Source("Video", "P", "{A}", "a/b").getOrder(), 5);
}

} // namespace
