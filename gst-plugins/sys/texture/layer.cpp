#include "layer.h"

namespace vc::elements {
namespace {

using Settings = PadLayer::Settings;

struct IntProperty {
    const char *name, *description;
    int minimum;
    int Settings::*field;
};
constexpr IntProperty intProperties[] = {
    {"xpos", "Left edge in the output", G_MININT, &Settings::x},
    {"ypos", "Top edge in the output", G_MININT, &Settings::y},
    {"width", "Width in the output, 0 for the frame's own", -1, &Settings::width},
    {"height", "Height in the output, 0 for the frame's own", -1, &Settings::height},
    {"crop-left", "Columns to crop from the source, before it is flipped", 0, &Settings::cropLeft},
    {"crop-top", "Rows to crop from the source", 0, &Settings::cropTop},
    {"crop-right", "Columns to crop from the source", 0, &Settings::cropRight},
    {"crop-bottom", "Rows to crop from the source", 0, &Settings::cropBottom},
    {"crop-base-width", "The width that the crop refers to, 0 for the frame's own", 0,
     &Settings::cropBaseWidth},
    {"crop-base-height", "The height that the crop refers to, 0 for the frame's own", 0,
     &Settings::cropBaseHeight},
    {"flip-method",
     "0 none, 1 clockwise, 2 half turn, 3 counterclockwise, 4 horizontal, 5 vertical, 2002 and 2003 diagonal",
     0, &Settings::flip},
};
enum { ALPHA = std::size(intProperties) + 1, IGNORE_FRAMES, IMAGE, IMAGE_LOCK, IMAGE_UNLOCK };

// An image has no caps; its video meta describes it.
bool mapImage(GstBuffer* buffer, GstVideoFrame& frame)
{
    const GstVideoMeta* meta = gst_buffer_get_video_meta(buffer);
    GstVideoInfo info;
    return meta && (meta->format == GST_VIDEO_FORMAT_BGRA || meta->format == GST_VIDEO_FORMAT_RGB10A2_LE) &&
           gst_video_info_set_format(&info, meta->format, meta->width, meta->height) &&
           gst_video_frame_map(&frame, &info, buffer, GST_MAP_READ);
}

} // namespace

texture::Flip flipOf(int method)
{
    using texture::Flip;
    if (method == 2002) return Flip::upperLeft;
    if (method == 2003) return Flip::upperRight;
    return method >= 1 && method <= 5 ? Flip(method) : Flip::none;
}

void PadLayer::install(GObjectClass* type)
{
    const auto both = GParamFlags(G_PARAM_READWRITE | GST_PARAM_CONTROLLABLE | G_PARAM_STATIC_STRINGS);
    const auto write = GParamFlags(G_PARAM_WRITABLE | G_PARAM_STATIC_STRINGS);
    const auto add = [type](guint id, GParamSpec* spec) { g_object_class_install_property(type, id, spec); };
    guint id = 0;
    for (const auto& [name, description, minimum, field] : intProperties)
        add(++id, g_param_spec_int(name, name, description, minimum, G_MAXINT, 0, both));
    add(ALPHA, g_param_spec_double("alpha", "alpha", "Opacity", 0, 1, 1, both));
    add(IGNORE_FRAMES,
        g_param_spec_boolean("ignore", "ignore", "Hide this pad; it only provides timing", FALSE, both));
    add(IMAGE, g_param_spec_boxed("image-buffer", "image-buffer",
                                  "A premultiplied image with video meta to show instead of the frames",
                                  GST_TYPE_BUFFER, write));
    add(IMAGE_LOCK,
        g_param_spec_boolean("image-lock", "image-lock", "Set before redrawing the image", FALSE, write));
    add(IMAGE_UNLOCK,
        g_param_spec_boolean("image-unlock", "image-unlock", "Set after redrawing the image", FALSE, write));
}

void PadLayer::set(guint id, const GValue* value)
{
    if (id >= IMAGE) setImage(id, value);
    const std::lock_guard lock(settingsMutex_);
    if (id == IMAGE)
        settings_.hasImage = g_value_get_boxed(value);
    else if (id == ALPHA)
        settings_.alpha = g_value_get_double(value);
    else if (id == IGNORE_FRAMES)
        settings_.ignore = g_value_get_boolean(value);
    else if (id < ALPHA)
        settings_.*intProperties[id - 1].field = g_value_get_int(value);
}

void PadLayer::setImage(guint id, const GValue* value)
{
    const std::lock_guard lock(imageMutex_);
    if (id == IMAGE) {
        image_ = addRef(GST_BUFFER(g_value_get_boxed(value)));
        imageCopy_.reset();
    } else if (!g_value_get_boolean(value)) {
        return;
    } else if (id == IMAGE_UNLOCK) {
        imageCopy_.reset();
    } else if (image_ && !imageCopy_) {
        imageCopy_.reset(gst_buffer_copy_deep(image_.get()));
    }
}

void PadLayer::get(guint id, GValue* value) const
{
    const std::lock_guard lock(settingsMutex_);
    if (id == ALPHA)
        g_value_set_double(value, settings_.alpha);
    else if (id == IGNORE_FRAMES)
        g_value_set_boolean(value, settings_.ignore);
    else
        g_value_set_int(value, settings_.*intProperties[id - 1].field);
}

texture::Layer PadLayer::Settings::place(int width, int height) const
{
    texture::Layer layer;
    const auto scaled = [](int crop, int size, int base) {
        return int(std::min<int64_t>(base > 0 ? int64_t(crop) * size / base : crop, size));
    };
    const int left = scaled(cropLeft, width, cropBaseWidth);
    const int top = scaled(cropTop, height, cropBaseHeight);
    layer.crop = {left, top, width - left - scaled(cropRight, width, cropBaseWidth),
                  height - top - scaled(cropBottom, height, cropBaseHeight)};
    layer.flip = flipOf(flip);
    layer.opacity = alpha;
    layer.place = {x, y, layer.crop.width, layer.crop.height};
    if (texture::turnsSideways(layer.flip)) std::swap(layer.place.width, layer.place.height);
    if (this->width > 0) layer.place.width = this->width;
    if (this->height > 0) layer.place.height = this->height;
    return layer;
}

PadLayer::Settings PadLayer::settings() const
{
    const std::lock_guard lock(settingsMutex_);
    return settings_;
}

Composition::~Composition()
{
    for (Image& image : images_) gst_video_frame_unmap(&image.frame);
}

void Composition::add(PadLayer& pad, const PadLayer::Settings& settings, const GstVideoFrame* frame)
{
    if (settings.ignore) return;
    std::unique_lock lock(pad.imageMutex_);
    if (settings.hasImage) {
        GstBuffer* const buffer = pad.imageCopy_ ? pad.imageCopy_.get() : pad.image_.get();
        if (!buffer) return; // removed since the settings were read; the frames behind a text are opaque
        Image& image = images_.emplace_back();
        if (!mapImage(buffer, image.frame)) return images_.pop_back();
        image.lock = std::move(lock);
        addLayer(settings, image.frame, texture::Alpha::premultiplied);
    } else if (frame) {
        addLayer(settings, *frame, alphaOf(frame->buffer));
        streamed_.push_back({&pad.still_, frame->buffer, layers_.size() - 1});
    }
}

void Composition::addLayer(const PadLayer::Settings& settings, const GstVideoFrame& frame,
                           texture::Alpha alpha)
{
    texture::Layer layer = settings.place(GST_VIDEO_FRAME_WIDTH(&frame), GST_VIDEO_FRAME_HEIGHT(&frame));
    if (!isYuv8(frame.info) || !coloursOf(frame.info, layer.colours))
        layer.picture = picture(frame);
    else
        layer.yuv = yuv(frame);
    layer.alpha = alpha;
    layers_.push_back(layer);
}

bool Composition::render(GstElement* owner, BackgroundSetting& setting, texture::Mixer& mixer,
                         EncoderCopies& copies, const GstVideoInfo& info, GstBuffer* buffer)
{
    GstVideoFrame frame;
    if (!gst_video_frame_map(&frame, &info, buffer,
                             GstMapFlags(GST_MAP_WRITE | int(GST_VIDEO_FRAME_MAP_FLAG_NO_REF))))
        return false;
    const texture::Picture out = picture(frame);
    for (const auto& [still, input, layer] : streamed_) still->replace(layers_[layer], input, out.format);
    const texture::Background background = setting.under(owner, out, out.format == texture::Format::rgb10a2);
    mixer.mix(out, background, layers_, copies.begin(info));
    gst_video_frame_unmap(&frame);
    copies.end(buffer);
    if (!background.picture && background.alpha < 1) markPremultiplied(buffer);
    return true;
}

} // namespace vc::elements
