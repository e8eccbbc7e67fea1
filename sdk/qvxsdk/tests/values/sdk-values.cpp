// The public values as a host uses them.
#include <gtest/gtest.h>
#include <qvxsdk/Encoder/QvxEncoderParam.h>
#include <qvxsdk/Graph/QvxGraphParam.h>
#include <qvxsdk/QvxImage.h>
#include <qvxsdk/QvxModuleInfo.h>
#include <qvxsdk/Sink/QvxStreamParam.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>
#include <stdexcept>

using namespace QVXSDK;

namespace {

template <class Text, class C>
void expectText(const C* abc, const C* bc, const C* empty)
{
    Text text, other;
    EXPECT_TRUE(text.isEmpty());
    EXPECT_EQ(text.getString()[0], 0);
    text.setString(abc);
    EXPECT_NE(text, other);
    other = text;
    EXPECT_EQ(text, other);
    other.setString(other.getString() + 1); // a piece of itself
    EXPECT_EQ(std::basic_string<C>(other.getString()), bc);
    EXPECT_EQ(std::basic_string<C>(text.getString()), abc) << "the copy is its own";
    text = *&text;
    EXPECT_EQ(text.size(), 3u);
    text.setString(nullptr);
    EXPECT_EQ(std::basic_string<C>(text.getString()), empty);
}

std::string bytesOf(const QvxImage& image)
{
    QvxImageFormat format;
    std::uint64_t length;
    const char* bytes = image.getData(format, length);
    return std::string(bytes, length);
}

QvxString text(const char* characters)
{
    QvxString result;
    result.setString(characters);
    return result;
}

} // namespace

TEST(Values, TextsAreOwnedAndCopied)
{
    expectText<QvxString>("abc", "bc", "");
    expectText<QvxWString>(L"äbc", L"bc", L"");
    expectText<QvxU16String>(u"äbc", u"bc", u"");
    QvxU16String camera;
    camera.setString(u"\U0001F3A5");
    EXPECT_EQ(camera.size(), 2u);
}

TEST(Values, ListsOwnTheirElements)
{
    QvxList<int> numbers;
    EXPECT_THROW(numbers.at(0), std::out_of_range);
    EXPECT_THROW(numbers.erase(0), std::out_of_range);
    for (const int number : {3, 5, 7}) numbers.pushBack(number);
    numbers.erase(1);
    EXPECT_EQ(std::vector<int>(numbers.begin(), numbers.end()), (std::vector{3, 7}));
    numbers = *&numbers;
    EXPECT_EQ(numbers.size(), 2u);
    numbers.clear();
    EXPECT_EQ(numbers.size(), 0u);

    // Lists in records in lists: nothing is shared.
    Source::QvxTextFontInfo font;
    font.mFamily = text("Sans");
    font.mFaces.pushBack(text("Bold"));
    QvxList<Source::QvxTextFontInfo> copy;
    {
        QvxList<Source::QvxTextFontInfo> fonts;
        fonts.pushBack(font);
        for (int i = 0; i < 20; ++i) fonts.pushBack(fonts.at(0)); // from the list that grows
        copy = fonts;
        fonts.at(20).mFaces.at(0).setString("Thin");
    }
    EXPECT_EQ(copy.at(20).mFaces.at(0), text("Bold"));
    std::as_const(copy).at(0).mFamily.setString("Serif");
    EXPECT_EQ(copy.at(0).mFamily, text("Sans"));
}

TEST(Values, FrameRatesCompareByValue)
{
    const struct {
        QvxFrameRate a, b;
        bool equal, less, greater, same;
    } cases[] = {
        {{30, 1}, {30, 1}, true, false, false, true},
        {{30, 1}, {60, 2}, false, false, false, true},
        {{30, 1}, {61, 2}, false, true, false, false},
        {{60000, 1001}, {60, 1}, false, true, false, false},
        {{30000, 1001}, {2997, 100}, false, false, true, true},
        {{4294967295u, 1}, {4294967294u, 1}, false, false, true, false},
        {{30, 0}, {25, 1}, false, false, false, false},
        {{0, 0}, {0, 0}, true, false, false, false},
    };
    for (const auto& pair : cases) {
        SCOPED_TRACE(testing::Message() << pair.a.mNumerator << "/" << pair.a.mDenominator << " and "
                                        << pair.b.mNumerator << "/" << pair.b.mDenominator);
        EXPECT_EQ(pair.a == pair.b, pair.equal);
        EXPECT_EQ(pair.a < pair.b, pair.less);
        EXPECT_EQ(pair.a > pair.b, pair.greater);
        EXPECT_EQ(pair.a <= pair.b, pair.less || pair.equal);
        EXPECT_EQ(pair.a >= pair.b, pair.greater || pair.equal);
        EXPECT_EQ(pair.a.compare(pair.b), pair.same);
        EXPECT_EQ(pair.b.compare(pair.a), pair.same);
    }
}

TEST(Values, BackgroundsCompareWhatTheyShow)
{
    QvxBackground a, b;
    EXPECT_EQ(a, b);
    b.mColor = {1, 2, 3, 4};
    EXPECT_NE(a, b);
    a.mType = b.mType = BACKGROUND_TRANSPARENT;
    EXPECT_EQ(a, b);
    a.mType = b.mType = BACKGROUND_IMAGE;
    EXPECT_EQ(a, b);
    b.mImagePath.setString(L"/x.png");
    EXPECT_NE(a, b);
}

