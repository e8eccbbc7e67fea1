// Stand-ins for cameras, screens and microphones. The graph gets them whenever it creates such a source.
#pragma once
#include "test-tools.h"
#include <atomic>
#include <gtest/gtest.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>

namespace tests {

Source::QvxVideoSourceProperty camera(QvxResolution size = {320, 180}, unsigned rate = 60);
Source::QvxAudioSourceProperty microphone(int channels = 2);
Source::QvxScreenSourceProperty screen(QvxResolution size = {320, 180});

// Makes sources fail to start.
extern std::atomic<bool> sourcesFail;
extern std::atomic<bool> sourcesBlock;  // opening and closing wait while this is set
extern std::atomic<int> sourcesBlocked; // how many are waiting
extern std::atomic<int> sourcesAlive;
extern std::atomic<int> cameraPattern; // of "d3d11testsrc", for those that are added next
constexpr int redPattern = 4, blinkingPattern = 12;

} // namespace tests
