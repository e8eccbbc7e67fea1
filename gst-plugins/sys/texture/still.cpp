#include "still.h"

namespace vc::elements {
namespace {

constexpr int64_t maxPixels = 4096 * 4096; // a larger layer is zoomed in and mostly invisible

bool needsNoScaling(const texture::Layer& layer, texture::Format format)
{
    return layer.flip == texture::Flip::none && (layer.yuv.luma || layer.picture.format == format) &&
           layer.place.width == layer.crop.width && layer.place.height == layer.crop.height;
}

bool isSameLayer(const texture::Layer& a, const texture::Layer& b)
{
    return a.picture.data == b.picture.data && a.picture.stride == b.picture.stride &&
           a.picture.width == b.picture.width && a.picture.height == b.picture.height &&
           a.yuv.luma == b.yuv.luma && a.colours == b.colours && a.crop == b.crop && a.flip == b.flip &&
           a.alpha == b.alpha && a.place.width == b.place.width && a.place.height == b.place.height;
}

} // namespace

void Still::reset()
{
    held_.reset();
    copy_ = {};
    std::vector<uint32_t>().swap(pixels_);
}

void Still::replace(texture::Layer& layer, GstBuffer* buffer, texture::Format format)
{
    if (needsNoScaling(layer, format) || !isSameLayer(layer, seen_) ||
        (copy_.data && copy_.format != format)) {
        reset();
        seen_ = layer;
        return;
    }
    const int width = layer.place.width, height = layer.place.height;
    if (!held_) {
        // The memory may have been reused for another frame. Holding the buffer prevents that from now on; a
        // pool would reuse memory that is merely referenced.
        held_ = addRef(buffer);
        return;
    }
    if (!copy_.data) {
        if (int64_t(width) * height > maxPixels) return;
        pixels_.resize(size_t(width) * height);
        copy_ = {reinterpret_cast<uint8_t*>(pixels_.data()), width * 4, width, height, format};
        texture::Layer whole = layer;
        whole.place = {0, 0, width, height};
        whole.opacity = 1;
        mixer_.mix(copy_, {0, 0, 0, 0}, {&whole, 1});
    }
    layer.picture = copy_;
    layer.yuv = {};
    layer.crop = {0, 0, width, height};
    layer.flip = texture::Flip::none;
    layer.alpha = texture::Alpha::premultiplied;
}

} // namespace vc::elements
