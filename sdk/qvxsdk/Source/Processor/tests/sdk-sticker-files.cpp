// Sticker configurations, good and damaged. For the long run of the mutation test:
//   test_sdk-sticker-files --gtest_filter='*Mutated*' --gtest_repeat=10
#include "helpers/qvxcrypto/qvxcrypto.h"
#include "platform/gst/path.h"
#include "qvxsdk/Source/Processor/Video/StickerEffectCfgParser.h"
#include "tests/harness/process.h"
#include <fstream>
#include <gtest/gtest.h>
#include <random>

using namespace QVXSDK;
using Source::Processor::Video::StickerEffectCfgParser;

namespace {

const std::string sample =
    R"({"effect": [{"type": "face", "repeat": true, "file": "ear.png", "decrypt-key": "bdf",
    "position": {"origin": "flm27", "left": -5, "top": 6, "width": 7, "height": 8}, "flm0-16": 300, "time": 900,
    "left-range": 40, "animation": {"origin": "top-right", "left": 3}}]})";

struct StickerFile : testing::Test {
    vc::harness::Folder folder;
    StickerEffectCfgParser::Effects effects;

    StickerFile() { gst_init(nullptr, nullptr); }

    QvxResult parse()
    {
        effects.clear();
        return StickerEffectCfgParser::getParsedStructure(4, (folder / "a.effect").wstring(), effects);
    }
    QvxResult parse(const std::string& text)
    {
        QvxAesCrypto* crypto;
        void* cipher = nullptr;
        int size = 0;
        initQvxAesCrypto(&crypto, "Dyp4&rTe9!mXo2Lc", 16);
        encryptQvxAes(crypto, text.data(), int(text.size()), &cipher, &size);
        std::ofstream(folder / "a.effect").write(static_cast<const char*>(cipher), size);
        freeQvxCrypto(cipher);
        unInitQvxAesCrypto(crypto);
        return parse();
    }
};

} // namespace

TEST_F(StickerFile, BecomesEffectStructuresWithOrWithoutItsTrailingByte)
{
    for (const char* trailer : {"\n", "x", ""}) {
        ASSERT_EQ(parse(sample + trailer), SUCCESS);
        ASSERT_EQ(effects.size(), 1u);
        GstStructure* const effect = effects[0].get();
        const auto variant = [&](const char* name) {
            return g_value_get_variant(gst_structure_get_value(effect, name));
        };
        EXPECT_EQ(vc::pathFromVariant(variant("file")), folder / "ear.png");
        EXPECT_STREQ(g_variant_get_bytestring(variant("decrypt-key")), "123");
        gst_structure_remove_fields(effect, "file", "decrypt-key", nullptr);
        const GstPtr<GstStructure> expected(
            gst_structure_from_string("effect,id=4,type=face,repeat=true,position/origin=flm27,position/"
                                      "left=-5,position/top=6,position/width=7,"
                                      "position/height=8,flm0-16=300,time=900,position/"
                                      "left-range=40,animation/origin=top-right,animation/left=3",
                                      nullptr));
        EXPECT_TRUE(gst_structure_is_equal(effect, expected.get()));
    }
}

TEST_F(StickerFile, UnusableContentGivesNoEffects)
{
    EXPECT_EQ(parse(), INVALID_FILE);
    std::ofstream(folder / "a.effect") << sample;
    EXPECT_EQ(parse(), INVALID_PARAMETER);
    EXPECT_EQ(parse(""), INVALID_PARAMETER);
    for (
        const std::string& text : std::vector<std::string>{
            "no JSON", " ", "[]", R"({"effect": 3})", R"({"effect": [1, null, {"file": "a.png"}]})",
            R"({"effect": [{"file": "../a.png", "decrypt-key": "bd"}, {"file": "/a.png", "decrypt-key": "bd"}]})",
            std::string(1000000, '[')}) {
        EXPECT_EQ(parse(text + '\n'), SUCCESS);
        EXPECT_TRUE(effects.empty()) << text.substr(0, 100);
    }
}

TEST_F(StickerFile, MutatedFilesAreParsedOrIgnored)
{
    static std::mt19937 random; // each repetition tries other mutations
    const std::string pieces[] = {"[",    "]", "{",    "}",       "\"",   ",", ":",
                                  "null", "-", "1e99", "\\u0000", "\xff", "",  "/"};
    int usable = 0;
    for (int i = 0; i < 1000; ++i) {
        std::string text = sample + '\n';
        for (int changes = 1 + i % 3; changes > 0; --changes)
            text.replace(random() % text.size(), random() % 6, pieces[random() % std::size(pieces)]);
        ASSERT_EQ(parse(text), SUCCESS);
        usable += !effects.empty();
    }
    EXPECT_GT(usable, 0);
    EXPECT_LT(usable, 500);
}
