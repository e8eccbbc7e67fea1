// A stand-in for NVIDIA's image library. An image is just its width, and only planar float BGR on the GPU can
// be allocated.
#include "platform/api.h"

extern "C" {
VC_API int liveImages = 0;

VC_API int NvCVImage_Create(unsigned, unsigned, int, int, unsigned, unsigned, unsigned, unsigned** image)
{
    *image = new unsigned(0);
    ++liveImages;
    return 0;
}
VC_API int NvCVImage_Alloc(unsigned* image, unsigned width, unsigned height, int format, int type,
                           unsigned layout, unsigned memory, unsigned alignment)
{
    *image = width;
    return !(width * 9 == height * 16 && format == 5 && type == 7 && layout == 1 && memory == 1 &&
             alignment == 1);
}
VC_API void NvCVImage_Destroy(unsigned* image)
{
    delete image;
    --liveImages;
}
}
