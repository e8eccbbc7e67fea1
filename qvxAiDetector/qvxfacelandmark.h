// Finds faces in video frames: for each a box, a roll angle, 68 landmarks and a mesh of 478 points.
//
//   FaceLandmarkDetector* detector = qvxCreateFaceLandmarkDetector(nullptr, modelFolder, nullptr);
//   const int count = qvxFaceDetect(detector, bgr, width, height, 3 * width, true, 0);
//   const FaceLandmarks68* first = qvxGetFaceLandmark(detector, qvxGetFaceBoundingbox(detector));
//
// Detection runs on the caller's thread; one thread at a time may use a detector. Returned pointers are valid
// until its next detection.
#pragma once
#include "platform/api.h"
#include <cstdint>

struct FaceLandmarkDetector;

// Whole pixels of the analysed frame, that is, after rotation.
struct FaceBox {
    float x, y, w, h;
};

// Pixels of the caller's frame. 0 to 16 are the jaw, 30 the tip of the nose, 36 and 45 the outer eye corners.
struct FaceLandmarks68 {
    float x[68], y[68];
};

// Pixels of the caller's frame.
struct RefinedFaceMesh {
    int64_t count;
    int32_t x[478], y[478];
};

extern "C" {

// Returns null, with a log line, if the folder's models cannot be used. The other arguments are ignored.
VC_API FaceLandmarkDetector* qvxCreateFaceLandmarkDetectorW(void*, const char16_t* modelFolder,
                                                            const char16_t*);
VC_API FaceLandmarkDetector* qvxCreateFaceLandmarkDetector(void*, const char* modelFolder, const char*);
VC_API void qvxDeleteFaceLandmarkDetector(FaceLandmarkDetector* detector);

// Takes packed BGR rows (`stride` is not read) and returns the number of faces, or -1. With `rotate`, the
// frame is first turned by its code: 2 and 4 by 180°, 3 and -2 clockwise, 5 and -1 counter-clockwise. Points
// and angles are always mapped back by the code. Null pixels keep the previous results.
VC_API int qvxFaceDetect(FaceLandmarkDetector* detector, const uint8_t* pixels, int width, int height,
                         int stride, bool rotate, int rotationCode);

VC_API int qvxGetDetectedFaceNumber(const FaceLandmarkDetector* detector);
VC_API const FaceBox* qvxGetFaceBoundingbox(const FaceLandmarkDetector* detector);
// Degrees, counter-clockwise; -1 if there is no such face.
VC_API float qvxGetFaceAngle(const FaceLandmarkDetector* detector, int index);
// The landmarks of the last face with exactly this box, or null.
VC_API const FaceLandmarks68* qvxGetFaceLandmark(const FaceLandmarkDetector* detector, const FaceBox* box);
// Copies up to `capacity` meshes, in the order of the boxes, and returns how many there are. Returns -1 for
// null arguments and for a second call after one detection.
VC_API int qvxGetRefinedFaceLandmarkArray(FaceLandmarkDetector* detector, RefinedFaceMesh* meshes,
                                          uint64_t capacity);

// Kept for older callers. They read and write nothing, and return constants.
VC_API int qvxFaceLandmarkDetect(const FaceLandmarkDetector* detector, ...); // 68, or -1 for null
VC_API float qvxGetFaceConfidence(const FaceLandmarkDetector*, ...);         // 1
VC_API int qvxGetFaceLandmark3D(const FaceLandmarkDetector*, ...);           // 1
VC_API int qvxGetPerformance(const FaceLandmarkDetector*, ...);              // 1
VC_API int qvxSetPerformance(const FaceLandmarkDetector*, ...);              // 1
VC_API int qvxSetTargetCPU(const FaceLandmarkDetector*, ...);                // 1
VC_API int qvxSetTargetOPENCL(const FaceLandmarkDetector*, ...);             // 1
VC_API int qvxSmoothSkin(const FaceLandmarkDetector*, ...);                  // 1
VC_API int qvxSetTargetCUDA(const FaceLandmarkDetector*, ...);               // 0
VC_API int qvxFaceWarp(const FaceLandmarkDetector*, ...);                    // 0
VC_API int qvxSetModelDLIB(const FaceLandmarkDetector*, ...);                // 0
VC_API int qvxSetModelLAB(const FaceLandmarkDetector*, ...);                 // 0
}
