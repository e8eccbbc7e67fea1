// A fixture with both services running, a camera and a microphone.
#pragma once
#include <gmock/gmock.h>
#include <qvxsdk/VirtualDevice/Manager/QvxVirtualAudioDeviceManager.h>
#include <qvxsdk/VirtualDevice/Manager/QvxVirtualVideoDeviceManager.h>

namespace tests {

using namespace QVXSDK;
using namespace QVXSDK::VirtualDevice;
using Cameras = Manager::QvxVirtualVideoDeviceManager;
using Microphones = Manager::QvxVirtualAudioDeviceManager;

class VirtualDevices : public testing::Test {
protected:
    void SetUp() override
    {
        video.addSupportedProperty(VIDEO_FORMAT_BGRA, {640, 360}, {60, 1});
        video.addSupportedProperty(VIDEO_FORMAT_YUY2, {1280, 720}, {30, 1});
        audio.addSupportedProperty(AUDIO_FORMAT_S16LE, 48000, 2);
        ASSERT_EQ(Cameras::startService(nullptr), SUCCESS);
        ASSERT_EQ(Cameras::createDevice("camera", "Camera", video), SUCCESS);
        ASSERT_EQ(Microphones::startService(), SUCCESS);
        ASSERT_EQ(Microphones::createDevice("microphone", L"Mikrofön", audio), SUCCESS);
    }
    void TearDown() override
    {
        std::ignore = Cameras::stopService();
        std::ignore = Microphones::stopService();
    }

    QvxVirtualVideoDeviceProperty video;
    QvxVirtualAudioDeviceProperty audio;
};

} // namespace tests
