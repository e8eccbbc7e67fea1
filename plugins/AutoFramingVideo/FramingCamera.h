// The AI framing of the camera that has it. It belongs to the camera's thread; see CameraLink.
//
// It opens the camera on first use, and again after the camera was unplugged. A failure is logged by the SDK.
#pragma once
#include <optional>
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>

class FramingCamera {
public:
    // What was not asked for, or not answered, is missing.
    struct State {
        std::optional<bool> isOn;
        std::optional<bool> showsReminder; // of the gesture, in the video
        std::optional<bool> isDetecting;   // else it is paused
        std::optional<int> sensitivity;    // 0 to 2, the highest
    };

    explicit FramingCamera(const QVXSDK::Device::QvxVideoSourceDevice& device) : m_controller(device) {}

    // A camera that does not answer counts as off.
    State read();
    // Only what a gesture can change.
    State readDetection();

    void setOn(bool on);
    void setShowsReminder(bool show);
    void setDetecting(bool detect);
    void setSensitivity(int sensitivity);

private:
    using Controller = QVXSDK::Device::Controller::QvxQVXDeviceController;

    template <class Operation>
    bool run(Operation operation);
    template <class Value>
    std::optional<Value> get(QVXSDK::QvxResult (Controller::*read)(Value&));

    Controller m_controller;
    bool m_isOpen = false;
};
