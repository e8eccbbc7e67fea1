// qvxfacelandmark and qvxd3d11beautyface, driven frame by frame.
#include "gst-plugins/src/audiocommon/tests/example.h"
#include "platform/gst/ptr.h"
#include "platform/paths/paths.h"
#include "tests/harness/portrait.h"
#include "video/facerecord.h"
#include <cmath>
#include <gst/check/gstharness.h>
#include <gtest/gtest.h>
#include <random>
#include <regex>
#include <thread>

namespace portrait = vc::harness::portrait;
using vc::harness::eventually;
using vc::video::FaceRecord;

namespace {

constexpr double patience = 60;
const std::string texture = "video/x-raw(memory:D3D11Memory),format=BGRA";
const std::string models = vc::paths::program() / "EffectResource/params";

// One element that takes 640 x 360 frames at 25 per second.
class Rig {
public:
    Rig(const char* factory, const std::string& caps)
    {
        gst_init(nullptr, nullptr);
        harness_.reset(gst_harness_new(factory));
        gst_harness_set_src_caps_str(harness_.get(), (caps + ",width=640,height=360,framerate=25/1").c_str());
    }
    GObject* element() const { return G_OBJECT(harness_->element); }
    void set(const char* name, const std::string& value)
    {
        gst_util_set_object_arg(element(), name, value.c_str());
    }

    std::string pass(const std::string& frame)
    {
        GstBuffer* const in = gst_buffer_new_memdup(frame.data(), frame.size());
        GST_BUFFER_PTS(in) = frames_++ * GST_SECOND / 25;
        const GstPtr<GstBuffer> out(gst_harness_push_and_pull(harness_.get(), in));
        const BufferMap map(out.get(), GST_MAP_READ);
        return {map.data<char>(), map.size()};
    }

private:
    std::unique_ptr<GstHarness, decltype(&gst_harness_teardown)> harness_{nullptr, gst_harness_teardown};
    uint64_t frames_ = 0;
};

struct Reports {
    std::mutex mutex;
    std::vector<FaceRecord> latest;
    std::atomic<int> count = 0;

    void listenTo(Rig& rig)
    {
        rig.set("res-folder", models);
        listenTo(rig.element());
    }
    void listenTo(GObject* element)
    {
        const auto receive = +[](GstElement*, int count, const FaceRecord* faces, Reports* self) {
            const std::lock_guard lock(self->mutex);
            self->latest.assign(faces, faces + count);
            ++self->count;
        };
        g_signal_connect(element, "face-landmark-info", G_CALLBACK(receive), this);
    }
    // Passes the frame until a report says that it has this many faces.
    std::vector<FaceRecord> await(Rig& rig, const std::string& frame, size_t faces)
    {
        std::vector<FaceRecord> found;
        EXPECT_TRUE(eventually(
            [&] {
                EXPECT_TRUE(rig.pass(frame) == frame);
                const std::lock_guard lock(mutex);
                found = latest;
                return count > 0 && found.size() == faces;
            },
            patience));
        return found;
    }
};

// An APNG of three frames, 0.2 s each: red, green, blue.
struct Colours {
    vc::harness::Folder folder;

    Colours()
    {
        vc::harness::outputOf(
            {"ffmpeg", "-v", "error", "-f", "lavfi", "-i",
             "color=s=8x8:r=5:d=0.6,format=gbrp,geq=r=255*eq(N\\,0):g=255*eq(N\\,1):b=255*eq(N\\,2)",
             "-pix_fmt", "rgba", "-f", "apng", folder / "colours.png"});
    }
    void addTo(Rig& rig, const std::string& fields, const std::string& name = "colours.png") const
    {
        const GstPtr<GstStructure> effect(gst_structure_from_string(
            ("effect,position/width=20,position/height=20," + fields).c_str(), nullptr));
        const std::u16string path = (folder / name).u16string();
        gst_structure_set(
            effect.get(), "file", G_TYPE_VARIANT,
            g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, path.c_str(), 2 * path.size() + 2, 1), nullptr);
        g_object_set(rig.element(), "effect-cfg", effect.get(), nullptr);
    }
};

const std::string black(640 * 360 * 4, 0);

uint32_t colourAt(const std::string& frame, int x, int y)
{
    uint32_t pixel;
    std::memcpy(&pixel, &frame[4 * (640 * y + x)], 4);
    return pixel & 0xffffff;
}

