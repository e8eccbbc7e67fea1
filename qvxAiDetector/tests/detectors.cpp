// The detectors with their installed models on a real photograph. For the long run of the mutation test:
//   test_detectors --gtest_filter='*Mutated*' --gtest_repeat=100
#include "platform/paths/paths.h"
#include "qvxAiDetector/facefinder.h"
#include "qvxAiDetector/qvxfacelandmark.h"
#include "qvxAiDetector/qvxhumandetector.h"
#include "tests/harness/portrait.h"
#include <gtest/gtest.h>
#include <random>

namespace portrait = vc::harness::portrait;
namespace fs = std::filesystem;

namespace {

const std::string models = vc::paths::program() / "EffectResource/params";
constexpr double scale = 240 / portrait::width, tolerance = 0.03 * portrait::faceWidth * scale;

const uint8_t* pixelsOf(const std::string& frame)
{
    return reinterpret_cast<const uint8_t*>(frame.data());
}

struct Faces : testing::Test {
    FaceLandmarkDetector* const detector = qvxCreateFaceLandmarkDetector(nullptr, models.c_str(), nullptr);
    ~Faces() override { qvxDeleteFaceLandmarkDetector(detector); }

    int detect(const std::string& filters, int width = 240, int height = 135, int code = 0)
    {
        const std::string frame = portrait::render("scale=240:135," + filters, "bgr24");
        return qvxFaceDetect(detector, pixelsOf(frame), width, height, 0, true, code);
    }
    FaceLandmarks68 landmarks(int face = 0) const
    {
        return *qvxGetFaceLandmark(detector, qvxGetFaceBoundingbox(detector) + face);
    }
};

} // namespace

TEST_F(Faces, LandmarksLieOnNoseAndEyesInEveryOrientation)
{
    using Spot = portrait::Spot;
    const struct {
        const char* filter;
        int code, width, height;
        float roll;
        Spot (*turn)(Spot);
    } cases[] = {
        {"null", 0, 240, 135, 0, [](Spot s) { return s; }},
        {"hflip,vflip", 2, 240, 135, 180,
         [](Spot s) {
             return Spot{240 - s.x, 135 - s.y};
         }},
        {"transpose=cclock", 3, 135, 240, 90,
         [](Spot s) {
             return Spot{s.y, 240 - s.x};
         }},
        {"transpose=clock", 5, 135, 240, 270,
         [](Spot s) {
             return Spot{135 - s.y, s.x};
         }},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.filter);
        ASSERT_EQ(detect(test.filter, test.width, test.height, test.code), 1);
        const FaceLandmarks68 points = landmarks();
        for (const auto& [index, spot] : {std::pair{30, portrait::noseTip},
                                          {36, portrait::leftEyeCorner},
                                          {45, portrait::rightEyeCorner}}) {
            const Spot expected = test.turn({spot.x * scale, spot.y * scale});
            EXPECT_LT(std::hypot(points.x[index] - expected.x, points.y[index] - expected.y), tolerance)
                << index;
        }
        EXPECT_NEAR(qvxGetFaceAngle(detector, 0), test.roll - 2.7, 2); // her head leans a little clockwise
    }
}

// Between side bars, the whole photograph leaves a face of only 23 pixels.
TEST_F(Faces, ASmallFaceIsFoundInTheWholePhotograph)
{
    constexpr double shrink = 135 / portrait::width, bar = 52;
    for (const int code : {0, 2}) {
        const std::string frame = vc::harness::outputOf(
            {"ffmpeg", "-v", "error", "-i", portrait::file, "-vf",
             std::string("scale=135:135,format=bgr24,pad=240:135:52:0") + (code ? ",hflip,vflip" : ""),
             "-pix_fmt", "bgr24", "-f", "rawvideo", "-"});
        ASSERT_EQ(qvxFaceDetect(detector, pixelsOf(frame), 240, 135, 0, true, code), 1);
        const FaceLandmarks68 points = landmarks();
        for (const auto& [index, spot] : {std::pair{30, portrait::noseTip},
                                          {36, portrait::leftEyeCorner},
                                          {45, portrait::rightEyeCorner}}) {
            const double x = code ? 240 - points.x[index] : points.x[index];
            const double y = code ? 135 - points.y[index] : points.y[index];
            EXPECT_LT(std::hypot(x - bar - spot.x * shrink, y - spot.y * shrink),
                      0.03 * portrait::faceWidth * shrink)
                << index << ", code " << code;
        }
    }
}

TEST_F(Faces, EachFaceGetsItsOwnMeshOnce)
{
    ASSERT_EQ(detect("crop=80:135:65:0,split=3,hstack=3"), 3);
    RefinedFaceMesh meshes[3] = {};
    ASSERT_EQ(qvxGetRefinedFaceLandmarkArray(detector, meshes, 2), 3);
    for (int face = 0; face < 2; ++face) {
        EXPECT_EQ(meshes[face].count, 478);
        EXPECT_NEAR(meshes[face].x[4], landmarks(face).x[30], 1);
        EXPECT_NEAR(meshes[face].y[473], landmarks(face).y[45], 3); // an iris
    }
    EXPECT_EQ(meshes[2].count, 0);
    EXPECT_EQ(qvxGetRefinedFaceLandmarkArray(detector, meshes, 2), -1);
    EXPECT_EQ(qvxGetFaceAngle(detector, 3), -1);
    EXPECT_EQ(qvxFaceDetect(detector, nullptr, 240, 135, 0, true, 0), 3);

    EXPECT_EQ(detect("drawbox=c=gray:t=fill"), 0);
    EXPECT_EQ(qvxGetRefinedFaceLandmarkArray(detector, meshes, 2), 0);
}

