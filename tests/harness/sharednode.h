// A screen or window that a desktop offers over PipeWire. Use it with the loop's lock held. Like a real
// desktop, it sends a still picture once.
#pragma once
#include <chrono>
#include <cstdint>
#include <pipewire/pipewire.h>
#include <spa/pod/builder.h>

namespace vc::harness {

class SharedNode {
public:
    struct Look {
        int width = 0, height = 0;                   // of the whole picture
        int x = 0, y = 0, inWidth = 0, inHeight = 0; // the part that is shared, or nothing
        std::uint32_t colour = 0;
        bool moving = true, hasCursor = false;
        int pointerX = 0, pointerY = 0;
        std::uint32_t turn = 0; // as reported; the picture stays as it is
        bool operator==(const Look&) const = default;
    };

    SharedNode(pw_thread_loop* loop, const Look& look);
    ~SharedNode();
    SharedNode(const SharedNode&) = delete;

    std::uint32_t id() const; // waits until PipeWire knows it
    void show(const Look& look);

private:
    const spa_pod* format(spa_pod_builder& builder) const;
    void setFormat(const spa_pod* format);
    void tick();
    bool send();
    void paint(std::uint8_t* to, int stride) const;

    pw_thread_loop* const m_loop;
    pw_stream* m_stream = nullptr;
    spa_source* m_timer = nullptr;

    Look m_look;
    int m_width = 0, m_height = 0; // of the negotiated format
    bool m_changed = true, m_pointerMoved = true;
    int m_frame = 0; // moves the bar

    int m_awaited = 0; // calls of trigger_done until the last cycle has ended
    std::chrono::steady_clock::time_point m_triggered;
};

} // namespace vc::harness
