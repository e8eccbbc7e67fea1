// Offers the program to other applications as a camera and a microphone, and keeps both on the right graphs:
//
//   - The camera shows the scene on air, from the moment that a client runs.
//   - The microphone carries the output graph's mix while that runs, and else that of the scene on air,
//     because the default audio goes to one or the other.
//
// It lives on the GUI thread. Sinks are moved on one worker, since the camera takes one graph at a time.
#pragma once
#include "Doldraven/Manager/SerialWorker.h"
#include <memory>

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

    // These return false when the device exists already or cannot be created.
    bool createVirtualVideoDevice();
    bool createVirtualAudioDevice();
    // These wait until the device's graph is released.
    void deleteVirtualVideoDevice();
    void deleteVirtualAudioDevice();

private:
    class Sink;

    void route();

    const ProgramOutput& m_program;
    bool m_hasCamera = false;
    bool m_clientRunning = false;
    std::string m_microphoneId;
    std::unique_ptr<vc::microphone::Lease> m_microphone;

    std::unique_ptr<Sink> m_cameraSink, m_microphoneSink; // used on the worker only
    SerialWorker m_worker;
};
