#include "compositor.h"

namespace vc::elements {

void PadImage::set(GstBuffer* buffer)
{
    std::lock_guard lock(reading);
    gst_buffer_replace(&buffer_, buffer);
    gst_buffer_replace(&frozen_, nullptr);
}

void PadImage::lock()
{
    std::lock_guard lock(reading);
    if (!buffer_ || frozen_) return;
    frozen_ = gst_buffer_copy_deep(buffer_);
}

void PadImage::unlock()
{
    std::lock_guard lock(reading);
    gst_buffer_replace(&frozen_, nullptr);
}

GstBuffer* PadImage::get()
{
    return frozen_ ? frozen_ : buffer_;
}

texture::Flip flipOf(int method)
{
    using texture::Flip;
    if (method == 2002) return Flip::upperLeft;
    if (method == 2003) return Flip::upperRight;
    return method >= 1 && method <= 5 ? Flip(method) : Flip::none;
}

texture::Layer layerOf(CompositorPad* pad, int width, int height)
{
    const Locked lock(pad);
    texture::Layer layer;
    layer.crop = {pad->cropLeft, pad->cropTop, width - pad->cropLeft - pad->cropRight,
                  height - pad->cropTop - pad->cropBottom};
    layer.flip = flipOf(pad->flip);
    layer.opacity = pad->alpha;
    layer.place = {pad->x, pad->y, layer.crop.width, layer.crop.height};
    if (texture::turnsSideways(layer.flip)) std::swap(layer.place.width, layer.place.height);
    if (pad->width > 0) layer.place.width = pad->width;
    if (pad->height > 0) layer.place.height = pad->height;
    return layer;
}

G_DEFINE_TYPE(CompositorPad, vc_compositor_pad, GST_TYPE_VIDEO_AGGREGATOR_PAD)

namespace {

struct Number {
    const char *name, *text;
    int least;
    int CompositorPad::*field;
};
constexpr Number numbers[] = {
    {"xpos", "Left edge in the output", G_MININT, &CompositorPad::x},
    {"ypos", "Upper edge in the output", G_MININT, &CompositorPad::y},
    {"width", "Width in the output, 0 for the picture's own", -1, &CompositorPad::width},
    {"height", "Height in the output, 0 for the picture's own", -1, &CompositorPad::height},
    {"crop-left", "Columns of the source to cut off, before it is turned", 0, &CompositorPad::cropLeft},
    {"crop-top", "Rows of the source to cut off", 0, &CompositorPad::cropTop},
    {"crop-right", "Columns of the source to cut off", 0, &CompositorPad::cropRight},
    {"crop-bottom", "Rows of the source to cut off", 0, &CompositorPad::cropBottom},
    {"flip-method",
     "0 none, 1 clockwise, 2 half turn, 3 counterclockwise, 4 horizontal, 5 vertical, 2002 and 2003 diagonal",
     0, &CompositorPad::flip},
};
enum { ALPHA = std::size(numbers) + 1, IGNORE_FRAMES, IMAGE, LOCK, UNLOCK };

void setProperty(GObject* object, guint id, const GValue* value, GParamSpec* spec)
{
    auto* pad = reinterpret_cast<CompositorPad*>(object);
    switch (id) {
    case IMAGE:
        return pad->image->set(GST_BUFFER(g_value_get_boxed(value)));
    case LOCK:
        if (g_value_get_boolean(value)) pad->image->lock();
        return;
    case UNLOCK:
        if (g_value_get_boolean(value)) pad->image->unlock();
        return;
    }
    const Locked lock(pad);
    if (id == ALPHA)
        pad->alpha = g_value_get_double(value);
    else if (id == IGNORE_FRAMES)
        pad->ignore = g_value_get_boolean(value);
    else
        pad->*numbers[id - 1].field = g_value_get_int(value);
}

void getProperty(GObject* object, guint id, GValue* value, GParamSpec* spec)
{
    auto* pad = reinterpret_cast<CompositorPad*>(object);
    const Locked lock(pad);
    if (id == ALPHA)
        g_value_set_double(value, pad->alpha);
    else if (id == IGNORE_FRAMES)
        g_value_set_boolean(value, pad->ignore);
    else
        g_value_set_int(value, pad->*numbers[id - 1].field);
}

void finalize(GObject* object)
{
    delete reinterpret_cast<CompositorPad*>(object)->image;
    delete reinterpret_cast<CompositorPad*>(object)->still;
    G_OBJECT_CLASS(vc_compositor_pad_parent_class)->finalize(object);
}

} // namespace

static void vc_compositor_pad_class_init(CompositorPadClass* type)
{
    auto* object = G_OBJECT_CLASS(type);
    object->set_property = setProperty;
    object->get_property = getProperty;
    object->finalize = finalize;
    const auto both = GParamFlags(G_PARAM_READWRITE | GST_PARAM_CONTROLLABLE | G_PARAM_STATIC_STRINGS);
    const auto write = GParamFlags(G_PARAM_WRITABLE | G_PARAM_STATIC_STRINGS);
    for (guint i = 0; i < std::size(numbers); ++i)
        g_object_class_install_property(object, i + 1,
                                        g_param_spec_int(numbers[i].name, numbers[i].name, numbers[i].text,
                                                         numbers[i].least, G_MAXINT, 0, both));
    g_object_class_install_property(object, ALPHA,
                                    g_param_spec_double("alpha", "alpha", "Opacity", 0, 1, 1, both));
    g_object_class_install_property(object, IGNORE_FRAMES,
                                    g_param_spec_boolean("ignore", "ignore",
                                                         "Show nothing of this pad; it only keeps the time",
                                                         FALSE, both));
    g_object_class_install_property(
        object, IMAGE,
        g_param_spec_boxed("image-buffer", "image-buffer",
                           "A premultiplied picture with video meta that is shown in place of the frames",
                           GST_TYPE_BUFFER, write));
    g_object_class_install_property(
        object, LOCK,
        g_param_spec_boolean("image-lock", "image-lock", "Set before redrawing the image", FALSE, write));
    g_object_class_install_property(
        object, UNLOCK,
        g_param_spec_boolean("image-unlock", "image-unlock", "Set after redrawing it", FALSE, write));
}

static void vc_compositor_pad_init(CompositorPad* pad)
{
    const Locked lock(pad);
    pad->alpha = 1;
    pad->image = new PadImage;
    pad->still = new Still;
}

} // namespace vc::elements