TEST_F(Faces, AStillFaceDoesNotJitterAndAMovingOneIsFollowed)
{
    ASSERT_EQ(detect("null"), 1);
    const FaceLandmarks68 before = landmarks();
    ASSERT_EQ(detect("lutrgb=g=val*0.99"), 1);
    EXPECT_EQ(landmarks().x[30], before.x[30]);
    ASSERT_EQ(detect("crop=235:135:0:0,pad=240:135:5:0"), 1);
    EXPECT_NEAR(landmarks().x[30], before.x[30] + 5, 1);
}

TEST(Duplicates, TheLargerFaceStaysAndNeighboursAreKept)
{
    using namespace vc::detector;
    const std::string frame = portrait::render("scale=240:135", "bgr24");
    const Face face = FaceFinder({models, "FaceModels"}).find({pixelsOf(frame), 240, 135, true}).at(0);
    const auto variant = [&](float size, float shift) {
        Face result{{.width = size}};
        const Point nose = face.landmark(30);
        for (size_t i = 0; i < face.mesh.size(); ++i)
            result.mesh[i] = {(face.mesh[i].x - nose.x) * size + shift, (face.mesh[i].y - nose.y) * size};
        return result;
    };
    std::vector<Face> faces{variant(.9f, 3), variant(1, 0), variant(1, 0), variant(.8f, 10)};
    dropDuplicates(faces);
    ASSERT_EQ(faces.size(), 2u);
    EXPECT_EQ(faces[0].box.width, 1);
    EXPECT_EQ(faces[1].box.width, .8f);
}

TEST(Models, AnUnusableFolderIsAnError)
{
    // A missing file, another passphrase, the wrong model, and a graph text that does not parse.
    for (const auto& [file, replacement] : {std::pair{"param-amk-m", ""},
                                            {"param-afd-m", "param-ahd-g"},
                                            {"param-amk-m", "param-afd-m"},
                                            {"param-afd-g", "param-afd-m"}}) {
        const vc::harness::Folder folder;
        for (const std::string name : {"param-afd-g", "param-afd-m", "param-amk-m"})
            if (name != file || *replacement)
                fs::create_symlink(fs::path(models) / (name == file ? replacement : name), folder / name);
        EXPECT_EQ(qvxCreateFaceLandmarkDetector(nullptr, folder.path().c_str(), nullptr), nullptr) << file;
    }
}

TEST(Models, MutatedFilesAreRejectedOrRun)
{
    static std::mt19937 random; // each repetition tries other mutations
    const vc::detector::ModelFolder folder(models, "FaceModels");
    int rejected = 0;
    for (const char* name : {"param-afd-m", "param-amk-m"}) {
        const std::vector<uint8_t> original = folder.bytes(name);
        for (int i = 0; i < 50; ++i) {
            std::vector<uint8_t> file = original;
            // Weights have few zero bytes and tables many, so this aims at the structure.
            for (int changes = 1 + int(random() % 4); changes > 0;) {
                const size_t at = random() % (file.size() - 8);
                if (!file[at] || std::count(&file[at], &file[at + 8], 0) < 4) continue;
                file[at + random() % 2] ^= uint8_t(1 << random() % 8);
                --changes;
            }
            if (i % 25 == 0) file = {file.begin(), file.begin() + long(random() % file.size())};
            try {
                vc::infer::Model(file).run();
            } catch (const vc::infer::Error&) {
                ++rejected;
            }
        }
    }
    EXPECT_GT(rejected, 20);
}

TEST(People, AreFoundUprightAndTurned)
{
    const std::unique_ptr<CQvxHumanDect, decltype(&qvxDeleteHumanDetector)> detector(qvxCreateHumanDetector(),
                                                                                     qvxDeleteHumanDetector);
    EXPECT_EQ(qvxHumanDectInit(detector.get(), 0, .4f, "/nowhere"), -1);
    ASSERT_EQ(qvxHumanDectInit(detector.get(), 0, .4f, (models + "/param-ahd-1").c_str()), 0);
    const auto find = [&](const std::string& filters, int code) {
        const std::string frame = portrait::render(filters, "bgr24");
        int count = 0;
        HumanBox* boxes = nullptr;
        float* scores = nullptr;
        EXPECT_EQ(qvxHumanDetect(detector.get(), pixelsOf(frame), 512, 288, &count, &boxes, &scores, 0, code),
                  0);
        const std::vector<HumanBox> found(boxes, boxes + count);
        qvxFreeHumanDetectData(detector.get(), boxes, scores);
        return found;
    };
    const auto upright = find("null", 0), turned = find("hflip,vflip", 2);
    ASSERT_EQ(upright.size(), 1u);
    ASSERT_EQ(turned.size(), 1u);
    EXPECT_NEAR(upright[0].top, 15, 25); // the top of her hair
    EXPECT_NEAR((upright[0].left + upright[0].right) / 2, portrait::noseTip.x, 50);
    EXPECT_NEAR(turned[0].left, 512 - upright[0].left, 1);
    EXPECT_NEAR(turned[0].bottom, 288 - upright[0].bottom, 1);
    EXPECT_TRUE(find("drawbox=c=gray:t=fill", 0).empty());
}
