// Gives the first scene of a new profile a camera without a click. If there is none, the first of the maker's
// devices that arrives is added to the scene on air.
#pragma once
#include <QObject>
#include <optional>

struct VideoDeviceInfo;

class FirstCamera : public QObject {
public:
    FirstCamera();

    // For the scene on air. Does nothing in voice mode.
    void addOrWait();

private:
    void forceAddOneDevice(const VideoDeviceInfo& device);

    std::optional<QString> m_waitingProfile;
};
