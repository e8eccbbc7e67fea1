// Face detection and the installed stickers, on a camera that films a photograph. With FACE_PICTURES set to a
// folder, the frames that were judged are saved there.
#include "platform/gst/path.h"
#include "platform/paths/paths.h"
#include "source-graph.h"
#include "tests/harness/portrait.h"
#include <cmath>
#include <fstream>

using namespace tests;
namespace portrait = vc::harness::portrait;

namespace {

constexpr QvxResolution size{640, 360};
constexpr double scale = 640 / portrait::width;
constexpr int noseX = int(portrait::noseTip.x * scale), noseY = int(portrait::noseTip.y * scale);
constexpr int shift = 120,
              drop = 30; // of the portrait in the frame: it moves sideways, and leaves room for ears
const std::filesystem::path resources = vc::paths::program() / "EffectResource";

// A camera that shows each of these variants of the portrait for a second.
class FilmCamera {
public:
    explicit FilmCamera(std::initializer_list<std::string> filters)
    {
        std::ofstream film(folder_ / "film");
        for (const std::string& filter : filters) {
            const std::string frame = portrait::render("scale=640:360," + filter, "yuyv422");
            for (int i = 0; i < 30; ++i) film << frame;
        }
        film.close();
        cameras_.plug("port=7,name=Film,serial=FILM,formats=YUY2:640x360@30,film=" +
                      (folder_ / "film").string());
    }
    ~FilmCamera() { cameras_.unplug("7"); }

    Source::QvxVideoSourceProperty source() const
    {
        Source::QvxVideoSourceProperty property;
        EXPECT_TRUE(within(patience, [&] {
            const auto all = devices();
            if (all.size() == 2) property = cameraSource(all.at(1), VIDEO_FORMAT_YUY2, size);
            return all.size() == 2;
        }));
        property.mFrameRate = {30, 1};
        return property;
    }

private:
    vc::harness::Folder folder_;
    vc::harness::Cameras cameras_;
};

std::string moved(int x)
{
    return "pad=800:400:" + std::to_string(x) + ':' + std::to_string(drop) + ":gray,crop=640:360:0:0";
}

struct Host {
    std::atomic<int> calls = 0, id = -1, noseX = 0, noseY = 0;

    QvxFeature<Source::QvxFaceDetectionFeature> feature()
    {
        QvxFeature<Source::QvxFaceDetectionFeature> faces{true, {{}, 0, receive, this}};
        faces.mValue.mResourceFolder.setString((resources / "params").wstring().c_str());
        return faces;
    }
    bool seesNoseAt(int x, int y) const
    {
        return within(patience, [&] { return std::hypot(noseX - x, noseY - y) < 5; });
    }
    static void receive(const int& sourceId, const int&, const QvxList<Source::QvxFaceLandmarkInfo>& faces,
                        void* user)
    {
        auto& self = *static_cast<Host*>(user);
        self.id = sourceId;
        ++self.calls;
        if (faces.size() != 1) return;
        const auto& box = faces.at(0).mBox;
        EXPECT_TRUE(box[2] > 40 && box[3] > 40) << "the box's size must reach the host";
        self.noseX = faces.at(0).mPoints[30].mX;
        self.noseY = faces.at(0).mPoints[30].mY;
    }
};

Source::Processor::QvxVideoProcessorParam sticker(const std::string& name)
{
    Source::Processor::Video::QvxVideoFaceStickerProcessor processor;
    processor.stickerFile.setString((resources / "OFFICIAL" / name / (name + ".effect")).u16string().c_str());
    Source::Processor::QvxVideoProcessorParam effects;
    EXPECT_EQ(effects.enableProcessor(processor), SUCCESS);
    return effects;
}

template <class Condition>
bool shows(RunningGraph& shown, const std::string& name, Condition condition)
{
    Picture picture;
    const bool met = within(patience, [&] { return condition(picture = grab(shown.tee)); });
    if (const char* folder = std::getenv("FACE_PICTURES"))
        std::ofstream(folder + ('/' + name) + ".bgra")
            .write(reinterpret_cast<const char*>(picture.pixels.data()),
                   std::streamsize(4 * picture.pixels.size()));
    return met;
}

constexpr std::uint32_t catNose = 0xff8fae, ruby = 0xe5354f;

int countOf(const Picture& picture, std::uint32_t colour)
{
    return int(
        std::ranges::count_if(picture.pixels, [&](std::uint32_t pixel) { return isNear(pixel, colour); }));
}

GstPtr<GstElement> detectorOf(RunningGraph& shown)
{
    return findElement(shown, "qvxfacelandmark");
}

} // namespace

