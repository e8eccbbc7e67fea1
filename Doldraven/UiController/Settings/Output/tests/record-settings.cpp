// The page of the record settings, driven through the settings dialog, and the rules behind it.
#include "Doldraven/Manager/Output/EncoderChoice.h"
#include "Doldraven/UiController/OnAirState.h"
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "Doldraven/UiController/Settings/Output/RecordChoices.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "tests/ui/UiTest.h"
#include <QComboBox>

using namespace uitest;

namespace {

TEST(RecordChoices, OfferTheFormatsOfTheEncodersAndShowTheOneInUse)
{
    const VideoEncoderSupport unknown, software{.h264 = true, .hevc = true}, basic{.h264 = true};
    const VideoEncoderSupport all{.h264 = true, .hevc = true, .av1 = true};
    const VideoEncoderSupport hdr{.hevc = true, .av1 = true, .tenBitAv1 = true};
    using enum VideoCodec;
    const struct {
        VideoCodec stored;
        VideoEncoderSupport found;
        bool hdr = false;
        QList<VideoCodec> offered;
        VideoCodec used;
        bool isFinal;
    } cases[] = {
        {.stored = HEVC, .found = unknown, .offered = {H264, HEVC}, .used = HEVC, .isFinal = false},
        {.stored = H264, .found = unknown, .offered = {H264}, .used = H264, .isFinal = false},
        {.stored = HEVC, .found = all, .offered = {H264, HEVC, AV1}, .used = HEVC, .isFinal = true},
        {.stored = AV1, .found = software, .offered = {H264, HEVC}, .used = H264, .isFinal = true},
        {.stored = HEVC, .found = basic, .offered = {H264}, .used = H264, .isFinal = true},
        {.stored = H264, .found = all, .hdr = true, .offered = {HEVC}, .used = HEVC, .isFinal = false},
        {.stored = AV1, .found = all, .hdr = true, .offered = {HEVC}, .used = HEVC, .isFinal = false},
        {.stored = AV1, .found = hdr, .hdr = true, .offered = {HEVC, AV1}, .used = AV1, .isFinal = false},
    };
    for (const auto& entry : cases) {
        const auto formats = RecordChoices::videoFormats(entry.stored, entry.found, entry.hdr);
        const std::string name = "case " + std::to_string(&entry - cases);
        EXPECT_EQ(formats.offered, entry.offered) << name;
        EXPECT_EQ(formats.used, entry.used) << name;
        EXPECT_EQ(formats.isFinal, entry.isFinal) << name;
    }
}

TEST(RecordChoices, ShowTheValuesThatARecordingUses)
{
    EXPECT_EQ(RecordChoices::videoModes(false).value(RecordChoices::usedVideoMode(13)), "1280x720 30fps");
    EXPECT_EQ(RecordChoices::videoModes(true).value(RecordChoices::usedVideoMode(14)), "1440x3440 144fps");
    for (const int unknown : {-1, 25})
        EXPECT_EQ(RecordChoices::videoModes(false).value(RecordChoices::usedVideoMode(unknown)),
                  "1920x1080 60fps");

    const std::pair<const char*, int> typed[] = {
        {"250", 500}, {"600000", 500'000}, {"8000", 8000}, {"", 15'000}};
    for (const auto& [text, bitrate] : typed) EXPECT_EQ(RecordChoices::videoBitrate(text), bitrate) << text;
}

class RecordPage : public testing::Test {
protected:
    void SetUp() override
    {
        SettingsGroup().clear();
        settings.setCurrentProfile("P");
    }

    void open()
    {
        dialog.hide();
        dialog.showPage(DialogAboutSetting::Record);
        show(dialog);
    }

    QComboBox& list(const char* name) { return find<QComboBox>(dialog, name); }

