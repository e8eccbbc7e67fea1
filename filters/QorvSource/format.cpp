#include "format.h"
#include "platform/settings/settings.h"
#include <algorithm>

namespace vc::virtualcamera {
namespace {

settings::Store& store()
{
    return settings::store("VirtualCamera");
}

std::string key(const char* name)
{
    return std::string("Video Virtual Camera 0/") + name;
}

} // namespace

Size nearestSize(int64_t width, int64_t height)
{
    return std::ranges::min(offeredSizes, {}, [&](Size size) {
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
        if (!store().contains(key(name))) return format;

    const Size size{store().get(key("Width"), 0), store().get(key("Height"), 0)};
    format.size = std::ranges::count(offeredSizes, size) ? size : Size{1280, 720};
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
