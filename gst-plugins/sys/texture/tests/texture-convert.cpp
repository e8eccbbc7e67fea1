// d3d11colorconvert and d3d11scale against the stock elements, in the formats of cameras and encoders.
#include "deinit.h"
#include "platform/gst/ptr.h"
#include "platform/texture/yuv.h"
#include <cstring>
#include <gst/app/gstappsink.h>
#include <gst/video/video.h>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

struct Frame {
    std::vector<uint8_t> bytes;
    std::string caps;
};

std::vector<Frame> run(const std::string& description, int sinks)
{
    gst_init(nullptr, nullptr);
    GError* error = nullptr;
    const GstPtr<GstElement> pipeline(gst_parse_launch(description.c_str(), &error));
    if (error) {
        ADD_FAILURE() << description << "\n" << error->message;
        return std::vector<Frame>(size_t(sinks));
    }
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
    std::vector<Frame> frames;
    for (int i = 0; i < sinks; ++i) {
        const GstPtr<GstElement> sink(
            gst_bin_get_by_name(GST_BIN(pipeline.get()), ("sink" + std::to_string(i)).c_str()));
        const GstPtr<GstSample> sample(
            gst_app_sink_try_pull_sample(GST_APP_SINK(sink.get()), 10 * GST_SECOND));
        frames.emplace_back();
        EXPECT_TRUE(sample) << description;
        if (!sample) continue;
        const BufferMap map(gst_sample_get_buffer(sample.get()), GST_MAP_READ);
        frames.back().bytes.assign(map.data(), map.data() + map.size());
        const GstPtr<char> caps(gst_caps_to_string(gst_sample_get_caps(sample.get())));
        frames.back().caps = caps.get();
    }
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
    return frames;
}

// Returns the fraction of bytes that differ by more than rounding.
double different(const Frame& a, const Frame& b, int tolerance = 4)
{
    if (a.bytes.size() != b.bytes.size() || a.bytes.empty()) return 1;
    size_t count = 0;
    for (size_t i = 0; i < a.bytes.size(); ++i) count += std::abs(a.bytes[i] - b.bytes[i]) > tolerance;
    return double(count) / double(a.bytes.size());
}

const std::string texture = "video/x-raw(memory:D3D11Memory),format=",
                  sinkBgra = "videoconvert ! video/x-raw,format=BGRA ! appsink name=";

} // namespace

// Only the pixels at the edges of the colour bars may differ: chroma resampling differs there. The
// stock converter goes through 16 bits, since its direct paths are up to three steps too dark.
TEST(TextureConvert, EveryFormatMatchesTheStockConverter)
{
    const struct {
        const char *from, *to;
    } cases[] = {
        {"YUY2", "BGRA"},
        {"UYVY", "BGRA"},
        {"NV12", "BGRA"},
        {"NV21", "BGRA"},
        {"I420", "BGRA"},
        {"YV12", "BGRA"},
        {"Y42B", "BGRA"},
        {"RGB", "BGRA"},
        {"BGR", "BGRA"},
        {"BGRx", "BGRA"},
        {"P010_10LE", "RGB10A2_LE"},
        {"BGRA", "NV12"},
        {"BGRA", "I420"},
        {"BGRA", "YV12"},
        {"BGRA", "YUY2"},
        {"BGRA", "UYVY"},
        {"BGRA", "RGBA"},
        {"BGRA", "BGRx"},
        {"BGRA", "I420_10LE"},
        {"BGRA", "P010_10LE"},
        {"BGRA", "RGB10A2_LE"},
        {"RGB10A2_LE", "P010_10LE"},
        {"YUY2", "NV12"},
    };
    // An odd size, standard definition, high definition, full range.
    for (const char* shape :
         {"width=641,height=357", "width=1280,height=720", "width=640,height=480,colorimetry=1:4:0:0"})
        for (const auto& [from, to] : cases) {
            std::string in = shape;
            const auto colours = in.find(",colorimetry");
            if (colours != std::string::npos &&
                (std::string(from).find("RGB") != std::string::npos || from[0] == 'B'))
                in.erase(colours);
            const auto frames =
                run("videotestsrc num-buffers=1 pattern=smpte100 ! video/x-raw,format=" + std::string(from) +
                        "," + in +
                        " ! tee name=t ! queue ! videoconvert ! video/x-raw,format=ARGB64 ! videoconvert ! "
                        "video/x-raw,format=" +
                        to + " ! " + sinkBgra + "sink0  t. ! queue ! d3d11upload ! d3d11colorconvert ! " +
                        texture + to + " ! d3d11download ! " + sinkBgra + "sink1",
                    2);
            EXPECT_LT(different(frames[0], frames[1]), .04) << from << " to " << to << " " << in;
        }
}

// A frame that passes through the mix reaches the encoder as the camera sent it, but for the few colours
// at edges that RGB cannot represent.
TEST(TextureConvert, ARoundTripChangesNothing)
{
    for (const char* format : {"NV12", "I420", "YUY2"}) {
        const auto frames =
            run("videotestsrc num-buffers=1 pattern=smpte100 ! video/x-raw,width=640,height=480,format=" +
                    std::string(format) +
                    " ! tee name=t ! queue ! appsink name=sink0  t. ! queue ! d3d11upload ! "
                    "d3d11colorconvert ! " +
                    texture + "BGRA ! d3d11colorconvert ! " + texture + format +
                    " ! d3d11download ! appsink name=sink1",
                2);
        EXPECT_LT(different(frames[0], frames[1], 1), .005) << format;
    }
}