TEST(Values, ImagesOwnTheirBytes)
{
    QvxImageFormat format = IMAGE_FORMAT_PNG;
    std::uint64_t length = 1;
    QvxImage image;
    EXPECT_EQ(image.getData(format, length), nullptr);
    EXPECT_EQ(format, IMAGE_FORMAT_NONE);
    EXPECT_EQ(length, 0u);

    std::string pixels = "0123456789abcdef";
    image.setImage(IMAGE_FORMAT_BGRA, {2, 2}, pixels.data(), pixels.size());
    pixels[0] = 'X';
    QvxImage copy(image);
    copy.setImage(IMAGE_FORMAT_GRAY8, {2, 2}, copy.getData(format, length) + 4, 4); // a piece of itself
    EXPECT_EQ(bytesOf(copy), "4567");
    EXPECT_EQ(bytesOf(image), "0123456789abcdef");
    EXPECT_EQ(image.getSize(), QvxResolution(2, 2));
}

TEST(Values, AssignmentKeepsTheKind)
{
    Source::QvxTextSourceProperty source;
    source.mParam.mText = text("live");
    source.mUserData = &source;
    Source::QvxTextSourceProperty copy(source);
    copy.mParam.mText.setString("changed");
    EXPECT_EQ(source.mParam.mText, text("live"));
    copy = source;
    EXPECT_EQ(copy.mParam.mText, text("live"));
    EXPECT_EQ(copy.mUserData, &source);

    Encoder::QvxAdvancedNVENCParam h264(Encoder::VIDEO_ENCODER_H264_NVIDIA),
        h265(Encoder::VIDEO_ENCODER_H265_NVIDIA);
    h265.mPreset = 7;
    h264 = h265;
    EXPECT_EQ(h264.mEncoder, Encoder::VIDEO_ENCODER_H264_NVIDIA);
    EXPECT_EQ(h264.mPreset, 7);
}

TEST(Values, SourcesStartWithNothingExtra)
{
    const Source::QvxVideoSourceProperty video;
    EXPECT_EQ(video.mType, Source::SOURCE_TYPE_VIDEO);
    EXPECT_FALSE(video.mHDR2SDR.mEnabled || video.mFaceDetection.mEnabled || video.mFpsInfo.mEnabled);
    EXPECT_EQ(video.mHDR2SDR.mValue.mMaxLuminance, 3000);
    EXPECT_EQ(video.mHumanDetection.mValue.mIntervalMS, 1000);
    const Source::QvxAudioSourceProperty audio;
    EXPECT_EQ(audio.mType, Source::SOURCE_TYPE_AUDIO);
    EXPECT_EQ(audio.mLevel.mValue.mIntervalMS, 100);
    EXPECT_EQ(audio.mNoiseDetector.mValue.mThreshold, -50.0f);
    EXPECT_EQ(Source::QvxDesktopAudioSourceProperty().mType, Source::SOURCE_TYPE_DESKTOP_AUDIO);
    EXPECT_EQ(Source::QvxReferenceSourceProperty().mSourceId, -1);
    EXPECT_TRUE(Source::QvxGraphSourceProperty().mVideo && Source::QvxGraphSourceProperty().mAudio);
    EXPECT_EQ(Graph::Mixer::QvxVideoOverlayInfo().mAlpha, 100);
}

TEST(Values, RangesHoldTheDefaults)
{
    const auto range = [](auto getRange) {
        QvxSettingRange<int> values;
        getRange(values);
        return std::array{values.mMin, values.mMax, values.mDefaultValue, values.mStep};
    };
    using namespace Graph;
    const Mixer::QvxAudioMixerProperty audio;
    EXPECT_EQ(range(Source::QvxVideoSourceProperty::getBufferingTimeRange), (std::array{0, 1000, 0, 1}));
    EXPECT_EQ(range(Mixer::QvxVideoMixerProperty::getLatencyRange), (std::array{0, 1000, 0, 1}));
    EXPECT_EQ(range(Mixer::QvxAudioMixerProperty::getLatencyRange), (std::array{0, 1000, audio.mLatency, 1}));
    EXPECT_EQ(range(Mixer::QvxAudioMixerProperty::getChannelRange), (std::array{1, 6, audio.mChannels, 1}));
    EXPECT_EQ(range(Mixer::QvxAudioMixerProperty::getSampleRateRange),
              (std::array{8000, 48000, audio.mSampleRate, 1}));
    EXPECT_EQ(range(HDR::QvxHDRToneMapping::getLuminanceRange),
              (std::array{100, 10000, HDR::QvxHDRToneMapping().mMaxLuminance, 1}));
}

TEST(Values, ModulesAreBuiltInOrMissing)
{
    EXPECT_EQ(QvxModuleInfo::loadModule(QvxModule(30), L""), MODULE_NOT_LOADED);
    EXPECT_EQ(QvxModuleInfo::loadModule(QvxModule(50), nullptr), MODULE_NOT_LOADED);
    EXPECT_EQ(QvxModuleInfo::loadModule(QvxModule(0), L""), INVALID_PARAMETER);
}