TEST(Faces, OnlyChangedSettingsReachTheDetector)
{
    Host host;
    int foldersSet = 0;
    RunningGraph shown(cameraSource(devices().at(0)));
    auto faces = host.feature();
    faces.mValue.mIntervalMS = 100;
    ASSERT_EQ(shown.controller().setFaceDetectionParam(faces), SUCCESS);
    const GstPtr<GstElement> detector = detectorOf(shown);
    ASSERT_TRUE(detector);
    const auto interval = [&] {
        int value = -1;
        g_object_get(detector.get(), "face-detect-interval", &value, nullptr);
        return value;
    };
    EXPECT_EQ(interval(), 100);
    g_signal_connect_swapped(detector.get(), "notify::res-folder", G_CALLBACK(+[](int* count) { ++*count; }),
                             &foldersSet);

    faces.mValue.mIntervalMS = 50;
    EXPECT_EQ(shown.controller().setFaceDetectionParam(faces), SUCCESS);
    EXPECT_EQ(interval(), 50);
    EXPECT_EQ(foldersSet, 0);

    faces.mValue.mResourceFolder.setString(L"/models/ü");
    EXPECT_EQ(shown.controller().setFaceDetectionParam(faces), SUCCESS);
    EXPECT_EQ(foldersSet, 1);
    GVariant* folder;
    g_object_get(detector.get(), "res-folder", &folder, nullptr);
    EXPECT_EQ(vc::pathFromVariant(GstPtr<GVariant>(folder).get()), "/models/ü");
    EXPECT_TRUE(shown.moves());
}

// The calls of an effect panel: read, change and write back, without a callback. "None" switches both off.
TEST(Faces, StickersCanBeChosenAndSwitchedOffRepeatedly)
{
    using Source::Processor::FACE_STICKER;
    const FilmCamera film({moved(0)});
    RunningGraph shown(film.source(), size);
    const auto choose = [&](const std::string& name) {
        const auto& camera = shown.controller();
        Source::Processor::QvxVideoProcessorParam effects;
        EXPECT_EQ(camera.getVideoProcessorParam(effects), SUCCESS);
        QvxFeature<Source::QvxFaceDetectionFeature> faces{};
        EXPECT_EQ(camera.getFaceDetectionParam(faces), SUCCESS);
        if (name.empty()) {
            EXPECT_EQ(effects.disableProcessor(FACE_STICKER), SUCCESS);
            EXPECT_EQ(camera.setVideoProcessorParam(effects), SUCCESS);
            faces.mEnabled = false;
            EXPECT_EQ(camera.setFaceDetectionParam(faces), SUCCESS);
            return;
        }
        if (!std::exchange(faces.mEnabled, true)) {
            faces.mValue.mResourceFolder.setString((resources / "params").wstring().c_str());
            EXPECT_EQ(camera.setFaceDetectionParam(faces), SUCCESS);
        }
        Source::Processor::Video::QvxVideoFaceStickerProcessor processor;
        processor.stickerFile.setString(
            (resources / "OFFICIAL" / name / (name + ".effect")).u16string().c_str());
        EXPECT_EQ(effects.isProcessorEnabled(FACE_STICKER) ? effects.updateProcessor(processor)
                                                           : effects.enableProcessor(processor),
                  SUCCESS);
        EXPECT_EQ(camera.setVideoProcessorParam(effects), SUCCESS);
    };
    const auto hasCat = [](const Picture& p) { return countOf(p, catNose) > 20; };

    // Faster than the models and images load.
    for (int i = 0; i < 5; ++i)
        for (const char* name : {"cat", "crown", "", "shy", ""}) choose(name);
    choose("cat");
    EXPECT_TRUE(shows(shown, "chosen", hasCat));
    choose("");
    EXPECT_TRUE(shows(shown, "off", std::not_fn(hasCat)));
    choose("cat");
    EXPECT_TRUE(shows(shown, "chosen-again", hasCat));
}

