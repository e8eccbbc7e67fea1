// Small sources on the interface that every source has. They stand in for cameras and
// microphones: the graph gets them wherever it asks for one.
#pragma once
#include "test-tools.h"
#include <atomic>
#include <gtest/gtest.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>

namespace tests {

Source::QvxVideoSourceProperty camera(QvxResolution size = {320, 180}, unsigned rate = 60);
Source::QvxAudioSourceProperty microphone(int channels = 2);
Source::QvxScreenSourceProperty screen(QvxResolution size = {320, 180});

// Sources that cannot start, to see what is left behind.
extern std::atomic<bool> sourcesFail;
extern std::atomic<int> startMs; // how long they take to open
extern std::atomic<int> sourcesAlive;
extern std::atomic<int> cameraPattern; // of "d3d11testsrc", for those that are added next
constexpr int redPattern = 4, blinkingPattern = 12;

} // namespace tests
