// Measurements that a source can report. Callbacks run on SDK threads; their arguments are valid only during
// the call.
#pragma once
#include <qvxsdk/QvxList.h>
#include <qvxsdk/QvxString.h>

namespace QVXSDK::Source {

// The second argument is reserved and always 0.
using QvxFPSCallback = void (*)(const int& sourceId, const int& reserved, const double& fps, void* userData);
using QvxSoundLevelCallback = void (*)(const int& sourceId, const int& reserved,
                                       const QvxList<double>& levels,
                                       void* userData); // RMS in dB, one value per channel

struct QVXSDK_API QvxSourceFPS {
    QvxFPSCallback mCallback = nullptr;
    void* mUserData = nullptr;
};

struct QVXSDK_API QvxSoundLevel {
    int mIntervalMS = 100;
    QvxSoundLevelCallback mCallback = nullptr;
    void* mUserData = nullptr;
};

// Distinguishes loud stationary noise (a fan, a hum) from speech.
struct QVXSDK_API QvxAudioNoiseDetector {
    float mThreshold = -50.0f; // dB
    float mFactor = 3.0f;
};

// One detected face, in pixels of the source's frame.
struct QVXSDK_API QvxFaceLandmarkInfo {
    struct Point {
        int mX = 0;
        int mY = 0;
    };
    Point mPoints[68];
    int mBox[4] = {};
};

using QvxFaceDetectionCallback = void (*)(const int& sourceId, const int& reserved,
                                          const QvxList<QvxFaceLandmarkInfo>& faces, void* userData);

struct QVXSDK_API QvxFaceDetectionFeature {
    QvxWString mResourceFolder;
    int mIntervalMS = 0;
    QvxFaceDetectionCallback mCallback = nullptr;
    void* mUserData = nullptr;
};

struct QVXSDK_API QvxHumanDetectionFeature {
    QvxWString mResourceFolder;
    int mIntervalMS = 1000;
    void* mCallback = nullptr; // reserved
    void* mUserData = nullptr;
};

} // namespace QVXSDK::Source
