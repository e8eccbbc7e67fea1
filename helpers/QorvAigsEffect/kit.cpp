#include "helpers/QorvAigsEffect/kit.h"

namespace vc::aigs {

Kit::Kit(const std::filesystem::path& folder)
    : effects(folder / "libNVVideoEffects.so"), images(folder / "libNVCVImage.so")
{
    effects.resolve(createEffect, "NvVFX_CreateEffect");
    effects.resolve(destroyEffect, "NvVFX_DestroyEffect");
    effects.resolve(setU32, "NvVFX_SetU32");
    effects.resolve(setF32, "NvVFX_SetF32");
    effects.resolve(setString, "NvVFX_SetString");
    effects.resolve(getString, "NvVFX_GetString");
    effects.resolve(setImage, "NvVFX_SetImage");
    effects.resolve(setStream, "NvVFX_SetCudaStream");
    effects.resolve(load, "NvVFX_Load");
    effects.resolve(run, "NvVFX_Run");
    effects.resolve(createStream, "NvVFX_CudaStreamCreate");
    effects.resolve(destroyStream, "NvVFX_CudaStreamDestroy");
    images.resolve(createImage, "NvCVImage_Create");
    images.resolve(initImage, "NvCVImage_Init");
    images.resolve(transfer, "NvCVImage_Transfer");
    images.resolve(destroyImage, "NvCVImage_Destroy");
}

} // namespace vc::aigs
