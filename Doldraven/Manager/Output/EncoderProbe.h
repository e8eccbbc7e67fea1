// Finds out once, on a worker, which kinds of video encoder this computer has.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include "Doldraven/Manager/SerialWorker.h"

class EncoderProbe {
public:
    // Later calls do nothing.
    void start(std::function<void()> finished);
    // Waits for a probe that is under way and prevents one from starting. The SDK can be stopped afterwards.
    void stop();
    const VideoEncoderSupport& support() const { return m_support; }

private:
    VideoEncoderSupport m_support;
    bool m_used = false;
    SerialWorker m_worker;
};
