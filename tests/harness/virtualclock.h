// While it exists, the pauses of device protocols take no time in this process. Each one appears as "WAIT
// 250" in the transcripts of the fake cameras, unless `noted` is false.
#pragma once
#include "camera.h"
#include "platform/link/link.h"
#include <atomic>

namespace vc::harness {

class VirtualClock : public link::Clock {
public:
    explicit VirtualClock(bool noted = true) : m_noted(noted) { link::setClock(this); }
    ~VirtualClock() override { link::setClock(nullptr); }

    std::chrono::milliseconds now() override { return std::chrono::milliseconds(m_now); }
    void wait(std::chrono::milliseconds time) override
    {
        m_now += time.count();
        if (m_noted) Cameras().command("note WAIT " + std::to_string(time.count()));
    }

private:
    const bool m_noted;
    std::atomic<std::int64_t> m_now{0};
};

} // namespace vc::harness
