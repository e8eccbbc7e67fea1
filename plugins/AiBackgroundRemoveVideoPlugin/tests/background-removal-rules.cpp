// Tests what background removal stores, and the rules for engines that it does not have.
#include "plugins/AiBackgroundRemoveVideoPlugin/CardSupport.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/MattingValues.h"
#include "plugins/AiBackgroundRemoveVideoPlugin/ModelFiles.h"
#include "tests/ui/UiTest.h"
#include <QTemporaryDir>

namespace {

// Settings that users already have depend on the keys and their types.
TEST(BackgroundRemovalRules, KeepTheStoredValues)
{
    QStringList rows;
    for (const EffectValue& row : Matting::table())
        rows << QString("%1:%2=%3").arg(row.key, row.initial.typeName(), row.initial.toString());
    rows.sort();
    EXPECT_EQ(rows.join(' '),
              "BackgroundRemovalLevel:int=40 BrillianceIntensity:int=500 CapImagePath01:QString= "
              "CapImagePath02:QString= CapImagePath:QString= ColorSaturation:int=1000 "
              "CurAdvanceModeIndex:int=0 DenoiseOnOff:int=1 EdgeLightness:int=300 "
              "EdgeProtectionStrength:int=0 EdgeReduction:int=850 EdgeSmoothLevel:int=1 HueAdjust:int=0 "
              "MaxH:double=1 MaxS:double=1 MaxV:double=1 MinH:double=0 MinS:double=0 MinV:double=0 "
              "ModeIsChosen:bool=false OnOff:bool=true ProtectColor_B:int=200 ProtectColor_G:int=200 "
              "ProtectColor_R:int=200 "
              "ShadowColorBlend:int=0 ShadowLayerLinePosition:int=0 ShadowLowerBound:int=200 "
              "ShadowSoften:int=600 ShadowStregth:int=800 ShadowUpperBound:int=800 Shadow_B:double=200 "
              "Shadow_G:double=200 Shadow_R:double=200 SpillBalanceBlue:int=700 SpillBalanceRed:int=0");
}

TEST(BackgroundRemovalRules, AnOutsideEngineNeedsARecentCard)
{
    const struct {
        QStringList cards;
        double memoryGb;
        bool expected;
    } cases[] = {
        {{"Intel UHD Graphics", "NVIDIA GeForce RTX 3060"}, 8, true},
        {{"nvidia geforce rtx 3060"}, 7.5, true},
        {{"NVIDIA GeForce RTX 3060"}, 7.4, false},
        {{"NVIDIA GeForce RTX 3060"}, qQNaN(), false},
        {{"NVIDIA GeForce RTX 2080 Ti"}, 11, false},
        {{"NVIDIA RTX A4000", "NVIDIA GeForce RTX 4090"}, 24, false}, // only the first one counts
        {{}, 8, false},
    };
    for (const auto& [cards, memoryGb, expected] : cases)
        EXPECT_EQ(canCardRemoveBackground(
                      {{"bSupportRtx", true}, {"nvidiaRamSizeGb", memoryGb}, {"listDisplayCardName", cards}}),
                  expected)
            << cards.join(", ").toStdString() << ' ' << memoryGb;
    EXPECT_FALSE(canCardRemoveBackground({}));
}

TEST(BackgroundRemovalRules, DescribeADownload)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("downloads.json");
    const auto read = [&](const QByteArray& json, const QString& language = "en_US") {
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(json);
        file.close();
        return ModelFiles::read(path, "/data/plugin", language);
    };
    const QByteArray json = R"({"model": {
        "urlSource": "https://example.org/strRoot.zip", "urlSource_cn": "https://example.cn/model.zip",
        "nNeedDiskSize": 6000000000, "nDownloadSize": 1.5,
        "strDownloadFileName": "AI_MODEL_NAME.zip", "strTargetFullPath": "strFolder/",
        "strUnzipFolderName": "strRoot/ai_model_name", "strDownloadFileChecksum": "strRoot",
        "bIsNeedDeleteZipAfterUnzip": true, "bIsCheckTargetFolder": "yes",
        "customChecksum": {"net.bin": "12"}}, "text": "no object"})";

    const QMap<QString, DownloadDetail> downloads = read(json);
    EXPECT_EQ(downloads.keys(), QStringList({"model", "text"}));
    EXPECT_TRUE(downloads["text"].urlSource.isEmpty());
    const DownloadDetail model = downloads["model"];
    EXPECT_EQ(model.urlSource, QUrl("https://example.org/strRoot.zip"));
    EXPECT_EQ(model.nNeedDiskSize, 6'000'000'000);
    EXPECT_EQ(model.nDownloadSize, 0);
    EXPECT_EQ(model.strDownloadFileName, "QvxAiBackgroundRemove.zip");
    EXPECT_EQ(model.strTargetFullPath, "/data/plugin/QvxAiBackgroundRemove/");
    EXPECT_EQ(model.strUnzipFolderName, "/data/plugin/ai_model_name");
    EXPECT_EQ(model.strDownloadFileChecksum, "strRoot");
    EXPECT_TRUE(model.bIsNeedDeleteZipAfterUnzip);
    EXPECT_FALSE(model.bIsCheckTargetFolder);
    EXPECT_EQ(model.customChecksum, (QMap<QString, QString>{{"net.bin", "12"}}));

    EXPECT_EQ(read(json, "zh_CN")["model"].urlSource, QUrl("https://example.cn/model.zip"));
    EXPECT_EQ(read(json, "zh_TW")["model"].urlSource, model.urlSource);
    EXPECT_TRUE(read("[]").isEmpty());
    EXPECT_TRUE(ModelFiles::read("/nowhere.json", {}, {}).isEmpty());
}

} // namespace
