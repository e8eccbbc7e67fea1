// A stand-in for NVIDIA's Video Effects SDK, which runs only on its cards. The person is where a pixel's blue
// is above 127, and the blur replaces all else by the strength in percent. The function that KIT_FAILS names
// returns -5. Unloading it while an object is alive ends the process.
#include "platform/api.h"
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <map>
#include <string>
#include <vector>

namespace {

struct Image {
    unsigned width, height;
    int format;
    unsigned place;
    std::vector<std::uint8_t> own;
    std::uint8_t* pixels;
    int pitch;

    int bytesPerPixel() const { return format == 5 ? 3 : 1; }
    std::uint8_t* at(unsigned x, unsigned y) const { return pixels + y * pitch + x * bytesPerPixel(); }
};

struct Effect {
    std::string name, models;
    float strength = 0;
    bool hasStream = false, loaded = false;
    std::map<std::string, Image*> images;
};

int alive = 0;
[[gnu::destructor]] void checkLeaks()
{
    if (alive) std::abort();
}

int result(const char* function, bool success = true)
{
    const char* const failing = std::getenv("KIT_FAILS");
    return success && !(failing && std::strcmp(failing, function) == 0) ? 0 : -5;
}

} // namespace

extern "C" {
VC_API int NvVFX_CreateEffect(const char* name, Effect** effect)
{
    if (const int status = result(name)) return status;
    ++alive;
    *effect = new Effect{name};
    return 0;
}
VC_API void NvVFX_DestroyEffect(Effect* effect)
{
    --alive;
    delete effect;
}
VC_API int NvVFX_SetU32(Effect*, const char* name, unsigned)
{
    return result(__func__, !std::strcmp(name, "Mode"));
}
VC_API int NvVFX_SetF32(Effect* effect, const char*, float value)
{
    effect->strength = value;
    effect->loaded = false;
    return result(__func__);
}
VC_API int NvVFX_SetString(Effect* effect, const char*, const char* value)
{
    effect->models = value;
    return result(__func__);
}
VC_API int NvVFX_GetString(Effect*, const char*, const char** value)
{
    *value = "";
    return result(__func__);
}
VC_API int NvVFX_SetImage(Effect* effect, const char* name, Image* image)
{
    effect->images[name] = image;
    return result(__func__, image->place == 1);
}
VC_API int NvVFX_SetCudaStream(Effect* effect, const char*, void* stream)
{
    effect->hasStream = stream;
    return result(__func__);
}
VC_API int NvVFX_Load(Effect* effect)
{
    effect->loaded = effect->name == "BackgroundBlur" || effect->models == "/models";
    return result(__func__, effect->loaded);
}
VC_API int NvVFX_Run(Effect* effect, int)
{
    if (!effect->loaded || !effect->hasStream) return -5;
    const Image& in = *effect->images["SrcImage0"];
    const Image& out = *effect->images["DstImage0"];
    for (unsigned y = 0; y < in.height; ++y)
        for (unsigned x = 0; x < in.width; ++x)
            if (effect->name == "GreenScreen")
                *out.at(x, y) = *in.at(x, y) > 127 ? 255 : 0;
            else if (*effect->images["SrcImage1"]->at(x, y))
                std::memcpy(out.at(x, y), in.at(x, y), 3);
            else
                std::memset(out.at(x, y), int(effect->strength * 100), 3);
    return result(__func__);
}
VC_API int NvVFX_CudaStreamCreate(void** stream)
{
    ++alive;
    *stream = &alive;
    return result(__func__);
}
VC_API int NvVFX_CudaStreamDestroy(void*)
{
    --alive;
    return 0;
}

VC_API int NvCVImage_Create(unsigned width, unsigned height, int format, int, unsigned, unsigned place,
                            unsigned, Image** image)
{
    ++alive;
    *image = new Image{width, height, format, place};
    Image& made = **image;
    made.pitch = int(width) * made.bytesPerPixel() + 5;
    made.own.resize(std::size_t(made.pitch) * height);
    made.pixels = made.own.data();
    return result(__func__);
}
VC_API int NvCVImage_Init(Image* image, unsigned width, unsigned height, int pitch, void* pixels, int format,
                          int, unsigned, unsigned place)
{
    *image = {width, height, format, place, {}, static_cast<std::uint8_t*>(pixels), pitch};
    return result(__func__);
}
VC_API int NvCVImage_Transfer(const Image* from, Image* to, float, void*, void*)
{
    if (from->width != to->width || from->height != to->height || from->format != to->format) return -5;
    for (unsigned y = 0; y < from->height; ++y)
        std::memcpy(to->at(0, y), from->at(0, y), from->width * from->bytesPerPixel());
    return result(__func__);
}
VC_API void NvCVImage_Destroy(Image* image)
{
    --alive;
    delete image;
}
}
