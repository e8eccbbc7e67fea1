// Builds a 64 x 64 x 64 colour-grading table and saves it as a 512 x 512 picture of 8 x 8 tiles: red runs
// across a tile, green down it, and blue from tile to tile.
//
//     auto* lut = qvxCreateColorAdjustmentLUT();
//     qvxSetWhiteBalanceParams(lut, &warmer);
//     qvxCalculateAndSaveColorAdjustmentLUT(lut, L"warm.png");
//
// The adjustments that were set apply in the order of the setters below. An object has no lock.
#pragma once
#include "platform/api.h"

struct ColorAdjustmentLUT;

struct WhiteBalanceParams {
    int temperature = 0, tint = 0;
};
struct CommonAdjustmentParams {
    double brightness = 0, contrast = 1, hue = 0, saturation = 1; // a hue of 1 is half a turn
};
struct LiftGammaGainParams {
    double liftRed = 0, liftGreen = 0, liftBlue = 0;
    double gammaRed = 1, gammaGreen = 1, gammaBlue = 1;
    double gainRed = 1, gainGreen = 1, gainBlue = 1;
};

enum ColorAdjustmentResult {
    LUT_OK = 0,
    LUT_NO_MATRIX = -1,
    LUT_NO_COMMON_PARAMS = -2,
    LUT_NO_LIFT_GAMMA_GAIN = -3,
    LUT_BAD_CUSTOM_TABLE = -4,
    LUT_BAD_INTENSITY = -5,
    LUT_CANNOT_SAVE = -6,
    LUT_NO_HANDLE = -7,
    LUT_NO_WHITE_BALANCE = -8,
};

extern "C" {
VC_API ColorAdjustmentLUT* qvxCreateColorAdjustmentLUT();
VC_API int qvxDeleteColorAdjustmentLUT(ColorAdjustmentLUT*);
// Nine values, row by row; multiplies the row vector (B, G, R) in linear light.
VC_API int qvxSetCCM(ColorAdjustmentLUT*, const double* matrix);
VC_API int qvxSetWhiteBalanceParams(ColorAdjustmentLUT*, const WhiteBalanceParams*);
VC_API int qvxSetCommonAdjustmentParams(ColorAdjustmentLUT*, const CommonAdjustmentParams*);
VC_API int qvxSetLiftGammaGainParams(ColorAdjustmentLUT*, const LiftGammaGainParams*);
// A table picture in the same layout, mixed in with an intensity from 0 to 1.
VC_API int qvxSetCustomLUT(ColorAdjustmentLUT*, const wchar_t* path, float intensity);
VC_API int qvxResetAllParams(ColorAdjustmentLUT*);
// The extension selects the file format.
VC_API int qvxCalculateAndSaveColorAdjustmentLUT(ColorAdjustmentLUT*, const wchar_t* path);
}
