#include "background.h"
#include "platform/gst/path.h"
#include "platform/text/text.h"
#include <gst/app/gstappsink.h>
#include <utility>

namespace vc::elements {
namespace {

constexpr const char* channels[] = {"red", "green", "blue", "alpha"};
constexpr guint firstId = 100;

std::string pathOf(GVariant* value)
{
    gsize bytes = 0;
    const auto* data = value ? g_variant_get_fixed_array(value, &bytes, 1) : nullptr;
    std::u16string text(bytes / 2, 0);
    if (bytes / 2) memcpy(text.data(), data, bytes / 2 * 2);
    return text::toUtf8(std::u16string_view(text.c_str())); // up to the zero
}

const texture::ToneCurve& hdrColours()
{
    constexpr float paperWhite = 203; // nits of SDR white in an HDR mix
    static const texture::ToneCurve curve = texture::ToneCurve::toHdr(paperWhite);
    return curve;
}

texture::Background inHdr(texture::Background colour)
{
    const auto code = [](float part) { return uint32_t(std::clamp(part, 0.f, 1.f) * 1023 + .5f); };
    uint32_t pixel = code(colour.red) | code(colour.green) << 10 | code(colour.blue) << 20 | 3u << 30,
             result = 0;
    const auto view = [](uint32_t& pixel) {
        return texture::Picture{reinterpret_cast<uint8_t*>(&pixel), 4, 1, 1, texture::Format::rgb10a2};
    };
    hdrColours().apply(view(pixel), view(result));
    colour.red = float(result & 1023) / 1023;
    colour.green = float(result >> 10 & 1023) / 1023;
    colour.blue = float(result >> 20 & 1023) / 1023;
    return colour;
}

const auto isReady = [](const auto& file) {
    return file.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
};

} // namespace

void BackgroundSetting::install(GObjectClass* type)
{
    const auto flags = GParamFlags(G_PARAM_READWRITE | G_PARAM_STATIC_STRINGS);
    g_object_class_install_property(
        type, firstId,
        g_param_spec_int("background", "Background",
                         "1 black, 3 transparent, 6 custom-colors, 7 background-image", 0, G_MAXINT, black,
                         flags));
    g_object_class_install_property(
        type, firstId + 1,
        g_param_spec_boxed("custom-colors", "Colour",
                           "Structure custom-colors with the floats red, green, blue, alpha",
                           GST_TYPE_STRUCTURE, flags));
    g_object_class_install_property(
        type, firstId + 2,
        g_param_spec_variant("background-image", "Picture",
                             "Path of the picture, UTF-16 with its terminating zero",
                             G_VARIANT_TYPE_BYTESTRING, nullptr, flags));
}

bool BackgroundSetting::set(guint id, const GValue* value)
{
    std::lock_guard lock(mutex_);
    if (id == firstId) {
        const int kind = g_value_get_int(value);
        kind_ = kind == transparent || kind == colour || kind == picture ? Kind(kind) : black;
    } else if (id == firstId + 1) {
        const auto* colours = static_cast<const GstStructure*>(g_value_get_boxed(value));
        for (int i = 0; colours && i < 4; ++i) {
            double number = colour_[i];
            GValue as = G_VALUE_INIT;
            g_value_init(&as, G_TYPE_DOUBLE);
            if (const GValue* field = gst_structure_get_value(colours, channels[i]);
                field && g_value_transform(field, &as))
                number = g_value_get_double(&as);
            colour_[i] = float(number);
        }
    } else if (id == firstId + 2) {
        const std::string path = pathOf(g_value_get_variant(value));
        if (path == path_) return true;
        path_ = path;
        std::erase_if(replaced_, isReady);
        if (file_.valid()) replaced_.push_back(file_);
        file_ = path.empty() ? File() : std::async(std::launch::async, read, path).share();
    } else {
        return false;
    }
    return true;
}

bool BackgroundSetting::get(guint id, GValue* value)
{
    std::lock_guard lock(mutex_);
    if (id == firstId)
        g_value_set_int(value, kind_);
    else if (id == firstId + 1)
        g_value_take_boxed(value, gst_structure_new("custom-colors", "red", G_TYPE_FLOAT, colour_[0], "green",
                                                    G_TYPE_FLOAT, colour_[1], "blue", G_TYPE_FLOAT,
                                                    colour_[2], "alpha", G_TYPE_FLOAT, colour_[3], nullptr));
    else if (id == firstId + 2)
        g_value_take_variant(value, g_variant_ref_sink(variantFromPath(text::toUtf16(path_))));
    else
        return false;
    return true;
}

// Reads any format that GStreamer decodes.
std::shared_ptr<const BackgroundSetting::Image> BackgroundSetting::read(const std::string& path)
{
    const GstPtr<GstElement> pipeline(
        gst_parse_launch("filesrc name=file ! decodebin ! videoconvert ! "
                         "video/x-raw,format=BGRA ! appsink name=sink sync=false",
                         nullptr));
    if (!pipeline) return nullptr;
    const GstPtr<GstElement> file(gst_bin_get_by_name(GST_BIN(pipeline.get()), "file"));
    const GstPtr<GstElement> sink(gst_bin_get_by_name(GST_BIN(pipeline.get()), "sink"));
    g_object_set(file.get(), "location", path.c_str(), nullptr);
    gst_element_set_state(pipeline.get(), GST_STATE_PAUSED);
    const GstPtr<GstBus> bus(gst_element_get_bus(pipeline.get()));
    const GstPtr<GstMessage> message(gst_bus_timed_pop_filtered(
        bus.get(), 5 * GST_SECOND, GstMessageType(GST_MESSAGE_ERROR | GST_MESSAGE_ASYNC_DONE)));
    const GstPtr<GstSample> sample(message && GST_MESSAGE_TYPE(message.get()) == GST_MESSAGE_ASYNC_DONE
                                       ? gst_app_sink_try_pull_preroll(GST_APP_SINK(sink.get()), GST_SECOND)
                                       : nullptr);
    gst_element_set_state(pipeline.get(), GST_STATE_NULL);

    GstVideoInfo info;
    GstVideoFrame frame;
    if (!sample || !gst_video_info_from_caps(&info, gst_sample_get_caps(sample.get())) ||
        !gst_video_frame_map(&frame, &info, gst_sample_get_buffer(sample.get()), GST_MAP_READ))
        return nullptr;
    const auto image = std::make_shared<Image>(Image{info.width, info.height, {}});
    image->pixels.resize(size_t(info.width) * size_t(info.height));
    const texture::Picture from = vc::elements::picture(frame);
    for (int y = 0; y < from.height; ++y)
        memcpy(image->pixels.data() + size_t(y) * size_t(from.width), from.data + long(y) * from.stride,
               size_t(from.width) * 4);
    gst_video_frame_unmap(&frame);
    return image;
}

texture::Background BackgroundSetting::under(GstElement* owner, const texture::Picture& out, bool hdr)
{
    std::unique_lock lock(mutex_);
    const Kind kind = kind_;
    const File file = file_;
    const std::string path = path_;
    const texture::Background plain{colour_[0], colour_[1], colour_[2], colour_[3], nullptr};
    lock.unlock();

    // Only the first frame waits for the image to load.
    const bool wait = std::exchange(first_, false);
    if (kind == transparent) return last_ = {0, 0, 0, 0, nullptr};
    if (kind == colour) return last_ = hdr ? inHdr(plain) : plain;
    if (kind != picture || !file.valid()) return last_ = {};
    const bool known = wait || isReady(file);
    if (!known && !last_.picture) return last_;

    const std::shared_ptr<const Image> image = known ? file.get() : shown_;
    if (!image) {
        if (std::exchange(unreadable_, path) != path)
            GST_ELEMENT_WARNING(owner, RESOURCE, OPEN_READ,
                                ("Cannot read the background picture \"%s\".", path.c_str()), (nullptr));
        return last_ = {};
    }
    if (image != shown_ || fitted_.width != out.width || fitted_.height != out.height ||
        fitted_.format != out.format) {
        scaled_.resize(size_t(out.width) * size_t(out.height));
        fitted_ = {reinterpret_cast<uint8_t*>(scaled_.data()), out.width * 4, out.width, out.height,
                   out.format};
        texture::Layer layer;
        layer.picture = {reinterpret_cast<uint8_t*>(const_cast<uint32_t*>(image->pixels.data())),
                         image->width * 4, image->width, image->height, texture::Format::bgra};
        layer.crop = {0, 0, image->width, image->height};
        layer.place = texture::fit(image->width, image->height, out.width, out.height, true);
        mixer_.mix(fitted_, {}, {&layer, 1});
        if (hdr) {
            std::vector<uint32_t> bright(scaled_.size());
            fitted_.data = reinterpret_cast<uint8_t*>(bright.data());
            hdrColours().apply({reinterpret_cast<uint8_t*>(scaled_.data()), fitted_.stride, out.width,
                                out.height, out.format},
                               fitted_);
            scaled_ = std::move(bright);
        }
        shown_ = image;
    }
    last_ = {};
    last_.picture = &fitted_;
    return last_;
}

} // namespace vc::elements
