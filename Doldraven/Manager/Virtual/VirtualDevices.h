// Offers the program to other applications as a camera and a microphone, and keeps both on the right graphs:
//
//   - The camera shows the scene on air, from the moment that a client runs.
//   - The microphone carries a MicrophoneMix, which exists only while some program records.
//
// It lives on the GUI thread. The camera's sink is moved on one worker, since it takes one graph at a time.
#pragma once
#include "Doldraven/Manager/SerialWorker.h"
#include <memory>

class MicrophoneMix;
class ProgramOutput;
class SdkGraph;
namespace vc::microphone {
class Lease;
}

class VirtualDevices : public QObject {
public:
    // `program` must outlive this object.
    explicit VirtualDevices(const ProgramOutput& program);
    ~VirtualDevices() override;

    // Whether a video device with this name is the camera that the application itself offers.
    static bool isOwnCamera(const QString& deviceName);

    // These return false when the device exists already or cannot be created.
    bool createVirtualVideoDevice();
    bool createVirtualAudioDevice();
    void deleteVirtualVideoDevice(); // waits until the scene's graph is released
    void deleteVirtualAudioDevice();

private:
    class CameraSink;

    void routeCamera();
    void setMicrophoneCaptured(bool captured);

    const ProgramOutput& m_program;
    bool m_hasCamera = false;
    bool m_clientRunning = false;
    std::string m_microphoneId;
    std::unique_ptr<vc::microphone::Lease> m_microphone;
    std::unique_ptr<MicrophoneMix> m_mix;

    std::unique_ptr<CameraSink> m_cameraSink; // used on the worker only
    SerialWorker m_worker;
};
