#include "image.h"
#include "kernels/rows.h"
#include "platform/paths/paths.h"
#include "platform/rows/rows.h"
#include <png.h>

namespace vc::virtualcamera {
namespace {

// As an argument, since the compiler makes slower code of constant factors.
constexpr YuvWeights rec601{{1604, 8259, 4207}, {7196, -4768, -2428}, {-1172, -6024, 7196}};

std::optional<Image> loadPng(const std::filesystem::path& file)
{
    constexpr unsigned largest = 8192;
    png_image png{.version = PNG_IMAGE_VERSION};
    const std::unique_ptr<png_image, decltype(&png_image_free)> release(&png, png_image_free);
    if (!png_image_begin_read_from_file(&png, file.c_str()) || png.width > largest || png.height > largest)
        return {};
    png.format = PNG_FORMAT_BGRA;
    Image image;
    image.resize({int(png.width), int(png.height)});
    if (!png_image_finish_read(&png, nullptr, image.pixels.data(), 0, nullptr)) return {};
    return image;
}

void scaleNearest(const Image& from, Image& to)
{
    uint32_t* pixel = to.pixels.data();
    for (int y = 0; y < to.size.height; ++y) {
        const uint32_t* row = &from.pixels[size_t(y * from.size.height / to.size.height) * from.size.width];
        for (int x = 0; x < to.size.width; ++x) *pixel++ = row[x * from.size.width / to.size.width];
    }
}

} // namespace

void convert(const texture::Picture& from, const Format& format, uint8_t* to)
{
    using video::KernelSet;
    const KernelSet set = video::bestKernelSet();
    rows::run(from.height, 64, [&](int first, int end) {
        for (long y = first; y < end; ++y) {
            const auto* in = reinterpret_cast<const uint32_t*>(from.data + y * from.stride);
            uint8_t* const out = to + y * format.stride();
            switch (format.pixels) {
            case PixelFormat::Yuy2:
                VC_PICK_KERNEL(set, rowToYuy2)(in, out, from.width, rec601);
                break;
            case PixelFormat::Rgb24:
                VC_PICK_KERNEL(set, rowToRgb24)(in, out, from.width);
                break;
            case PixelFormat::Argb32:
                std::memcpy(out, in, format.stride());
                break;
            }
        }
    });
}

Image placeholder(Size size)
{
    Image image;
    image.resize(size, 0xff1f1f1f);
    const char* name = size.width < size.height ? "NoDeviceVirtualPortrait.png" : "NoDeviceVirtual.png";
    if (const auto picture = loadPng(paths::program() / name)) scaleNearest(*picture, image);
    return image;
}

} // namespace vc::virtualcamera