// A mixer converts its frames for an encoder itself, but not what somebody paints into them afterwards.
TEST(TextureConvert, MixedFramesAreConvertedAsTheyAre)
{
    gst_init(nullptr, nullptr);
    const GstPtr<GstElement> pipeline(gst_parse_launch(
        ("videotestsrc num-buffers=60 pattern=ball ! video/x-raw,format=YUY2,width=322,height=181 ! "
         "d3d11upload ! d3d11colorconvert ! d3d11compositor ! " +
         texture +
         "BGRA,width=322,height=181 ! identity name=painter ! tee name=t  t. ! queue ! appsink name=bgra "
         "t. ! queue ! d3d11colorconvert ! " +
         texture + "I420,colorimetry=bt709 ! appsink name=yuv")
            .c_str(),
        nullptr));
    ASSERT_TRUE(pipeline);
    const auto find = [&](const char* name) {
        return GstPtr<GstElement>(gst_bin_get_by_name(GST_BIN(pipeline.get()), name));
    };
    int count = 0;
    const GstPtr<GstPad> pad(gst_element_get_static_pad(find("painter").get(), "src"));
    gst_pad_add_probe(
        pad.get(), GST_PAD_PROBE_TYPE_BUFFER,
        [](GstPad*, GstPadProbeInfo* info, gpointer count) {
            if (++*static_cast<int*>(count) % 3) return GST_PAD_PROBE_OK;
            GstBuffer* const buffer = gst_buffer_make_writable(GST_PAD_PROBE_INFO_BUFFER(info));
            const BufferMap map(buffer, GST_MAP_READWRITE);
            std::fill_n(map.data(), 322 * 4 * 20, 200);
            info->data = buffer;
            return GST_PAD_PROBE_OK;
        },
        &count, nullptr);
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
    const auto pull = [&](const char* name) {
        return GstPtr<GstSample>(
            gst_app_sink_try_pull_sample(GST_APP_SINK(find(name).get()), 10 * GST_SECOND));
    };
    GstVideoInfo info;
    gst_video_info_set_format(&info, GST_VIDEO_FORMAT_I420, 322, 181);
    int frames = 0;
    for (; GstPtr<GstSample> mixed = pull("bgra"); ++frames) {
        const GstPtr<GstSample> converted = pull("yuv");
        ASSERT_TRUE(converted);
        const BufferMap in(gst_sample_get_buffer(mixed.get()), GST_MAP_READ);
        const BufferMap out(gst_sample_get_buffer(converted.get()), GST_MAP_READ);
        std::vector<uint8_t> expected(info.size);
        vc::texture::toYuv({in.data(), 322 * 4, 322, 181}, {},
                           {&expected[0], &expected[info.offset[1]], &expected[info.offset[2]],
                            info.stride[0], info.stride[1], 1, 1, 322, 181, true});
        int wrong = 0;
        for (int plane = 0; plane < 3; ++plane)
            for (int y = 0; y < (plane ? 91 : 181); ++y) {
                const size_t at = info.offset[plane] + size_t(y) * size_t(info.stride[plane]);
                wrong += memcmp(out.data() + at, &expected[at], plane ? 161 : 322) != 0;
            }
        EXPECT_EQ(wrong, 0) << "rows of frame " << frames;
    }
    EXPECT_EQ(frames, 60);
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
}

TEST(TextureConvert, ScalingKeepsTheAspectRatio)
{
    const std::string scale =
        "videotestsrc num-buffers=1 pattern=white ! video/x-raw,format=BGRA,width=320,height=180 ! "
        "d3d11upload ! d3d11scale ! " +
        texture + "BGRA,";
    const auto bars = run(scale + "width=100,height=100,pixel-aspect-ratio=1/1 ! appsink name=sink0", 1)[0];
    ASSERT_EQ(bars.bytes.size(), 40000u);
    EXPECT_EQ(bars.bytes[10 * 400 + 200], 0);
    EXPECT_EQ(bars.bytes[50 * 400 + 200], 255);
    EXPECT_EQ(bars.bytes[90 * 400 + 200], 0);

    EXPECT_NE(run(scale + "width=640 ! appsink name=sink0", 1)[0].caps.find("height=(int)360"),
              std::string::npos);
    EXPECT_NE(run(scale + "width=160,height=180 ! appsink name=sink0", 1)[0].caps.find(
                  "pixel-aspect-ratio=(fraction)2/1"),
              std::string::npos);
    EXPECT_EQ(run("videotestsrc num-buffers=1 ! video/x-raw,format=I420,width=320,height=180 ! d3d11upload ! "
                  "d3d11scale ! " +
                      texture + "I420,width=160,height=90 ! appsink name=sink0",
                  1)[0]
                  .bytes.size(),
              160u * 90 * 3 / 2);
}

// The stock converter turns full 2-bit alpha into 192, which would make an HDR source translucent.
TEST(TextureConvert, OpaqueStaysOpaque)
{
    const Frame frame =
        run("videotestsrc num-buffers=1 pattern=red ! video/x-raw,format=RGB10A2_LE ! d3d11upload ! "
            "d3d11colorconvert ! " +
                texture + "BGRA ! appsink name=sink0",
            1)[0];
    ASSERT_GT(frame.bytes.size(), 4u);
    EXPECT_EQ(std::vector<uint8_t>(frame.bytes.begin(), frame.bytes.begin() + 4),
              (std::vector<uint8_t>{0, 0, 255, 255}));
}
