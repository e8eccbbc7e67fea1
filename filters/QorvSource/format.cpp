#include "format.h"
#include "filters/virtualcamera.h"
#include <algorithm>

namespace vc::virtualcamera {
namespace {

std::string key(const char* name)
{
    return std::string("Video Virtual Camera 0/") + name;
}

bool isUpright(Size size)
{
    return size.height > size.width;
}

// In the orientation of the application's video, once it has run.
Size turnedLikeVideo(Size size)
{
    const bool upright = isUpright(size);
    return store().get(uprightKey, upright) == upright ? size : Size{size.height, size.width};
}

} // namespace

std::vector<Size> listedSizes()
{
    const bool upright = isUpright(storedFormat().size);
    std::vector<Size> sizes;
    std::ranges::copy_if(offeredSizes, std::back_inserter(sizes),
                         [&](Size size) { return isUpright(size) == upright; });
    return sizes;
}

Size nearestSize(int64_t width, int64_t height)
{
    for (const Size size : offeredSizes)
        if (size.width == width && size.height == height) return size;
    return std::ranges::min(listedSizes(), {}, [&](Size size) {
        return std::abs(size.width - width) + std::abs(size.height - height);
    });
}

int offeredInterval(int64_t requested)
{
    return std::abs(requested - interval60) < 10 ? interval60 : interval30;
}

Format storedFormat()
{
    store().flush(); // picks up the choice of other clients
    Format format;
    for (const char* name : {"Width", "Height", "FrameInterval"})
        if (!store().contains(key(name))) {
            format.size = turnedLikeVideo(format.size);
            return format;
        }

    const Size size{store().get(key("Width"), 0), store().get(key("Height"), 0)};
    format.size = turnedLikeVideo(std::ranges::count(offeredSizes, size) ? size : Size{1280, 720});
    format.interval = offeredInterval(store().get(key("FrameInterval"), 0));
    if (const int type = store().get(key("FormatType"), 0); type >= 0 && type <= int(PixelFormat::Argb32))
        format.pixels = PixelFormat(type);
    return format;
}

void storeFormat(const Format& format)
{
    store().set(key("FormatType"), int(format.pixels));
    store().set(key("Width"), format.size.width);
    store().set(key("Height"), format.size.height);
    store().set(key("FrameInterval"), format.interval);
    store().flush(); // a client may end without exit()
}

} // namespace vc::virtualcamera
