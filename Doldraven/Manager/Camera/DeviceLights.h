// The lights of the devices that are in a scene. A device shows the current state from when it is opened, and
// goes back to idle when its last source is removed.
#pragma once
#include <QObject>

// The values of DeviceController::setLed() and setLedPattern().
namespace Led {
enum { Idle = 2, Recording = 3, Streaming = 4, Error = 9, Warning = 10 };
}
namespace LedPattern {
enum { Error = 0, Idle = 1, Warning = 4, Recording = 8, Streaming = 9, RecordingAndStreaming = 10 };
}

class DeviceLights : public QObject {
public:
    DeviceLights();

    void setLed(int led);
    void setPattern(int pattern);

private:
    int m_led = Led::Idle;
    int m_pattern = LedPattern::Idle;
};
