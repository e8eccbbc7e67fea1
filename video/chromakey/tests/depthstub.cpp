// A stand-in for the outside depth library: everything is at a depth of 0.25.
#include "video/chromakey/chromakey.h"

static const float values[] = {0.25f, 0.25f, 0.25f, 0.25f, 0.25f, 0.25f, 0.25f, 0.25f};
static const QvxDepthMap map{values, 2, 4};

extern "C" {
VC_API bool qvxInitDepthAnything(void** model, const char*, int, int)
{
    return (*model = new int);
}
VC_API bool qvxDepthAnythingPredict(void*, const vc::video::Frame*, const QvxDepthMap** depth)
{
    return (*depth = &map);
}
VC_API void qvxDeleteDepthAnything(void* model)
{
    delete static_cast<int*>(model);
}
}
