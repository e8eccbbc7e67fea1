// Decoding against ffmpeg, then placement and timing. For the long run of the mutation test:
//   test_sticker --gtest_filter='*Mutated*' --gtest_repeat=10
#include "video/sticker/sticker.h"
#include "tests/harness/process.h"
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <zlib.h>

using namespace vc::video;
using vc::harness::outputOf;

namespace {

std::string bigEndian(std::initializer_list<uint32_t> values)
{
    std::string bytes;
    for (const uint32_t value : values)
        for (int shift = 24; shift >= 0; shift -= 8) bytes += char(value >> shift);
    return bytes;
}

using Chunks = std::vector<std::string>; // each a type and its content

std::string assemble(const Chunks& chunks)
{
    std::string file = "\x89PNG\r\n\x1a\n";
    for (const std::string& chunk : chunks)
        file += bigEndian({uint32_t(chunk.size() - 4)}) + chunk +
                bigEndian({uint32_t(crc32_z(0, reinterpret_cast<const Bytef*>(chunk.data()), chunk.size()))});
    return file;
}

// Three frames of random RGBA. The second and third are smaller, offset, and overlap.
Chunks threeFrames(char dispose, char blend)
{
    std::mt19937 random;
    Chunks chunks{"IHDR" + bigEndian({16, 12}) + std::string{8, 6, 0, 0, 0}, "acTL" + bigEndian({3, 0})};
    uint32_t sequence = 0;
    for (const auto [width, height, x, y] :
         {std::array{16u, 12u, 0u, 0u}, {8u, 6u, 2u, 1u}, {9u, 7u, 6u, 4u}}) {
        std::vector<uint8_t> rows((4 * width + 1) * height);
        for (size_t i = 0; i < rows.size(); ++i)
            rows[i] = i % (4 * width + 1) && random() % 5 ? uint8_t(random()) : 0;
        std::string packed(2000, 0);
        uLongf size = packed.size();
        compress(reinterpret_cast<Bytef*>(packed.data()), &size, rows.data(), rows.size());
        chunks.push_back("fcTL" + bigEndian({sequence++, width, height, x, y, 5 << 16}) +
                         (x ? std::string{dispose, blend} : std::string(2, 0)));
        chunks.push_back((x ? "fdAT" + bigEndian({sequence++}) : "IDAT") + packed.substr(0, size));
    }
    chunks.push_back("IEND");
    return chunks;
}

Animation decode(const std::string& file)
{
    return decodePng(std::vector<uint8_t>(file.begin(), file.end()));
}

void expectSameAsFfmpeg(const std::string& file, size_t frames)
{
    const vc::harness::Folder folder;
    std::ofstream(folder / "a.png") << file;
    const std::string expected = outputOf({"ffmpeg", "-v", "error", "-i", folder / "a.png", "-fps_mode",
                                           "passthrough", "-pix_fmt", "rgba", "-f", "rawvideo", "-"});
    std::string got;
    for (const Animation::Image& image : decode(file).frames)
        got.append(reinterpret_cast<const char*>(image.pixels.data()), 4 * image.pixels.size());
    EXPECT_EQ(got.size(), frames * 16 * 12 * 4);
    EXPECT_TRUE(got == expected);
}

constexpr uint32_t white = 0xffffffff;

struct Canvas {
    std::vector<uint32_t> pixels = std::vector<uint32_t>(320 * 180);
    Frame frame{reinterpret_cast<uint8_t*>(pixels.data()), 4 * 320, 320, 180, Format::rgba};

    // Left, top, width and height of what was drawn; then clears it.
    std::array<int, 4> takeBounds()
    {
        int left = 320, top = 180, right = 0, bottom = 0;
        for (int i = 0; i < 320 * 180; ++i)
            if (std::exchange(pixels[i], 0)) {
                left = std::min(left, i % 320), right = std::max(right, i % 320 + 1);
                top = std::min(top, i / 320), bottom = std::max(bottom, i / 320 + 1);
            }
        return right ? std::array{left, top, right - left, bottom - top} : std::array{0, 0, 0, 0};
    }
};

const Animation plain{1, 1, {{{white}, 0.1}}};

} // namespace

