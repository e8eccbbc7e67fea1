// Compares mixed frames with the same composition in OpenCV.
#include "deinit.h"
#include "platform/gst/ptr.h"
#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>
#include <gst/gst.h>
#include <gst/video/video.h>
#include <gtest/gtest.h>
#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>

namespace {

constexpr int outWidth = 640, outHeight = 360;

// Soft colours, hard edges and thin lines; the alpha of a logo when asked for.
cv::Mat testPicture(int width, int height, bool transparent)
{
    cv::Mat picture(height, width, CV_8UC4);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            picture.at<cv::Vec4b>(y, x) =
                cv::Vec4b(uchar(x * 255 / width), uchar(y * 255 / height),
                          uchar(127 + 120 * std::sin(x * .11) * std::cos(y * .07)),
                          uchar(transparent ? 255 * std::min(1., std::hypot(x, y) / width) : 255));
    cv::circle(picture, {width / 3, height / 3}, height / 5, {20, 240, 250, 255}, -1, cv::LINE_AA);
    cv::putText(picture, "Fj7", {width / 3, height * 3 / 4}, cv::FONT_HERSHEY_SIMPLEX, height / 90.,
                {255, 255, 255, 255}, 3, cv::LINE_AA);
    return picture;
}

cv::Mat flipped(const cv::Mat& in, int method)
{
    cv::Mat out;
    switch (method) {
    case 1:
        cv::rotate(in, out, cv::ROTATE_90_CLOCKWISE);
        break;
    case 2:
        cv::rotate(in, out, cv::ROTATE_180);
        break;
    case 3:
        cv::rotate(in, out, cv::ROTATE_90_COUNTERCLOCKWISE);
        break;
    case 4:
        cv::flip(in, out, 1);
        break;
    case 5:
        cv::flip(in, out, 0);
        break;
    case 2002:
        cv::transpose(in, out);
        break; // mirrored top to bottom, then a quarter turn clockwise
    case 2003:
        cv::transpose(in, out), cv::flip(out, out, -1);
        break;
    default:
        out = in;
    }
    return out;
}

cv::Mat premultiplied(const cv::Mat& in)
{
    cv::Mat out;
    in.convertTo(out, CV_32FC4, 1 / 255.);
    out.forEach<cv::Vec4f>([](cv::Vec4f& p, const int*) {
        p = {p[0] * p[3], p[1] * p[3], p[2] * p[3], p[3]};
    });
    return out;
}

// Halved along each side while it is more than twice too large, then linear.
cv::Mat scaled(cv::Mat in, cv::Size size)
{
    while (in.cols > 2 * size.width) cv::resize(in, in, {in.cols / 2, in.rows}, 0, 0, cv::INTER_AREA);
    while (in.rows > 2 * size.height) cv::resize(in, in, {in.cols, in.rows / 2}, 0, 0, cv::INTER_AREA);
    cv::resize(in, in, size, 0, 0, cv::INTER_LINEAR);
    return in;
}

void lay(cv::Mat& under, const cv::Mat& over, cv::Point at, float opacity)
{
    const cv::Rect visible = cv::Rect(at, over.size()) & cv::Rect({}, under.size());
    for (int y = visible.y; y < visible.br().y; ++y)
        for (int x = visible.x; x < visible.br().x; ++x) {
            auto& below = under.at<cv::Vec4f>(y, x);
            const cv::Vec4f above = over.at<cv::Vec4f>(y - at.y, x - at.x) * opacity;
            below = above + below * (1 - above[3]);
        }
}

// Of the colours and, where it counts, the alpha.
double psnr(const cv::Mat& seen, const cv::Mat& expected)
{
    cv::Mat a;
    seen.convertTo(a, CV_32FC4, 1 / 255.);
    const double square = std::pow(cv::norm(a, expected, cv::NORM_L2), 2) / double(a.total() * 4);
    return square > 0 ? 10 * std::log10(1 / square) : 100;
}

GstBuffer* bufferOf(const cv::Mat& picture)
{
    GstBuffer* buffer = gst_buffer_new_memdup(picture.data, picture.total() * 4);
    GST_BUFFER_PTS(buffer) = 0;
    GST_BUFFER_DURATION(buffer) = GST_SECOND / 25;
    return buffer;
}

// One frame through d3d11compositor: `sources` as they are, everything else by properties.
class Mix {
public:
    explicit Mix(const std::vector<cv::Mat>& sources)
    {
        gst_init(nullptr, nullptr);
        pipeline.reset(gst_parse_launch(
            "d3d11compositor name=mix ! video/x-raw(memory:D3D11Memory),format=BGRA,width=640,height=360,"
            "framerate=25/1 ! d3d11download ! appsink name=sink sync=false",
            nullptr));
        mixer.reset(gst_bin_get_by_name(GST_BIN(pipeline.get()), "mix"));
        for (const cv::Mat& source : sources) {
            GstElement* src = gst_element_factory_make("appsrc", nullptr);
            GstElement* upload = gst_element_factory_make("d3d11upload", nullptr);
            gst_bin_add_many(GST_BIN(pipeline.get()), src, upload, nullptr);
            const GstPtr<GstCaps> caps(gst_caps_new_simple(
                "video/x-raw", "format", G_TYPE_STRING, "BGRA", "width", G_TYPE_INT, source.cols, "height",
                G_TYPE_INT, source.rows, "framerate", GST_TYPE_FRACTION, 25, 1, nullptr));
            g_object_set(src, "caps", caps.get(), "format", GST_FORMAT_TIME, nullptr);
            GstPad* pad = gst_element_request_pad_simple(mixer.get(), "sink_%u");
            const GstPtr<GstPad> out(gst_element_get_static_pad(upload, "src"));
            gst_element_link(src, upload);
            EXPECT_EQ(gst_pad_link(out.get(), pad), GST_PAD_LINK_OK);
            gst_app_src_push_buffer(GST_APP_SRC(src), bufferOf(source));
            gst_app_src_end_of_stream(GST_APP_SRC(src));
            pads.emplace_back(pad);
        }
    }
    ~Mix() { gst_element_set_state(pipeline.get(), GST_STATE_NULL); }