    GlobalSettingController& settings = *GlobalSettingController::getInstance();
    DialogAboutSetting dialog;
};

TEST_F(RecordPage, ShowsTheDefaultsAndStoresEachChoice)
{
    open();
    screenshot(dialog, "settings-record");
    const std::pair<const char*, const char*> defaults[] = {{"cbRecordResolution", "1920x1080 60fps"},
                                                            {"cbRecordAudioChannel", "2"},
                                                            {"cbRecordAudioBitrate", "192"},
                                                            {"cbRecordVideoFormat", "H.264"},
                                                            {"cbRecordH264Config", "MAIN"},
                                                            {"cbRecordGop", "1"}};
    for (const auto& [name, text] : defaults) EXPECT_EQ(list(name).currentText(), text) << name;

    list("cbRecordResolution").setCurrentText("1280x720 30fps");
    list("cbRecordH264Config").setCurrentText("HIGH");
    list("cbRecordGop").setCurrentText("4");
    type(dialog, "lineEditRecordVideoBitrate", "250");
    QTest::keyClick(&find(dialog, "lineEditRecordVideoBitrate"), Qt::Key_Return);
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_EQ(settings.getRecordResolutionFpsIndex(), 13);
    EXPECT_EQ(settings.getRecordH264Config(), "HIGH");
    EXPECT_EQ(settings.getRecordGop(), 4);
    EXPECT_EQ(settings.getRecordVideoBitrate(), 500);
    EXPECT_TRUE(visibleText(dialog).contains("H.264 Profile"));

    // The audio bitrate follows the channels.
    list("cbRecordAudioChannel").setCurrentText("5.1");
    EXPECT_EQ(settings.getRecordAudioChannel(), 6);
    EXPECT_EQ(settings.getRecordAudioBitrate(), 1152);
    list("cbRecordAudioChannel").setCurrentText("2");
    EXPECT_EQ(settings.getRecordAudioBitrate(), 192);
}

TEST_F(RecordPage, KeepsWhatIsStoredBeforeTheEncodersAreKnown)
{
    settings.setRecordVideoFormat("HEVC");
    settings.setRecordH264Config("HIGH");
    settings.setRecordGop(10);
    open();
    EXPECT_EQ(list("cbRecordVideoFormat").currentText(), "HEVC");
    EXPECT_EQ(list("cbRecordGop").currentText(), "10");
    EXPECT_EQ(settings.getRecordVideoFormat(), "HEVC");
    EXPECT_EQ(settings.getRecordH264Config(), "HIGH");

    settings.setRecordVideoFormat("AV1");
    open();
    screenshot(dialog, "settings-record-av1");
    EXPECT_TRUE(find(dialog, "labWarning_2").isVisible()) << "no attached device permits AV1";
    list("cbRecordVideoFormat").setCurrentText("H.264");
    EXPECT_EQ(settings.getRecordVideoFormat(), "H.264");
    EXPECT_FALSE(find(dialog, "labWarning_2").isVisible());
}

TEST_F(RecordPage, IsLockedWhileSomethingRecords)
{
    open();
    OnAirState::instance().setOnAir(true);
    screenshot(dialog, "settings-record-locked");
    EXPECT_FALSE(list("cbRecordResolution").isEnabled());
    // A choice that was under way when the recording began.
    list("cbRecordResolution").setCurrentIndex(0);
    EXPECT_EQ(list("cbRecordResolution").currentText(), "1920x1080 60fps");
    EXPECT_EQ(settings.getRecordResolutionFpsIndex(), 10);
    OnAirState::instance().setOnAir(false);
    EXPECT_TRUE(list("cbRecordResolution").isEnabled());
}

TEST_F(RecordPage, HasOnlyTheAudioBitrateInVoiceMode)
{
    settings.setProfileKind("P", PROFILE_VOICE);
    settings.setRecordAudioChannel(6);
    open();
    screenshot(dialog, "settings-record-voice");
    for (const char* hidden : {"cbRecordResolution", "cbRecordAudioChannel", "cbRecordVideoFormat"})
        EXPECT_FALSE(list(hidden).isVisible()) << hidden;
    EXPECT_EQ(list("cbRecordAudioBitrate").currentText(), "192");
    EXPECT_EQ(settings.getRecordAudioChannel(), 6);
}

} // namespace