TEST(Apng, ComposesLikeFfmpeg)
{
    for (const char dispose : {0, 1, 2})
        for (const char blend : {0, 1}) {
            SCOPED_TRACE(testing::Message() << "dispose " << +dispose << ", blend " << +blend);
            expectSameAsFfmpeg(assemble(threeFrames(dispose, blend)), 3);
        }
    EXPECT_EQ(decode(assemble(threeFrames(0, 0))).frames[1].delay, 0.05); // a denominator of 0 means 100
    for (const char* format : {"pal8", "gray", "ya8", "monob", "rgb24"})
        expectSameAsFfmpeg(
            outputOf({"ffmpeg", "-v", "error", "-f", "lavfi", "-i", "testsrc=s=16x12", "-frames", "1",
                      "-pix_fmt", format, "-c", "png", "-f", "image2pipe", "-"}),
            1);
}

TEST(Apng, MutatedFilesAreRejectedOrDrawn)
{
    static std::mt19937 random; // each repetition tries other mutations
    Canvas canvas;
    int rejected = 0;
    for (int i = 0; i < 1000; ++i) {
        // Before the checksums are computed, or nothing would get past them.
        Chunks chunks = threeFrames(char(i % 3), char(i % 2));
        std::string& chunk = chunks[random() % chunks.size()];
        if (i % 7 == 0)
            chunk.resize(4 + random() % chunk.size());
        else if (i % 7 == 1)
            chunk = chunks[random() % chunks.size()];
        else
            chunk[random() % chunk.size()] = char(random() % 2 ? random() : random() % 8);
        std::string file = assemble(chunks);
        if (i % 20 == 0) file.resize(random() % file.size());
        const auto any = [] { return int(random()) >> random() % 32; };
        try {
            Sticker({.milliseconds = any(), .x = {any(), any(), any(), any()}, .y = {any(), any(), any()}},
                    decode(file))
                .draw(canvas.frame, {});
        } catch (const std::runtime_error&) {
            ++rejected;
        }
    }
    EXPECT_GT(rejected, 500);
    EXPECT_LT(rejected, 1000);
}

TEST(Sticker, BlendsLikeTheFormulaInEveryFormat)
{
    std::mt19937 random;
    std::vector<uint32_t> image(5 * 4);
    std::ranges::generate(image, std::ref(random));
    std::vector<uint32_t> sprite = image;
    premultiply(sprite);
    for (const Format format : {Format::bgra, Format::rgba, Format::rgb10a2}) {
        Canvas canvas;
        canvas.frame.format = format;
        std::ranges::generate(canvas.pixels, std::ref(random));
        const std::vector<uint32_t> before = canvas.pixels;
        draw({sprite.data(), 5, 4}, {0, 0, -10, -20, 400, 220}, canvas.frame);
        for (int at = 0; at < 320 * 180; at += 7) {
            const double u = std::clamp((at % 320 + 10.5) / 80 - .5, 0., 4.),
                         v = std::clamp((at / 320 + 20.5) / 55 - .5, 0., 3.);
            double source[4] = {};
            for (int i = 0; i < 20; ++i) {
                const double weight =
                    std::max(0., 1 - std::abs(i % 5 - u)) * std::max(0., 1 - std::abs(i / 5 - v));
                for (int c = 0; c < 4; ++c)
                    source[c] +=
                        weight * (image[i] >> 24) / 255 * (c == 3 ? 1 : (image[i] >> 8 * c & 255) / 255.);
            }
            for (int c = 0; c < 4; ++c) {
                const bool deep = format == Format::rgb10a2;
                const int shift = deep ? 10 * c : format == Format::bgra && c < 3 ? 16 - 8 * c : 8 * c;
                const int max = !deep ? 255 : c == 3 ? 3 : 1023;
                ASSERT_NEAR(canvas.pixels[at] >> shift & max,
                            source[c] * max + (before[at] >> shift & max) * (1 - source[3]),
                            max == 1023 ? 4 : 1);
            }
        }
    }
}