    cv::Mat frame()
    {
        gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
        const GstPtr<GstElement> sink(gst_bin_get_by_name(GST_BIN(pipeline.get()), "sink"));
        const GstPtr<GstSample> sample(
            gst_app_sink_try_pull_sample(GST_APP_SINK(sink.get()), 10 * GST_SECOND));
        cv::Mat result;
        if (!sample) {
            ADD_FAILURE() << "no frame came out";
            return cv::Mat::zeros(outHeight, outWidth, CV_8UC4);
        }
        const BufferMap map(gst_sample_get_buffer(sample.get()), GST_MAP_READ);
        cv::Mat(outHeight, outWidth, CV_8UC4, map.data()).copyTo(result);
        return result;
    }

    GstPtr<GstElement> pipeline, mixer;
    std::vector<GstPtr<GstPad>> pads;
};

void setColour(GstElement* element, float red, float green, float blue, float alpha)
{
    GstStructure* colours =
        gst_structure_new("custom-colors", "red", G_TYPE_FLOAT, red, "green", G_TYPE_FLOAT, green, "blue",
                          G_TYPE_FLOAT, blue, "alpha", G_TYPE_FLOAT, alpha, nullptr);
    g_object_set(element, "background", 6, "custom-colors", colours, nullptr);
    gst_structure_free(colours);
}

void setPicture(GstElement* element, const std::string& path)
{
    const std::u16string text(path.begin(), path.end());
    g_object_set(element, "background", 7, "background-image",
                 g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, text.c_str(), (text.size() + 1) * 2, 1),
                 nullptr);
}

} // namespace

