// The audio that the virtual microphone carries. It is mixed like an output graph's, but in a graph of its
// own, so that neither a scene switch nor a recording interrupts the user's voice:
//
//     scene on air ------> mixer --> virtual microphone
//     DefaultAudioGraph ---^
//
// It lives on the GUI thread; the graph is started, relinked and destroyed on its worker.
#pragma once
#include "Doldraven/Manager/Graph/GraphLink.h"

class ProgramOutput;

class MicrophoneMix {
public:
    static std::unique_ptr<MicrophoneMix> create(const std::string& deviceId); // null on failure

    void follow(const ProgramOutput& program);

private:
    explicit MicrophoneMix(const std::shared_ptr<SdkGraph>& graph);

    GraphLink m_scene, m_defaultAudio;
};
