// Gives the first scene of a new profile a camera without a click. If there is none, the first of the maker's
// devices that arrives is added to the scene on air.
#pragma once
#include <QDeadlineTimer>
#include <QObject>
#include <optional>

struct VideoDeviceInfo;

class FirstCamera : public QObject {
public:
    FirstCamera();

    // For the scene on air. Does nothing in voice mode.
    void addOrWait();

private:
    // The audio input of a device that was just plugged in appears a little after its camera.
    struct PendingAudio {
        QString graphId;
        QString cameraId;
        bool monitor = false; // a player listens to the console through a capture card
        QDeadlineTimer deadline;
    };

    void forceAddOneDevice(const VideoDeviceInfo& device);
    void addPendingAudio();

    PendingAudio m_pendingAudio;
    std::optional<QString> m_waitingProfile;
};
