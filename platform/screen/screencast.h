// Receives one shared screen or window over PipeWire, for any number of captures.
#pragma once
#include "platform/descriptor.h"
#include "platform/screen/lists.h"
#include "platform/screen/portal.h"
#include "platform/texture/texture.h"
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

struct pw_buffer;

namespace vc::screen {

class ScreenCast {
public:
    explicit ScreenCast(Share::Kind kind);
    ~ScreenCast();

    // Replaces a stream that failed. `changed` is called on a thread of PipeWire after the first frame and
    // when the stream fails. Returns false when PipeWire refuses.
    bool open(Descriptor remote, std::uint32_t node, std::function<void()> changed);
    // Ends it for all captures.
    void close();

    // monitors(), windows() and findCast() know it until close().
    void list(const std::shared_ptr<ScreenCast>& self);

    Share::Kind kind() const { return kind_; }
    std::uint32_t id() const { return id_; } // the index of a monitor
    std::uint64_t handle() const { return (1ULL << 32) + id_; }

    bool hasFrame() const;
    int width() const; // of the frame, or of the format until there is one; 0 when closed
    bool failed() const;
    bool closed() const;
    Monitor monitor() const;
    Window window() const;

    // The newest frame, without its time. Calls share its memory until something changes. `seen` counts the
    // frames so far; until the deadline, the call waits for one that it does not include.
    Frame frame(bool cursor, std::uint64_t& seen, std::chrono::steady_clock::time_point deadline);

private:
    struct Connection;
    struct Events;
    void disconnect();

    // The part of a PipeWire buffer, or of an own copy of it, that the target fills.
    struct View {
        const std::uint8_t* data = nullptr;
        int stride = 0, width = 0, height = 0;
        int left = 0, top = 0; // its place in the whole picture, to which the cursor's position refers
        bool redFirst = false;
        texture::Flip flip = texture::Flip::none; // makes it upright

        std::pair<int, int> size() const // upright
        {
            return turnsSideways(flip) ? std::pair(height, width) : std::pair(width, height);
        }
    };
    struct Cursor {
        bool visible = false;
        int x = 0, y = 0, hotX = 0, hotY = 0; // the hot spot in the whole picture, and in the image
        int width = 0, height = 0;
        std::vector<std::uint32_t> image; // BGRA, premultiplied
    };

    class Rendering;

    void receive(pw_buffer* buffer, Connection& connection);
    void forget(pw_buffer* buffer);
    std::optional<View> viewOf(const pw_buffer* buffer) const;
    bool updateCursor(const pw_buffer* buffer);
    static Frame render(const View& view, const Cursor& cursor);

    const Share::Kind kind_;
    const std::uint32_t id_;
    const std::string name_;
    std::unique_ptr<Connection> connection_;

    // Locked by process(), which must return at once: PipeWire 1.4 loses a frame that the desktop sends
    // before all receivers are done with the last one. Frames are therefore rendered without the lock.
    mutable std::mutex mutex_;
    std::condition_variable arrived_, finished_;
    std::uint64_t arrivals_ = 0, cursorChanges_ = 0;
    bool failed_ = false, closed_ = false;
    int fullWidth_ = 0, fullHeight_ = 0; // of the negotiated format
    bool redFirst_ = false;
    pw_buffer* held_ = nullptr; // with the newest frame, so that frames are copied on demand
    bool rendering_ = false;
    pw_buffer* read_ = nullptr; // by the thread that renders
    // PipeWire takes back one buffer in each cycle, and a frame that the desktop writes to one that still
    // waits for this is lost. So they are returned one by one, each with the arrival of another.
    std::vector<pw_buffer*> done_;
    View view_;
    Frame copy_; // owns the view's memory when PipeWire has taken the buffer away
    Cursor cursor_;
    Frame rendered_[2]; // without and with the cursor
};

std::vector<std::shared_ptr<ScreenCast>> listedCasts();
// Null for everything that the X server knows.
std::shared_ptr<ScreenCast> findCast(const Target& target);

} // namespace vc::screen
