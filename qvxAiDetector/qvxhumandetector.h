// Finds people in video frames. Detection runs on the caller's thread; calls on one detector are serialised.
#pragma once
#include "platform/api.h"
#include <cstdint>

class CQvxHumanDect;

// Pixels of the caller's frame. With rotation code 2 or 4, left is greater than right and top than bottom.
struct HumanBox {
    float left, top, right, bottom;
};

extern "C" {

VC_API CQvxHumanDect* qvxCreateHumanDetector();
VC_API void qvxDeleteHumanDetector(CQvxHumanDect* detector);

// Returns 0, or -1 if the folder's models cannot be used. After a success, further calls do nothing.
VC_API int qvxHumanDectInitW(CQvxHumanDect* detector, int, float minScore, const char16_t* modelFolder);
VC_API int qvxHumanDectInit(CQvxHumanDect* detector, int, float minScore, const char* modelFolder);

// Takes packed rows: RGB, or with `rgb` 0 BGR, which rotation codes 2 and 4 turn by 180°. Returns 0, or -1
// for invalid arguments. Without models or pixels the outputs are left untouched. `count` may be null.
VC_API int qvxHumanDetect(CQvxHumanDect* detector, const uint8_t* pixels, int width, int height, int* count,
                          HumanBox** boxes, float** scores, int rgb, int rotationCode);
VC_API void qvxFreeHumanDetectData(CQvxHumanDect* detector, HumanBox* boxes, float* scores);
}

// Kept for older callers, under its C++ name. Does nothing.
VC_API void qvxHumanDectUnInit(void**);