TEST(TextureMix, EveryFlipCropAlphaAndBackgroundMatchesOpenCv)
{
    const std::string file = testing::TempDir() + "texture-background.png";
    const cv::Mat backdrop = testPicture(800, 450, false);
    cv::imwrite(file, backdrop);
    const cv::Mat camera = testPicture(854, 480, false), logo = testPicture(401, 307, true);
    const struct {
        int left, top, right, bottom;
        cv::Rect place;
    } places[] = {
        {0, 0, 0, 0, {40, 20, 427, 240}},       // half the size
        {101, 50, 0, 33, {-60, 100, 300, 500}}, // cut, across two edges of the output
        {10, 0, 20, 5, {350, 90, 97, 81}},      // far smaller
    };

    double worst = 100;
    for (int flip : {0, 1, 2, 3, 4, 5, 2002, 2003})
        for (const auto& p : places)
            for (double alpha : {1., .6})
                for (int background : {1, 3, 6, 7}) {
                    Mix mix({camera, logo});
                    cv::Mat expected(outHeight, outWidth, CV_32FC4, cv::Scalar(0, 0, 0, background != 3));
                    if (background == 6) {
                        setColour(mix.mixer.get(), .2f, .5f, .8f, 1);
                        expected = cv::Scalar(.8, .5, .2, 1);
                    } else if (background == 7) {
                        setPicture(mix.mixer.get(), file);
                        expected = premultiplied(scaled(backdrop, {outWidth, outHeight}));
                    } else {
                        g_object_set(mix.mixer.get(), "background", background, nullptr);
                    }
                    for (int pad : {0, 1}) // the first lies above the second
                        g_object_set(mix.pads[size_t(pad)].get(), "flip-method", flip, "crop-left", p.left,
                                     "crop-top", p.top, "crop-right", p.right, "crop-bottom", p.bottom,
                                     "alpha", alpha, "xpos", p.place.x + 50 - pad * 10, "ypos", p.place.y,
                                     "width", p.place.width, "height", p.place.height, "zorder", 2 - pad,
                                     nullptr);
                    for (const auto& [source, x] : {std::pair{logo, 40}, {camera, 50}}) {
                        const cv::Mat cut = source(cv::Rect(p.left, p.top, source.cols - p.left - p.right,
                                                            source.rows - p.top - p.bottom));
                        lay(expected, scaled(premultiplied(flipped(cut, flip)), p.place.size()),
                            {p.place.x + x, p.place.y}, float(alpha));
                    }
                    const double quality = psnr(mix.frame(), expected);
                    worst = std::min(worst, quality);
                    EXPECT_GT(quality, 40) << "flip " << flip << " alpha " << alpha << " background "
                                           << background << " width " << p.place.width;
                }
    printf("worst PSNR %.1f dB\n", worst);
}

// A rendered text: premultiplied, redrawn in place while the mix goes on, and taken away again.
TEST(TextureMix, AnImageReplacesThePadsFrames)
{
    const cv::Mat text = testPicture(200, 100, true);
    cv::Mat drawn;
    premultiplied(text).convertTo(drawn, CV_8UC4, 255);
    const cv::Mat camera = testPicture(outWidth, outHeight, false),
                  pixel(1, 1, CV_8UC4, cv::Scalar(0, 0, 255, 255));
    cv::Mat expected = premultiplied(camera);
    lay(expected, premultiplied(text), {100, 50}, 1);

    const GstPtr<GstBuffer> image(gst_buffer_new_wrapped_full(
        GST_MEMORY_FLAG_READONLY, drawn.data, drawn.total() * 4, 0, drawn.total() * 4, nullptr, nullptr));
    gst_buffer_add_video_meta(image.get(), GST_VIDEO_FRAME_FLAG_NONE, GST_VIDEO_FORMAT_BGRA, 200, 100);
    const auto mixed = [&](bool redrawing) {
        Mix mix({camera, pixel});
        g_object_set(mix.pads[1].get(), "xpos", 100, "ypos", 50, "width", 200, "height", 100, "image-buffer",
                     image.get(), nullptr);
        if (redrawing) {
            g_object_set(mix.pads[1].get(), "image-lock", TRUE, nullptr);
            drawn = cv::Scalar(1, 2, 3, 4);
        }
        return mix.frame();
    };
    EXPECT_GT(psnr(mixed(false), expected), 50);
    EXPECT_GT(psnr(mixed(true), expected), 50) << "a half drawn text was shown";

    Mix ignored({camera, pixel});
    g_object_set(ignored.pads[1].get(), "width", 200, "height", 100, "ignore", TRUE, nullptr);
    EXPECT_GT(psnr(ignored.frame(), premultiplied(camera)), 60);
}