// The command line at the top of an element's source file, with the photograph as its face.png.
class Example {
public:
    explicit Example(const std::string& factory)
    {
        gst_init(nullptr, nullptr);
        std::string line = exampleOf(factory);
        for (const auto& [from, to] : {std::pair<const char*, std::string>{R"(gst-launch-1.0|\\\n)", ""},
                                       {"face.png", portrait::file},
                                       {"build/dist", vc::paths::program()},
                                       {"fakesink", "fakesink name=sink"},
                                       {factory.c_str(), factory + " name=subject"}})
            line = std::regex_replace(line, std::regex(from), to);
        pipeline_.reset(gst_parse_launch_full(line.c_str(), nullptr, GST_PARSE_FLAG_FATAL_ERRORS, nullptr));
        if (!pipeline_) throw std::runtime_error("cannot parse " + line);
        gst_object_ref_sink(pipeline_.get());
    }
    ~Example() { gst_element_set_state(pipeline_.get(), GST_STATE_NULL); }

    GstPtr<GstElement> find(const char* name) const
    {
        return GstPtr<GstElement>(gst_bin_get_by_name(GST_BIN(pipeline_.get()), name));
    }
    // Plays to the end and returns the last frame.
    std::string run()
    {
        gst_element_set_state(pipeline_.get(), GST_STATE_PLAYING);
        const GstPtr<GstMessage> end(
            gst_bus_timed_pop_filtered(GST_ELEMENT_BUS(pipeline_.get()), GstClockTime(patience) * GST_SECOND,
                                       GstMessageType(GST_MESSAGE_EOS | GST_MESSAGE_ERROR)));
        if (!end || end->type != GST_MESSAGE_EOS) throw std::runtime_error("the example failed");
        GstSample* last;
        g_object_get(find("sink").get(), "last-sample", &last, nullptr);
        const GstPtr<GstSample> sample(last);
        const BufferMap map(gst_sample_get_buffer(last), GST_MAP_READ);
        return {map.data<char>(), map.size()};
    }

private:
    GstPtr<GstElement> pipeline_;
};

} // namespace

TEST(FaceElements, ExamplesInTheirHeadersWork)
{
    Reports reports;
    Example finder("qvxfacelandmark");
    reports.listenTo(G_OBJECT(finder.find("subject").get()));
    finder.run();
    ASSERT_TRUE(eventually([&] { return reports.count > 0; }, patience));
    ASSERT_EQ(reports.latest.size(), 1u);
    EXPECT_NEAR(reports.latest[0].landmarks[30].x, portrait::noseTip.x, 4);

    Example beauty("qvxd3d11beautyface"), plain("qvxd3d11beautyface");
    g_object_set(plain.find("subject").get(), "enable-beauty-face", FALSE, nullptr);
    EXPECT_FALSE(beauty.run() == plain.run());
}

TEST(FaceLandmark, FindsTheFaceInEveryCameraFormat)
{
    constexpr double scale = 640 / portrait::width;
    for (const auto& [caps, format] : {std::pair<std::string, const char*>{texture, "bgra"},
                                       {"video/x-raw,format=YUY2", "yuyv422"},
                                       {"video/x-raw,format=NV12", "nv12"},
                                       {"video/x-raw,format=P010_10LE", "p010le"}}) {
        SCOPED_TRACE(caps);
        Reports reports;
        Rig rig("qvxfacelandmark", caps);
        reports.listenTo(rig);
        rig.set("enable-face-landmark-detection", "true");
        const FaceRecord face = reports.await(rig, portrait::render("scale=640:360", format), 1).at(0);
        const FaceRecord::Point nose = face.landmarks[30];
        EXPECT_LT(
            std::hypot(nose.x + .5 - portrait::noseTip.x * scale, nose.y + .5 - portrait::noseTip.y * scale),
            .03 * portrait::faceWidth * scale);
        EXPECT_NEAR(face.mesh[4].x, nose.x, 4);
        EXPECT_NEAR(face.mesh[4].y, nose.y, 4);
        EXPECT_NEAR(face.box[0] + face.box[2] / 2, nose.x, 10);
    }
}

