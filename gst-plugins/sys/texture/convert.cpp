/*
d3d11colorconvert: changes the pixel format of textures, on all threads.

    gst-launch-1.0 videotestsrc num-buffers=30 ! video/x-raw,format=YUY2 ! d3d11upload ! d3d11colorconvert ! \
        d3d11download ! video/x-raw,format=NV12 ! fakesink

d3d11scale: changes their size. A fixed pixel-aspect-ratio downstream adds black bars if the aspect ratio
differs; without one the pixel aspect ratio is adapted.

    gst-launch-1.0 d3d11testsrc num-buffers=30 ! d3d11scale ! d3d11download ! \
        video/x-raw,width=640,height=640,pixel-aspect-ratio=1/1 ! fakesink
*/
#include "encoder-copy.h"
#include "platform/rows/rows.h"
#include <gst/video/gstvideofilter.h>
#include <utility>

namespace vc::elements {
namespace {

struct Convert {
    GstVideoFilter filter;
    GstVideoConverter* converter; // null for the conversions that platform/texture does faster
    DeferredConversion* deferred; // from YUV; the frame is converted when somebody reads it
    bool isConverted;             // the frame that is being transformed; for the streaming thread
};

// The unchanged caps come first, so that passthrough is preferred.
template <bool scales>
GstCaps* transformCaps(GstBaseTransform*, GstPadDirection, GstCaps* caps, GstCaps* filter)
{
    GstCaps* result = gst_caps_copy(caps);
    for (guint i = 0; i < gst_caps_get_size(caps); ++i) {
        GstStructure* open = gst_structure_copy(gst_caps_get_structure(caps, i));
        if constexpr (scales) {
            gst_structure_set(open, "width", GST_TYPE_INT_RANGE, 1, G_MAXINT, "height", GST_TYPE_INT_RANGE, 1,
                              G_MAXINT, nullptr);
            if (gst_structure_has_field(open, "pixel-aspect-ratio"))
                gst_structure_set(open, "pixel-aspect-ratio", GST_TYPE_FRACTION_RANGE, 1, G_MAXINT, G_MAXINT,
                                  1, nullptr);
        } else {
            gst_structure_remove_fields(open, "format", "colorimetry", "chroma-site", nullptr);
        }
        result = gst_caps_merge_structure_full(result, open, gst_caps_features_new(TEXTURE_FEATURE, nullptr));
    }
    return applyFilter(result, filter);
}

const GstVideoFormatInfo* formatOf(const GstStructure* structure)
{
    const char* name = gst_structure_get_string(structure, "format");
    const GstVideoFormat format = name ? gst_video_format_from_string(name) : GST_VIDEO_FORMAT_UNKNOWN;
    return format == GST_VIDEO_FORMAT_UNKNOWN ? nullptr : gst_video_format_get_info(format);
}

// Chooses the allowed format with the smallest loss.
void chooseFormat(GstStructure* out, const GstVideoFormatInfo* in)
{
    const GValue* formats = gst_structure_get_value(out, "format");
    if (!formats || !GST_VALUE_HOLDS_LIST(formats)) return;
    int best = G_MAXINT;
    const char* chosen = nullptr;
    for (guint i = 0; i < gst_value_list_get_size(formats); ++i) {
        const char* name = g_value_get_string(gst_value_list_get_value(formats, i));
        const auto* info = gst_video_format_get_info(gst_video_format_from_string(name));
        const auto differs = [&](GstVideoFormatFlags flag) {
            return (info->flags & flag) != (in->flags & flag);
        };
        const int loss = (info == in ? 0 : 1) + 2 * differs(GST_VIDEO_FORMAT_FLAG_ALPHA) +
                         4 * (info->w_sub[1] + info->h_sub[1] > in->w_sub[1] + in->h_sub[1]) +
                         8 * (differs(GST_VIDEO_FORMAT_FLAG_YUV) || differs(GST_VIDEO_FORMAT_FLAG_RGB)) +
                         16 * (info->bits < in->bits) + 32 * !!(info->flags & GST_VIDEO_FORMAT_FLAG_COMPLEX);
        if (loss < best) best = loss, chosen = name;
    }
    if (chosen) gst_structure_set(out, "format", G_TYPE_STRING, std::string(chosen).c_str(), nullptr);
}

GstCaps* fixateFormat(GstBaseTransform*, GstPadDirection direction, GstCaps* caps, GstCaps* other)
{
    const GstStructure* in = gst_caps_get_structure(caps, 0);
    other = gst_caps_make_writable(gst_caps_truncate(other));
    GstStructure* out = gst_caps_get_structure(other, 0);
    const auto* inFormat = formatOf(in);
    if (inFormat) chooseFormat(out, inFormat);
    other = gst_caps_fixate(other);
    if (direction != GST_PAD_SINK || !inFormat) return other;

    // Colorimetry and chroma site are kept unless the conversion is between RGB and YUV.
    out = gst_caps_get_structure(other, 0);
    const auto* outFormat = formatOf(out);
    if (outFormat && GST_VIDEO_FORMAT_INFO_IS_YUV(outFormat) == GST_VIDEO_FORMAT_INFO_IS_YUV(inFormat))
        for (const char* field : {"colorimetry", "chroma-site"})
            if (const GValue* value = gst_structure_get_value(in, field);
                value && !gst_structure_has_field(out, field))
                gst_structure_set_value(out, field, value);
    return other;
}

// Fixates the open ones of width, height and pixel aspect ratio, keeping the display aspect ratio.
GstCaps* fixateSize(GstBaseTransform*, GstPadDirection, GstCaps* caps, GstCaps* other)
{
    const GstStructure* in = gst_caps_get_structure(caps, 0);
    other = gst_caps_make_writable(gst_caps_truncate(other));
    GstStructure* out = gst_caps_get_structure(other, 0);
    int inWidth = 0, inHeight = 0, parN = 1, parD = 1, width = 0, height = 0;
    gst_structure_get_int(in, "width", &inWidth);
    gst_structure_get_int(in, "height", &inHeight);
    gst_structure_get_fraction(in, "pixel-aspect-ratio", &parN, &parD);
    if (inWidth <= 0 || inHeight <= 0) return gst_caps_fixate(other);

    const bool hasWidth = gst_structure_get_int(out, "width", &width);
    const bool hasHeight = gst_structure_get_int(out, "height", &height);
    int outN = 1, outD = 1;
    const bool hasRatio = gst_structure_get_fraction(out, "pixel-aspect-ratio", &outN, &outD);
    const double shape = double(inWidth) * parN / parD / inHeight, pixel = double(outN) / outD;
    if (!hasWidth) {
        const int wanted = hasHeight ? int(height * shape / pixel + .5) : inWidth;
        gst_structure_fixate_field_nearest_int(out, "width", wanted);
        gst_structure_get_int(out, "width", &width);
    }
    if (!hasHeight) {
        const int wanted = hasWidth ? int(width / shape * pixel + .5) : inHeight;
        gst_structure_fixate_field_nearest_int(out, "height", wanted);
        gst_structure_get_int(out, "height", &height);
    }
    if (!hasRatio) {
        gst_util_fraction_multiply(inWidth, inHeight, parN, parD, &outN, &outD);
        gst_util_fraction_multiply(outN, outD, height, width, &outN, &outD);
        if (gst_structure_has_field(out, "pixel-aspect-ratio"))
            gst_structure_fixate_field_nearest_fraction(out, "pixel-aspect-ratio", outN, outD);
        else if (outN != outD)
            gst_structure_set(out, "pixel-aspect-ratio", GST_TYPE_FRACTION, outN, outD, nullptr);
    }
    return gst_caps_fixate(other);
}

// ---- the conversions between cameras, the mix and encoders

bool isMixed(const GstVideoInfo& info)
{
    return GST_VIDEO_INFO_FORMAT(&info) == GST_VIDEO_FORMAT_BGRA ||
           GST_VIDEO_INFO_FORMAT(&info) == GST_VIDEO_FORMAT_RGB10A2_LE;
}

bool isFromYuv(const GstVideoInfo& in, const GstVideoInfo& out)
{
    texture::YuvColours colours;
    return in.width == out.width && in.height == out.height && isYuv8(in) &&
           GST_VIDEO_INFO_FORMAT(&out) == GST_VIDEO_FORMAT_BGRA && coloursOf(in, colours);
}

bool hasFastPath(const GstVideoInfo& in, const GstVideoInfo& out)
{
    if (in.width != out.width || in.height != out.height) return false;
    return (isMixed(in) && isMixed(out)) || isFromYuv(out, in);
}

void reset(Convert* self)
{
    g_clear_pointer(&self->converter, gst_video_converter_free);
    delete std::exchange(self->deferred, nullptr);
}

gboolean setInfo(GstVideoFilter* filter, GstCaps*, GstVideoInfo* in, GstCaps*, GstVideoInfo* out)
{
    auto* self = reinterpret_cast<Convert*>(filter);
    reset(self);
    if (isFromYuv(*in, *out)) self->deferred = new DeferredConversion(*in);
    if (self->deferred || gst_video_info_is_equal(in, out) || hasFastPath(*in, *out)) return TRUE;

    const auto bars =
        texture::fit(double(GST_VIDEO_INFO_WIDTH(in)) * GST_VIDEO_INFO_PAR_N(in) * GST_VIDEO_INFO_PAR_D(out),
                     double(GST_VIDEO_INFO_HEIGHT(in)) * GST_VIDEO_INFO_PAR_D(in) * GST_VIDEO_INFO_PAR_N(out),
                     GST_VIDEO_INFO_WIDTH(out), GST_VIDEO_INFO_HEIGHT(out));
    GstStructure* options = gst_structure_new(
        "options", GST_VIDEO_CONVERTER_OPT_THREADS, G_TYPE_UINT, guint(rows::threads()),
        GST_VIDEO_CONVERTER_OPT_RESAMPLER_METHOD, GST_TYPE_VIDEO_RESAMPLER_METHOD,
        GST_VIDEO_RESAMPLER_METHOD_LINEAR, GST_VIDEO_CONVERTER_OPT_DITHER_METHOD,
        GST_TYPE_VIDEO_DITHER_METHOD, GST_VIDEO_DITHER_NONE, GST_VIDEO_CONVERTER_OPT_DEST_X, G_TYPE_INT,
        bars.x, GST_VIDEO_CONVERTER_OPT_DEST_Y, G_TYPE_INT, bars.y, GST_VIDEO_CONVERTER_OPT_DEST_WIDTH,
        G_TYPE_INT, bars.width, GST_VIDEO_CONVERTER_OPT_DEST_HEIGHT, G_TYPE_INT, bars.height, nullptr);
    self->converter = gst_video_converter_new(in, out, options);
    if (!self->converter)
        GST_ERROR_OBJECT(self, "cannot convert %s to %s", GST_VIDEO_INFO_NAME(in), GST_VIDEO_INFO_NAME(out));
    return self->converter != nullptr;
}

GstFlowReturn transformFrame(GstVideoFilter* filter, GstVideoFrame* in, GstVideoFrame* out)
{
    texture::YuvColours colours;
    if (GstVideoConverter* converter = reinterpret_cast<Convert*>(filter)->converter)
        gst_video_converter_frame(converter, in, out);
    else if (isMixed(in->info) && isMixed(out->info))
        texture::copy(picture(*in), picture(*out));
    else if (isYuv8(in->info) && coloursOf(in->info, colours)) // there was no memory to defer it
        texture::fromYuv(yuv(*in), colours, picture(*out));
    else if (coloursOf(out->info, colours))
        texture::toYuv(picture(*in), colours, yuv(*out));
    return GST_FLOW_OK;
}

// Some frames need no conversion here: see yuv-frame.h and encoder-copy.h.
GstPtr<GstBuffer> findConverted(const Convert& self, GstBuffer* in)
{
    if (self.deferred) return self.deferred->defer(in);
    const GstVideoInfo &from = self.filter.in_info, &to = self.filter.out_info;
    return isFromYuv(to, from) ? takeEncoderCopy(in, to) : nullptr;
}

GstFlowReturn prepareOutput(GstBaseTransform* transform, GstBuffer* in, GstBuffer** out)
{
    auto* const self = reinterpret_cast<Convert*>(transform);
    GstPtr<GstBuffer> converted =
        gst_base_transform_is_passthrough(transform) ? nullptr : findConverted(*self, in);
    self->isConverted = converted != nullptr;
    if (!converted)
        return GST_BASE_TRANSFORM_CLASS(g_type_class_peek(GST_TYPE_VIDEO_FILTER))
            ->prepare_output_buffer(transform, in, out);
    *out = converted.release();
    return GST_BASE_TRANSFORM_GET_CLASS(transform)->copy_metadata(transform, in, *out) ? GST_FLOW_OK
                                                                                       : GST_FLOW_ERROR;
}

GstFlowReturn transformBuffer(GstBaseTransform* transform, GstBuffer* in, GstBuffer* out)
{
    if (reinterpret_cast<Convert*>(transform)->isConverted) return GST_FLOW_OK;
    return GST_BASE_TRANSFORM_CLASS(g_type_class_peek(GST_TYPE_VIDEO_FILTER))->transform(transform, in, out);
}

gboolean stop(GstBaseTransform* transform)
{
    reset(reinterpret_cast<Convert*>(transform));
    return TRUE;
}

template <bool scales>
void classInit(gpointer type, gpointer)
{
    auto* element = GST_ELEMENT_CLASS(type);
    gst_element_class_add_static_pad_template(element, &textureSink);
    gst_element_class_add_static_pad_template(element, &textureSrc);
    gst_element_class_set_static_metadata(
        element, scales ? "Texture scaler" : "Texture format converter",
        scales ? "Filter/Converter/Video/Scaler" : "Filter/Converter/Video",
        scales ? "Changes the size of textures" : "Changes the pixel format of textures", "Quorvane");
    auto* transform = GST_BASE_TRANSFORM_CLASS(type);
    transform->transform_caps = transformCaps<scales>;
    transform->fixate_caps = scales ? fixateSize : fixateFormat;
    transform->passthrough_on_same_caps = TRUE;
    transform->prepare_output_buffer = prepareOutput;
    transform->transform = transformBuffer;
    transform->decide_allocation = decideOnPool;
    transform->stop = stop;
    auto* filter = GST_VIDEO_FILTER_CLASS(type);
    filter->set_info = setInfo;
    filter->transform_frame = transformFrame;
}

template <bool scales>
GType type(const char* name)
{
    return g_type_register_static_simple(GST_TYPE_VIDEO_FILTER, name, sizeof(GstVideoFilterClass),
                                         classInit<scales>, sizeof(Convert), nullptr, GTypeFlags(0));
}

} // namespace

bool registerConvertAndScale(GstPlugin* plugin)
{
    return gst_element_register(plugin, "d3d11colorconvert", GST_RANK_NONE,
                                type<false>("VcTextureConvert")) &&
           gst_element_register(plugin, "d3d11scale", GST_RANK_NONE, type<true>("VcTextureScale"));
}

} // namespace vc::elements
