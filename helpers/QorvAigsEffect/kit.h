// The entry points of NVIDIA's Video Effects SDK that the two effects need.
#pragma once
#include "platform/nvidia/library.h"

namespace vc::aigs {

// Pixel formats, component types, layouts and places of an image, as the SDK numbers them.
enum Format { Alpha = 2, Bgr = 5 };
enum { Unsigned8 = 1, Interleaved = 0, OnCpu = 0, OnGpu = 1, Alignment = 1 };

struct Kit {
    explicit Kit(const std::filesystem::path& folder);
    bool isComplete() const { return effects.missing().empty() && images.missing().empty(); }

    nvidia::Library effects, images;

    // Unless they return nothing, they return 0 on success.
    int (*createEffect)(const char* selector, void** effect);
    void (*destroyEffect)(void* effect);
    int (*setU32)(void* effect, const char* name, unsigned value);
    int (*setF32)(void* effect, const char* name, float value);
    int (*setString)(void* effect, const char* name, const char* value);
    int (*getString)(void* effect, const char* name, const char** value);
    int (*setImage)(void* effect, const char* name, void* image);
    int (*setStream)(void* effect, const char* name, void* stream);
    int (*load)(void* effect);
    int (*run)(void* effect, int asynchronous);
    int (*createStream)(void** stream);
    int (*destroyStream)(void* stream);

    // An image of size 0 has no memory of its own; initImage() lets it describe the caller's.
    int (*createImage)(unsigned width, unsigned height, int format, int type, unsigned layout, unsigned place,
                       unsigned alignment, void** image);
    int (*initImage)(void* image, unsigned width, unsigned height, int pitch, void* pixels, int format,
                     int type, unsigned layout, unsigned place);
    int (*transfer)(const void* from, void* to, float scale, void* stream, void* staging);
    void (*destroyImage)(void* image);
};

} // namespace vc::aigs