// In an HDR mix the background has to look as it does in another one.
TEST(TextureMix, BackgroundsKeepTheirColoursInHdr)
{
    const std::string file = testing::TempDir() + "texture-hdr.png";
    cv::imwrite(file, cv::Mat(90, 160, CV_8UC3, cv::Scalar(110, 60, 40)));
    for (const int background : {6, 7}) {
        gst_init(nullptr, nullptr);
        const GstPtr<GstElement> pipeline(gst_parse_launch(
            "d3d11testsrc num-buffers=1 ! video/x-raw(memory:D3D11Memory),format=RGB10A2_LE,width=1,height=1 "
            "! "
            "d3d11compositor name=mix sink_0::ignore=true ! "
            "video/x-raw(memory:D3D11Memory),format=RGB10A2_LE,width=64,height=36 ! qvxd3d11hdr2sdr ! "
            "video/x-raw(memory:D3D11Memory),format=BGRA ! d3d11download ! appsink name=out sync=false",
            nullptr));
        const GstPtr<GstElement> mixer(gst_bin_get_by_name(GST_BIN(pipeline.get()), "mix"));
        const GstPtr<GstElement> out(gst_bin_get_by_name(GST_BIN(pipeline.get()), "out"));
        if (background == 6)
            setColour(mixer.get(), 40 / 255.f, 60 / 255.f, 110 / 255.f, 1);
        else
            setPicture(mixer.get(), file);
        gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
        const GstPtr<GstSample> sample(
            gst_app_sink_try_pull_sample(GST_APP_SINK(out.get()), 10 * GST_SECOND));
        ASSERT_TRUE(sample);
        const BufferMap map(gst_sample_get_buffer(sample.get()), GST_MAP_READ);
        const uint8_t expected[] = {110, 60, 40, 255};
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(map.data()[i], expected[i], 2) << background;
        gst_element_set_state(pipeline.get(), GST_STATE_NULL);
    }
}

// From hardly visible to very soft, also where the frame is transparent.
TEST(TextureMix, BlurMatchesOpenCv)
{
    gst_init(nullptr, nullptr);
    for (const bool transparent : {false, true})
        for (const double strength : {.02, .05, .1, .3, 1.}) {
            const cv::Mat source = testPicture(outWidth, outHeight, transparent);
            const GstPtr<GstElement> pipeline(gst_parse_launch(
                "appsrc name=in format=time caps=video/x-raw,format=BGRA,width=640,height=360,framerate=25/1 "
                "! "
                "d3d11upload ! qvxd3d11blur name=blur ! d3d11compositor background=3 ! d3d11download ! "
                "appsink name=out sync=false",
                nullptr));
            const auto element = [&](const char* name) {
                return gst_bin_get_by_name(GST_BIN(pipeline.get()), name);
            };
            const GstPtr<GstElement> in(element("in")), blur(element("blur")), out(element("out"));
            g_object_set(blur.get(), "blur-strength", strength, nullptr);
            gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
            gst_app_src_push_buffer(GST_APP_SRC(in.get()), bufferOf(source));
            gst_app_src_end_of_stream(GST_APP_SRC(in.get()));
            const GstPtr<GstSample> sample(
                gst_app_sink_try_pull_sample(GST_APP_SINK(out.get()), 10 * GST_SECOND));
            ASSERT_TRUE(sample);
            const BufferMap map(gst_sample_get_buffer(sample.get()), GST_MAP_READ);
            cv::Mat expected;
            cv::GaussianBlur(premultiplied(source), expected, {}, strength * outHeight / 25, 0,
                             cv::BORDER_REPLICATE);
            const double quality = psnr(cv::Mat(outHeight, outWidth, CV_8UC4, map.data()), expected);
            EXPECT_GT(quality, 40) << strength << (transparent ? ", transparent" : "");
            gst_element_set_state(pipeline.get(), GST_STATE_NULL);
        }
}