TEST(Faces, StickersFollowTheFaceAndReplaceEachOther)
{
    const FilmCamera film({moved(0), moved(shift)});
    Host host;
    RunningGraph shown(film.source(), size);
    const auto& camera = shown.controller();
    ASSERT_EQ(camera.setFaceDetectionParam(host.feature()), SUCCESS);
    EXPECT_TRUE(host.seesNoseAt(noseX, noseY + drop));
    EXPECT_EQ(host.id, shown.id);

    ASSERT_EQ(camera.setVideoProcessorParam(sticker("cat")), SUCCESS);
    for (const int x : {0, shift})
        EXPECT_TRUE(shows(shown, "cat" + std::to_string(x), [&](const Picture& picture) {
            const bool portraitMoved = isNear(picture.at(shift / 2, 200), 0x808080);
            return portraitMoved == (x > 0) && isNear(picture.at(noseX + x + 2, noseY + drop + 1), catNose);
        }));

    ASSERT_EQ(camera.setVideoProcessorParam(sticker("crown")), SUCCESS);
    EXPECT_TRUE(shows(shown, "crown",
                      [](const Picture& p) { return countOf(p, ruby) > 20 && !countOf(p, catNose); }));
    ASSERT_EQ(camera.setVideoProcessorParam(sticker("shy")), SUCCESS);
    EXPECT_TRUE(shows(shown, "shy", [](const Picture& p) {
        const std::uint32_t cheek = p.at(noseX - 33, noseY + drop - 3);
        return !isNear(p.at(shift / 2, 200), 0x808080) && (cheek >> 16 & 255) > (cheek >> 8 & 255) + 70 &&
               countOf(p, ruby) < 20;
    }));
    ASSERT_EQ(camera.setVideoProcessorParam(sticker("cat")), SUCCESS);
    EXPECT_TRUE(shows(shown, "again", [](const Picture& p) { return countOf(p, catNose) > 20; }));
    ASSERT_EQ(camera.setVideoProcessorParam(sticker("missing")), OPERATION_FAILED);
    EXPECT_TRUE(shows(shown, "none", [](const Picture& p) { return !countOf(p, catNose); }));

    // A sticker needs face detection.
    EXPECT_EQ(camera.setFaceDetectionParam({}), INVALID_PARAMETER);
    EXPECT_EQ(camera.setVideoProcessorParam({}), SUCCESS);
    EXPECT_EQ(camera.setFaceDetectionParam({}), SUCCESS);
    const int calls = host.calls;
    for (int i = 0; i < 10; ++i) grab(shown.tee);
    EXPECT_EQ(host.calls, calls);
}

TEST(Faces, AreReportedWhileNothingShowsTheCamera)
{
    const FilmCamera film({moved(0)});
    Host host;
    RunningGraph shown(film.source(), size);
    shown.consumer.reset();
    const auto& camera = shown.controller();
    auto faces = host.feature();
    for (int round = 0; round < 2; ++round) {
        faces.mValue.mCallback = Host::receive;
        ASSERT_EQ(camera.setFaceDetectionParam(faces), SUCCESS);
        const int before = host.calls;
        EXPECT_TRUE(within(patience, [&] { return host.calls > before + 5; }));

        // Without a callback, detection waits for somebody who shows the camera.
        faces.mValue.mCallback = nullptr;
        ASSERT_EQ(camera.setFaceDetectionParam(faces), SUCCESS);
        const Flow detected(detectorOf(shown).get(), "sink");
        std::this_thread::sleep_for(500ms);
        EXPECT_LE(detected.count(), 3); // those that were in flight
    }
    shown.consumer.emplace(shown.tee);
    EXPECT_TRUE(Flow(detectorOf(shown).get(), "sink").advances(5));

    // A source that is added with a callback.
    auto property = film.source();
    property.mFaceDetection = host.feature();
    ASSERT_EQ(shown.graph.removeSource(shown.id), SUCCESS);
    shown.consumer.reset();
    ASSERT_EQ(shown.graph.addSource(property, shown.id), SUCCESS);
    const int before = host.calls;
    EXPECT_TRUE(within(patience, [&] { return host.calls > before + 5; }));
}

TEST(Faces, AreFoundByACameraThatIsMountedSideways)
{
    // The nose lies at (180, 170) of the upright 360 x 640 picture.
    const FilmCamera film({"crop=360:360:100:0,pad=360:640:0:12:gray,transpose=cclock"});
    Host host;
    Source::QvxVideoSourceProperty property = film.source();
    property.mFaceDetection = host.feature();
    property.mProcessorParam = sticker("cat");
    RunningGraph shown(property, size);
    Graph::Mixer::QvxVideoOverlayInfo overlay;
    EXPECT_EQ(shown.graph.getVideoOverlayInfo(shown.id, overlay), SUCCESS);
    overlay.mFlip = FLIP_METHOD_CLOCKWISE;
    EXPECT_EQ(shown.graph.setVideoOverlayInfo(shown.id, overlay), SUCCESS);
    EXPECT_TRUE(host.seesNoseAt(noseY + 12, 360 - (noseX - 100)));
    EXPECT_TRUE(shows(shown, "sideways", [](const Picture& p) { return countOf(p, catNose) > 5; }));
}
