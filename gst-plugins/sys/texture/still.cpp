#include "still.h"

namespace vc::elements {
namespace {

constexpr int64_t mostPixels = 4096 * 4096; // of a picture that is zoomed in, only a part is needed

bool isAsItIs(const texture::Layer& layer, texture::Format format)
{
    return layer.flip == texture::Flip::none && layer.picture.format == format &&
           layer.place.width == layer.crop.width && layer.place.height == layer.crop.height;
}

bool looksLike(const texture::Layer& a, const texture::Layer& b)
{
    return a.picture.data == b.picture.data && a.picture.stride == b.picture.stride &&
           a.picture.width == b.picture.width && a.picture.height == b.picture.height && a.crop == b.crop &&
           a.flip == b.flip && a.alpha == b.alpha && a.place.width == b.place.width &&
           a.place.height == b.place.height;
}

} // namespace

void Still::forget()
{
    if (memory_) gst_memory_unref(memory_);
    memory_ = nullptr;
    copy_ = {};
    std::vector<uint32_t>().swap(pixels_);
}

void Still::replace(texture::Layer& layer, GstBuffer* buffer, texture::Format format)
{
    if (isAsItIs(layer, format) || !looksLike(layer, seen_) || (copy_.data && copy_.format != format)) {
        forget();
        seen_ = layer;
        return;
    }
    const int width = layer.place.width, height = layer.place.height;
    if (!memory_) {
        // Perhaps another picture in the same memory. As long as we hold that, nobody writes into it.
        memory_ = gst_memory_ref(gst_buffer_peek_memory(buffer, 0));
        return;
    }
    if (!copy_.data) {
        if (int64_t(width) * height > mostPixels) return;
        pixels_.resize(size_t(width) * height);
        copy_ = {reinterpret_cast<uint8_t*>(pixels_.data()), width * 4, width, height, format};
        texture::Layer whole = layer;
        whole.place = {0, 0, width, height};
        whole.opacity = 1;
        mixer_.mix(copy_, {0, 0, 0, 0}, {&whole, 1});
    }
    layer.picture = copy_;
    layer.crop = {0, 0, width, height};
    layer.flip = texture::Flip::none;
    layer.alpha = texture::Alpha::premultiplied;
}

} // namespace vc::elements