// A static layer is scaled once. The cache must be invisible and must not hide a change.
TEST(TextureMix, ACachedStillFollowsItsPlacement)
{
    gst_init(nullptr, nullptr);
    const GstPtr<GstElement> pipeline(gst_parse_launch(
        "videotestsrc num-buffers=1 ! video/x-raw,format=BGRA,width=1500,height=900 ! imagefreeze "
        "num-buffers=40 ! "
        "video/x-raw,framerate=25/1 ! d3d11upload ! d3d11compositor name=mix sink_0::width=600 "
        "sink_0::height=300 sink_0::xpos=-20 sink_0::alpha=0.7 ! "
        "video/x-raw(memory:D3D11Memory),format=BGRA,width=640,height=360 ! d3d11download ! "
        "appsink name=sink sync=false max-buffers=1",
        nullptr));
    const GstPtr<GstElement> sink(gst_bin_get_by_name(GST_BIN(pipeline.get()), "sink"));
    const GstPtr<GstElement> mixer(gst_bin_get_by_name(GST_BIN(pipeline.get()), "mix"));
    const GstPtr<GstPad> pad(gst_element_get_static_pad(mixer.get(), "sink_0"));
    gst_element_set_state(pipeline.get(), GST_STATE_PLAYING);
    cv::Mat before, seen, expected;
    for (int i = 0; i < 40; ++i) {
        const GstPtr<GstSample> sample(
            gst_app_sink_try_pull_sample(GST_APP_SINK(sink.get()), 10 * GST_SECOND));
        ASSERT_TRUE(sample);
        const BufferMap map(gst_sample_get_buffer(sample.get()), GST_MAP_READ);
        cv::Mat(outHeight, outWidth, CV_8UC4, map.data()).copyTo(seen);
        if (i == 0) seen.copyTo(before);
        if (i == 10)
            g_object_set(pad.get(), "flip-method", 4, "xpos", 60, nullptr); // mirrors the whole output
        EXPECT_TRUE(i > 10 || cv::norm(seen, before, cv::NORM_INF) <= 1) << i;
    }
    cv::flip(before, expected, 1);
    EXPECT_LE(cv::norm(seen, expected, cv::NORM_INF), 2);
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);
}

// An unreadable background image gives black, and a warning that names the file.
TEST(TextureMix, AnUnreadableBackgroundIsReported)
{
    const cv::Mat pixel(1, 1, CV_8UC4, cv::Scalar(0, 0, 255, 255));
    for (const char* path : {"/nowhere/at/all.png", "/etc/passwd", "/"}) {
        Mix mix(std::vector<cv::Mat>{pixel});
        setPicture(mix.mixer.get(), path);
        const cv::Mat frame = mix.frame();
        EXPECT_EQ(frame.at<cv::Vec4b>(100, 100), cv::Vec4b(0, 0, 0, 255));
        const GstPtr<GstBus> bus(gst_element_get_bus(mix.pipeline.get()));
        const GstPtr<GstMessage> message(
            gst_bus_timed_pop_filtered(bus.get(), GST_SECOND, GST_MESSAGE_WARNING));
        ASSERT_TRUE(message) << path;
        GError* parsed = nullptr;
        gst_message_parse_warning(message.get(), &parsed, nullptr);
        const GstPtr<GError> error(parsed);
        EXPECT_NE(std::string(error->message).find(path), std::string::npos) << error->message;
    }
}
