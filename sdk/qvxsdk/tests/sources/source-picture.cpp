// Still images and texts in the mix, checked in the graph's output.
#include "platform/text/text.h"
#include "qvxsdk/Source/SourceHelper.h"
#include "source-graph.h"
#include "tests/harness/process.h"
#include "tests/harness/slowdisk.h"
#include <filesystem>
#include <fontconfig/fontconfig.h>
#include <fstream>
#include <gst/gst.h>
#include <png.h>
#include <qvxsdk/Source/Event/QvxSourceEventMessage.h>

#include "test-window.h"

using namespace tests;
using Source::QvxTextFontInfo;
using Source::QvxTextParam;
using Source::Controller::QvxTextSourceController;
using vc::harness::Folder;
using vc::harness::outputOf;

namespace {

constexpr std::uint32_t white = 0xffffffff;

bool hasFontFor(char32_t character)
{
    FcCharSet* const characters = FcCharSetCreate();
    FcCharSetAddChar(characters, character);
    FcPattern* const pattern = FcPatternBuild(nullptr, FC_CHARSET, FcTypeCharSet, characters, nullptr);
    FcFontSet* const found = FcFontList(nullptr, pattern, nullptr);
    const bool result = found && found->nfont;
    if (found) FcFontSetDestroy(found);
    FcPatternDestroy(pattern);
    FcCharSetDestroy(characters);
    return result;
}

std::wstring wide(const std::filesystem::path& path)
{
    return vc::text::toWide(path.string());
}

Source::QvxImageSourceProperty image(const std::filesystem::path& file)
{
    Source::QvxImageSourceProperty property;
    property.mPath.setString(wide(file).c_str());
    return property;
}

Source::QvxTextSourceProperty text(const char* text, QvxColor colour = {255, 255, 255, 255})
{
    Source::QvxTextSourceProperty property;
    property.mParam.mSize = {400, 100};
    property.mParam.mText.setString(text);
    property.mParam.mFontFamily.setString("DejaVu Sans");
    property.mParam.mFontStyle.setString("Bold");
    property.mParam.mTextColor = colour;
    return property;
}

constexpr std::uint32_t lime = 0xff00ff00;

// The left half is red.
void writeRedAndGreenPng(const std::filesystem::path& path, int side)
{
    std::FILE* const file = std::fopen(path.c_str(), "wb");
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    const png_color colours[] = {{255, 0, 0}, {0, 255, 0}};
    png_init_io(png, file);
    png_set_IHDR(png, info, png_uint_32(side), png_uint_32(side), 1, PNG_COLOR_TYPE_PALETTE,
                 PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_set_PLTE(png, info, colours, 2);
    png_write_info(png, info);
    std::vector<png_byte> row(size_t(side) / 8 + 1, 0xff);
    std::fill_n(row.begin(), row.size() / 2, 0);
    for (int y = 0; y < side; ++y) png_write_row(png, row.data());
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    std::fclose(file);
}

long peakMegabytes()
{
    std::ifstream status("/proc/self/status");
    std::string line;
    while (std::getline(status, line) && !line.starts_with("VmHWM:")) {
    }
    return line.empty() ? 0 : std::stol(line.substr(6)) / 1024;
}

// How many pixels have a colour.
int count(const Picture& picture, std::uint32_t colour)
{
    return int(std::count_if(picture.pixels.begin(), picture.pixels.end(),
                             [&](std::uint32_t pixel) { return isNear(pixel, colour); }));
}

} // namespace

TEST(Images, CanBeRemovedWhileTheirDriveIsDead)
{
    const Folder folder;
    outputOf({"convert", "-size", "100x80", "xc:red", folder / "red.png"});
    const vc::harness::SlowDisk drive(folder.path());
    QvxGraph graph(makeFeature());
    ASSERT_EQ(graph.createGraph(), SUCCESS);
    int id = -1;
    ASSERT_EQ(graph.addSource(image(folder / "red.png"), id), SUCCESS);
    drive.setOpenDelay(1h);
    ASSERT_EQ(graph.runGraph(), SUCCESS); // starts reading
    EXPECT_EQ(graph.removeSource(id), SUCCESS);
    drive.setOpenDelay(0s);
}

// Each has a red left half; the right one is half transparent where the format can do that.
TEST(Images, AreShownWithTheirColoursAndTransparency)
{
    const Folder folder;
    const auto green = "rgba(0,255,0,0.5)";
    const struct {
        const char* name;
        std::uint32_t right;
    } files[] = {{"große 画像.png", 0xff00807f}, {"a b%20.jpg", lime}, {"c.bmp", lime}};
    for (const auto& [name, right] : files) {
        SCOPED_TRACE(name);
        const std::filesystem::path file = folder / name;
        const bool png = file.extension() == ".png";
        outputOf({"convert", "-size", "100x80", "xc:red", "(", "-size", "100x80",
                  std::string("xc:") + (png ? green : "lime"), ")", "+append", "-quality", "100", file});
        RunningGraph shown(image(file));
        EXPECT_TRUE(within(patience, [&] { return isNear(grab(shown.tee).at(50, 40), red); }));
        const Picture mix = grab(shown.tee);
        EXPECT_TRUE(isNear(mix.at(150, 40), right)) << std::hex << mix.at(150, 40);
        EXPECT_EQ(mix.at(201, 40), blue); // it keeps its size
        Mixer::QvxVideoOverlayInfo place;
        EXPECT_EQ(shown.graph.getVideoOverlayInfo(shown.id, place), SUCCESS);
        EXPECT_EQ(place.mSize, (QvxResolution{200, 80}));
    }
}

// What was seen in the place of a stand-in stays there, because it sends no frame.
TEST(Images, ThatAreTransparentHaveFramesAndAStandInHasNone)
{
    const Folder folder;
    const std::filesystem::path clear = folder / "clear.png", snapshot = folder / "snapshot.png";
    outputOf({"convert", "-size", "100x80", "xc:none", "PNG32:" + clear.string()});
    for (const bool isStandIn : {false, true}) {
        Source::QvxImageSourceProperty property = image(clear);
        property.mIsStandIn = isStandIn;
        RunningGraph shown(property);
        const QvxResult saved = shown.controller().takeSnapshot(IMAGE_FORMAT_PNG, wide(snapshot).c_str());
        EXPECT_EQ(saved == SUCCESS, !isStandIn) << saved;
    }
}

// Each of these was shown wrongly or not at all by GStreamer's own decoders.
TEST(Images, OfRareKindsAreShownAsTheyAre)
{
    const Folder folder;
    const std::vector<std::string> kinds[] = {
        {"-depth", "16", "PNG64:deep.png"}, // each pixel got its neighbour's transparency
        {"-sampling-factor", "4:1:1", "stripes.jpg"},
        {"-colorspace", "CMYK", "print.jpg"}};
    for (const auto& kind : kinds) {
        SCOPED_TRACE(kind.back());
        const bool png = kind.back().ends_with("png");
        std::vector<std::string> command{"convert", "-size",  "100x80", png ? "xc:none" : "xc:blue",
                                         "xc:red",  "+append"};
        command.insert(command.end(), kind.begin(), kind.end());
        outputOf(command, {.folder = folder.path()});
        RunningGraph shown(image(folder / kind.back().substr(kind.back().find(':') + 1)));
        EXPECT_TRUE(within(patience, [&] { return isNear(grab(shown.tee).at(150, 40), red); }));
        const Picture mix = grab(shown.tee);
        EXPECT_TRUE(isNear(mix.at(png ? 99 : 90, 40), blue)) << std::hex << mix.at(99, 40);
        EXPECT_TRUE(isNear(mix.at(png ? 100 : 110, 40), red)) << std::hex << mix.at(100, 40);
    }
}

// As a phone stores an upright photo: lying down, with an EXIF note to turn it to the right.
TEST(Images, OfPhonesStandUpright)
{
    const Folder folder;
    const std::string photo = folder / "photo.jpg";
    outputOf({"convert", "-size", "100x80", "xc:blue", "xc:red", "+append", "-quality", "100", photo});
    std::string bytes = vc::harness::contents(photo);
    const std::string note("\xff\xe1\x00\x22"
                           "Exif\0\0"
                           "MM\0\x2a\0\0\0\x08"
                           "\0\x01"
                           "\x01\x12\0\x03\0\0\0\x01\0\x06\0\0"
                           "\0\0\0\0",
                           36);
    std::ofstream(photo, std::ios::binary) << bytes.insert(2, note);
    RunningGraph shown(image(photo));
    EXPECT_TRUE(within(patience, [&] { return isNear(grab(shown.tee).at(40, 150), red); }));
    EXPECT_TRUE(isNear(grab(shown.tee).at(40, 50), blue));
    Mixer::QvxVideoOverlayInfo place;
    EXPECT_EQ(shown.graph.getVideoOverlayInfo(shown.id, place), SUCCESS);
    EXPECT_EQ(place.mSize, (QvxResolution{80, 200}));
}

TEST(Images, ThatCannotBeReadAreRefused)
{
    const Folder folder;
    std::ofstream(folder / "text.png") << "This is no picture.";
    outputOf({"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "testsrc=d=1", folder / "film.mp4"});
    RunningGraph target;
    int id = -1;
    for (const char* name : {"missing.png", "text.png", "film.mp4"})
        EXPECT_EQ(target.graph.addSource(image(folder / name), id), NOT_SUPPORTED) << name;
    outputOf({"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "color=s=20000x2", "-frames:v", "1",
              folder / "huge.png"});
    EXPECT_EQ(target.graph.addSource(image(folder / "huge.png"), id), INVALID_PARAMETER);
}

// The file of a few hundred kilobytes has 268 million pixels.
TEST(Images, OfGreatSizeTakeLittleMemory)
{
    const Folder folder;
    const std::filesystem::path file = folder / "large.png";
    constexpr int side = 16383;
    writeRedAndGreenPng(file, side);

    std::ofstream("/proc/self/clear_refs") << 5; // resets the peak
    const long before = peakMegabytes();
    RunningGraph shown;
    Mixer::QvxVideoOverlayInfo place;
    place.mSize = small;
    ASSERT_EQ(shown.graph.addSource(image(file), place, shown.id), SUCCESS);
    ASSERT_TRUE(within(3 * patience, [&] { return isNear(grab(shown.tee).at(50, 240), red); }));
    EXPECT_TRUE(isNear(grab(shown.tee).at(600, 240), lime));
#ifndef __SANITIZE_THREAD__
    EXPECT_LT(peakMegabytes() - before, 600);
#endif
    // The crop is still in pixels of the file.
    place.mCropLeft = side * 5 / 8;
    ASSERT_EQ(shown.graph.setVideoOverlayInfo(shown.id, place), SUCCESS);
    EXPECT_TRUE(within(patience, [&] { return isNear(grab(shown.tee).at(50, 240), lime); }));
}

// Decoding errors are found only after the source was added.
TEST(Images, ThatAreDamagedAreReportedOnce)
{
    const Folder folder;
    const std::filesystem::path file = folder / "damaged.png";
    static std::atomic<int> errors;
    auto property = image(file);
    property.mEventCallback = [](int, Source::QvxSourceEvent event,
                                 const Source::Event::QvxSourceEventMessage*,
                                 void*) { errors += event == Source::Event::SOURCE_EVENT_ERROR; };
    const struct {
        const char* kind;
        unsigned length; // at which the file breaks off; 0: it is broken inside
    } damages[] = {{"PNG24", 200}, {"PNG24", 0}, {"PNG48", 60'000}};
    for (const auto& [kind, length] : damages) {
        SCOPED_TRACE(kind);
        outputOf({"convert", "-size", "300x200", "plasma:red-blue", kind + (":" + file.string())});
        if (length)
            std::filesystem::resize_file(file, length);
        else
            std::fstream(file, std::ios::in | std::ios::out).seekp(100) << std::string(5000, 'x');
        errors = 0;
        RunningGraph shown;
        int id = -1;
        // Reported by the result if the header is damaged, else by an event.
        const bool refused = shown.graph.addSource(property, id) != SUCCESS;
        EXPECT_TRUE(refused || within(patience, [] { return errors > 0; }));
        std::this_thread::sleep_for(200ms);
        EXPECT_EQ(errors, refused ? 0 : 1);
        EXPECT_EQ(grab(shown.tee).at(50, 50), blue);
    }
}

TEST(MediaInfo, NamesContainersTracksAndCodecs)
{
    const Folder folder;
    const std::filesystem::path file = folder / "film.mp4";
    outputOf({"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "testsrc=d=2:s=320x240:r=25", "-f", "lavfi", "-i",
              "sine=d=2:r=44100", "-ac", "2", "-pix_fmt", "yuv420p", file});
    QvxMediaInfo info;
    ASSERT_EQ(Source::MediaInfoParser::parse(wide(file).c_str(), info), SUCCESS);
    EXPECT_EQ(info.mContainer, 1);
    EXPECT_NEAR(double(info.mDurationMS), 2000, 60);
    ASSERT_EQ(info.mVideoTracks.size(), 1u);
    EXPECT_EQ(info.mVideoTracks.at(0).mCodec, MEDIA_CODEC_H264);
    EXPECT_EQ(info.mVideoTracks.at(0).mHeight, 240);
    EXPECT_EQ(info.mVideoTracks.at(0).mFrameRateNum, 25);
    ASSERT_EQ(info.mAudioTracks.size(), 1u);
    EXPECT_EQ(info.mAudioTracks.at(0).mCodec, MEDIA_CODEC_AAC);
    EXPECT_EQ(info.mAudioTracks.at(0).mSampleRate, 44100);
}

TEST(Text, FontsAreListedAndMeasured)
{
    const QvxList<QvxTextFontInfo> fonts = QvxTextFontInfo::getFonts();
    const auto less = [](const QvxTextFontInfo& a, const QvxTextFontInfo& b) {
        return std::string(a.mFamily.getString()) < b.mFamily.getString();
    };
    EXPECT_TRUE(std::is_sorted(fonts.begin(), fonts.end(), less));
    const auto sans = std::find_if(fonts.begin(), fonts.end(), [](const QvxTextFontInfo& font) {
        return font.mFamily.getString() == std::string("DejaVu Sans");
    });
    ASSERT_NE(sans, fonts.end());
    EXPECT_EQ(sans->mLocalizedFamily.getString(), std::wstring(L"DejaVu Sans"));
    EXPECT_TRUE(std::any_of(sans->mFaces.begin(), sans->mFaces.end(),
                            [](const QvxString& face) { return face.getString() == std::string("Bold"); }));

    QvxTextParam param = text("Vireocast").mParam;
    int width = 0, height = 0, other = 0;
    param.getTextSize(width, height);
    EXPECT_GT(width, height * 3);
    param.mOutline = true;
    param.getTextSize(other, height);
    EXPECT_EQ(other, width + 2);
    // A listed face is sized in points, any other in pixels, which are three quarters as large.
    param.mOutline = false;
    param.mFontStyle.setString("No Such Style");
    param.mFontFamily.setString("DejaVu Sans");
    int pixels = 0, points = 0;
    param.getTextSize(other, pixels);
    param.mFontStyle.setString("Book");
    param.getTextSize(other, points);
    EXPECT_NEAR(pixels * 4. / 3, points, 2);
}

// Where the text lies and where it breaks, by the rows and columns that it touches.
TEST(Text, WrapsAndAligns)
{
    const auto box = [](const QvxTextParam& param) {
        QvxImage drawn;
        EXPECT_EQ(param.getTextImage(drawn), SUCCESS);
        QvxImageFormat format;
        std::uint64_t length = 0;
        const char* const pixels = drawn.getData(format, length);
        EXPECT_EQ(format, IMAGE_FORMAT_BGRA);
        EXPECT_EQ(length, 400u * 200 * 4);
        struct {
            int left = 400, top = 200, right = 0, bottom = 0;
        } box;
        for (int y = 0; y < 200; ++y)
            for (int x = 0; x < 400; ++x)
                if (pixels[(y * 400 + x) * 4 + 3])
                    box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x),
                           std::max(box.bottom, y)};
        return box;
    };
    QvxTextParam param = text("Words").mParam;
    param.mSize = {400, 200};
    const auto start = box(param);
    EXPECT_LT(start.left, 10);
    EXPECT_LT(start.top, 20);
    param.mHorizontalAlignment = param.mVerticalAlignment = 2;
    const auto end = box(param);
    EXPECT_GT(end.right, 390);
    EXPECT_GT(end.bottom, 180);
    param.mHorizontalAlignment = param.mVerticalAlignment = 1;
    const auto middle = box(param);
    EXPECT_NEAR(middle.left + middle.right, 400, 6);
    param.mText.setString("Words words words words");
    const auto wrapped = box(param);
    EXPECT_GT(wrapped.bottom - wrapped.top, 2 * (middle.bottom - middle.top));
    param.mSize = {0, 200};
    QvxImage none;
    EXPECT_EQ(param.getTextImage(none), FAILED);
}

TEST(Text, FindsAFontThatIsRegisteredLater)
{
    if (hasFontFor(U'한')) GTEST_SKIP() << "The system has a Korean font of its own";
    QvxTextParam param = text("한국어").mParam;
    int boxes = 0, letters = 0, height = 0;
    param.getTextSize(boxes, height);
    const std::string font = std::string(std::getenv("VC_DIST")) + "/fonts/NotoSansKR-Regular.ttf";
    ASSERT_TRUE(FcConfigAppFontAddFile(nullptr, reinterpret_cast<const FcChar8*>(font.c_str())));
    param.getTextSize(letters, height);
    EXPECT_NE(letters, boxes);
}

TEST(Text, ChangesInTheMix)
{
    RunningGraph shown(text("First", {255, 255, 255, 255}));
    // Nothing but the letters covers the background.
    EXPECT_TRUE(within(patience, [&] { return count(grab(shown.tee), white) > 200; }));
    EXPECT_GT(count(grab(shown.tee), blue), small.mWidth * small.mHeight - 5000);

    const auto& controller =
        *static_cast<const QvxTextSourceController*>(shown.graph.getSourceController(shown.id));
    for (int i = 0; i < 100; ++i)
        EXPECT_EQ(controller.setTextParam(text(std::to_string(i).c_str(), {0, 255, 0, 255}).mParam), SUCCESS);
    EXPECT_EQ(controller.setTextParam(text("Last", {255, 0, 0, 255}).mParam), SUCCESS);
    EXPECT_TRUE(within(patience, [&] { return count(grab(shown.tee), red) > 200; }));
    EXPECT_EQ(count(grab(shown.tee), white), 0);

    QvxTextParam param = text("Larger", {255, 0, 0, 255}).mParam;
    param.mSize = {0, 10};
    EXPECT_EQ(controller.setTextParam(param), INVALID_PARAMETER);
    EXPECT_EQ(controller.getTextParam(param), SUCCESS);
    EXPECT_STREQ(param.mText.getString(), "Last");

    const Folder folder;
    const std::filesystem::path file = folder / "text.png";
    EXPECT_EQ(controller.takeSnapshot(IMAGE_FORMAT_PNG, wide(file).c_str()), SUCCESS);
    const Picture saved = readPicture(file);
    ASSERT_EQ(saved.width, 400);
    // Also the soft edges are red, only less of it.
    int soft = 0;
    for (const std::uint32_t pixel : saved.pixels) {
        if (pixel >> 24 == 0) continue;
        soft += pixel >> 24 < 200;
        EXPECT_EQ(pixel & 0xffffff, 0xff0000u);
    }
    EXPECT_GT(soft, 50);
}

TEST(Text, IsPreviewedInAWindow)
{
    const TestWindow window(0);
    RunningGraph shown(text("Preview", {0, 255, 0, 255}));
    const auto& controller =
        *static_cast<const QvxTextSourceController*>(shown.graph.getSourceController(shown.id));
    const auto green = [&] {
        const auto pixels = window.pixels();
        return std::count(pixels.begin(), pixels.end(), 0x00ff00);
    };
    EXPECT_EQ(controller.stopPreview(), ALREADY_IN_STATE);
    ASSERT_EQ(controller.showPreview(window.handle()), SUCCESS);
    EXPECT_EQ(controller.showPreview(window.handle()), ALREADY_IN_STATE);
    EXPECT_TRUE(within(patience, [&] { return green() > 200; }));
    QvxTextParam param = text("", {0, 255, 0, 255}).mParam;
    param.mSize = {200, 200};
    EXPECT_EQ(controller.setTextParam(param), SUCCESS);
    EXPECT_TRUE(within(patience, [&] { return green() == 0; }));
    EXPECT_EQ(controller.stopPreview(), SUCCESS);
}