TEST(Sticker, IsPlacedByItsDescription)
{
    FaceRecord face{};
    face.landmarks[16] = {60, 80}; // 100 wide
    face.landmarks[30] = {200, 90};
    const struct {
        const char* origin;
        bool onFaces;
        int reference;
        float roll;
        std::array<int, 4> bounds;
    } cases[] = {
        {"top-left", false, 0, 0, {0, 0, 20, 10}},         {"center-center", false, 0, 0, {140, 80, 40, 20}},
        {"nonsense", false, 0, 0, {300, 170, 20, 10}},     {"flm68", false, 0, 0, {0, 0, 20, 10}},
        {"bottom-center", false, 2, 0, {150, 175, 20, 5}}, {"flm30", true, 0, 0, {160, 70, 80, 40}},
        {"flm30", true, 0, 90, {180, 50, 40, 80}},
    };
    Canvas canvas;
    for (const auto& test : cases) {
        face.roll = test.roll;
        Sticker({.onFaces = test.onFaces,
                 .faceWidth = 50,
                 .origin = Origin::parse(test.origin),
                 .x = {-20, 40, 320 * test.reference},
                 .y = {-10, 20, 180 * test.reference}},
                plain)
            .draw(canvas.frame, {.faces = {&face, 1}});
        EXPECT_EQ(canvas.takeBounds(), test.bounds) << test.origin;
    }
    // A hat on a face that is rolled counter-clockwise lies to its left.
    Sticker({.onFaces = true, .origin = Origin::parse("flm30"), .x = {-10, 20}, .y = {-50, 10}}, plain)
        .draw(canvas.frame, {.faces = {&face, 1}});
    EXPECT_EQ(canvas.takeBounds(), (std::array{150, 80, 10, 20}));
}

TEST(Sticker, StartsAnywhereInItsScaledRange)
{
    Canvas canvas;
    std::set<int> lefts, tops;
    for (int i = 0; i < 200; ++i) {
        // Made for frames twice this size. The vertical range runs backwards.
        Sticker({.x = {40, 20, 640, 48}, .y = {100, 20, 360, 94}}, plain).draw(canvas.frame, {});
        const auto bounds = canvas.takeBounds();
        lefts.insert(bounds[0]);
        tops.insert(bounds[1]);
    }
    EXPECT_EQ(lefts, (std::set{20, 21, 22, 23}));
    EXPECT_EQ(tops, (std::set{48, 49, 50}));
}

TEST(Sticker, SidewaysSwapsTheScalesOfScreenStickersOnly)
{
    const FaceRecord face{};
    Canvas canvas;
    for (const bool onFaces : {false, true}) {
        Sticker({.onFaces = onFaces, .x = {18, 36}, .y = {32, 64}}, plain)
            .draw(canvas.frame, {.sideways = true, .faces = {&face, 1}});
        EXPECT_EQ(canvas.takeBounds(), (onFaces ? std::array{18, 32, 36, 64} : std::array{32, 18, 64, 36}));
    }
}

TEST(Sticker, EndsOnceByAnimationTimeOrMovement)
{
    const StickerDescription::Axis square{0, 10};
    const struct {
        StickerDescription description;
        int lastFrame, lastLeft;
    } cases[] = {
        {{.x = square, .y = square}, 3, 0},
        {{.repeat = true, .milliseconds = 400, .x = square, .y = square}, 10, 0},
        // 4 pixels a frame from its scaled start at 40, so it passes its target before the time is over.
        {{.repeat = true,
          .milliseconds = 400,
          .targetOrigin = Origin(),
          .x = {20, 10, 160, {}, 60},
          .y = {0, 10, 180}},
         5,
         60},
        {{.onFaces = true, .x = square, .y = square}, -1, 0},
    };
    Canvas canvas;
    for (const auto& test : cases) {
        Sticker sticker(test.description, plain);
        for (int frame = 0; frame < 20; ++frame) {
            EXPECT_EQ(sticker.draw(canvas.frame, {frame / 25., 25}), frame == test.lastFrame) << frame;
            const auto bounds = canvas.takeBounds();
            EXPECT_EQ(bounds[2] > 0, frame <= test.lastFrame) << frame;
            if (frame == test.lastFrame) {
                EXPECT_EQ(bounds[0], test.lastLeft);
            }
        }
    }
}