TEST(FaceLandmark, ObeysItsSwitchIntervalAndLimit)
{
    const std::string three = portrait::render("crop=170:288:140:0,split=3,hstack=3,scale=640:360", "bgra");
    Reports reports;
    Rig rig("qvxfacelandmark", texture);
    reports.listenTo(rig);
    for (int i = 0; i < 50; ++i) rig.pass(three);
    EXPECT_EQ(reports.count, 0);

    rig.set("face-detect-interval", "1000000");
    rig.set("enable-face-landmark-detection", "true");
    reports.await(rig, three, 3);
    for (int i = 0; i < 200; ++i) rig.pass(three);
    EXPECT_EQ(reports.count, 1);

    rig.set("face-detect-interval", "0");
    rig.set("max-face-num", "2");
    reports.await(rig, three, 2);
    reports.await(rig, black, 0);
}

TEST(BeautyFace, PlaysAnAnimationAndCompletesOnce)
{
    const Colours colours;
    std::vector<int> completed;
    Rig rig("qvxd3d11beautyface", texture);
    const auto complete = +[](GstElement* element, int id, std::vector<int>* ids) {
        ids->push_back(id);
        g_object_set(element, "remove-effect", 99, nullptr); // no lock is held
    };
    g_signal_connect(rig.element(), "complete-effect", G_CALLBACK(complete), &completed);
    // Commands keep their order, and a missing file affects no other sticker.
    colours.addTo(rig, "id=1,repeat=true,position/left=100");
    rig.set("remove-effect", "1");
    colours.addTo(rig, "id=2", "missing.png");
    colours.addTo(rig, "id=7");
    ASSERT_TRUE(eventually([&] { return colourAt(rig.pass(black), 10, 10) != 0; }, patience));

    std::vector<uint32_t> shown;
    for (int i = 0; i < 40; ++i) {
        const std::string frame = rig.pass(black);
        if (shown.empty() || shown.back() != colourAt(frame, 10, 10))
            shown.push_back(colourAt(frame, 10, 10));
        EXPECT_EQ(colourAt(frame, 110, 10), 0u);
    }
    EXPECT_EQ(shown, (std::vector<uint32_t>{0xff0000, 0x00ff00, 0x0000ff, 0}));
    EXPECT_EQ(completed, std::vector{7});
}

TEST(BeautyFace, ChangesSkinOnlyWhenAsked)
{
    const std::string frame = portrait::render("scale=640:360", "bgra");
    Rig rig("qvxd3d11beautyface", texture);
    EXPECT_TRUE(rig.pass(frame) == frame);
    rig.set("enable-beauty-face", "true");
    EXPECT_FALSE(rig.pass(frame) == frame);
    rig.set("soften-skin", "0");
    rig.set("skin-alpha", "0");
    EXPECT_TRUE(rig.pass(frame) == frame);
}

TEST(FaceElements, TakePropertyChangesWhileFramesFlow)
{
    const std::string frame = portrait::render("scale=640:360", "bgra");
    const Colours colours;
    Rig beauty("qvxd3d11beautyface", texture), finder("qvxfacelandmark", texture);
    const auto forward = +[](GstElement*, int count, void* faces, GObject* element) {
        const GstPtr<GstStructure> info(gst_structure_new("facelandmark", "number", G_TYPE_INT, count, "info",
                                                          G_TYPE_POINTER, faces, nullptr));
        g_object_set(element, "face-landmark-info", info.get(), nullptr);
    };
    g_signal_connect(finder.element(), "face-landmark-info", G_CALLBACK(forward), beauty.element());
    finder.set("res-folder", models);

    std::atomic<int> frames = 0;
    const std::jthread stream([&](std::stop_token stop) {
        for (; !stop.stop_requested(); ++frames) beauty.pass(finder.pass(frame));
    });
    std::mt19937 random;
    const auto below = [&](int limit) { return std::to_string(random() % limit); };
    for (int i = 0; i < 1000; ++i) {
        finder.set("enable-face-landmark-detection", i % 300 == 299 ? "false" : "true");
        finder.set(i % 2 ? "flip-mode" : "face-detect-interval", below(3));
        beauty.set(i % 2 ? "soften-skin" : "skin-alpha", below(101));
        beauty.set(i % 2 ? "enable-beauty-face" : "rotate-90-270", below(2));
        if (i % 3) beauty.set("remove-effect", below(3));
        if (i % 5 == 0) colours.addTo(beauty, "type=face,position/origin=flm30,id=" + below(3));
        if (const int before = frames; i % 25 == 0) {
            ASSERT_TRUE(eventually([&] { return frames > before; }, patience));
        }
    }
}
