// Records what the users of Capture and Watch see.
#pragma once
#include "platform/screen/screen.h"
#include "tests/harness/process.h"
#include <cstring>
#include <gtest/gtest.h>
#include <mutex>
#include <set>

namespace vc::screen {

// The latest frame and the reported events.
class Viewer {
public:
    explicit Viewer(Target target, bool cursor = false)
        : capture_(std::move(target), std::chrono::milliseconds(10),
                   {[this](const Frame& frame) {
                        const std::lock_guard lock(mutex_);
                        frame_ = frame;
                        ++count_;
                        for (const std::size_t at : {0, frame.width * frame.height - 1}) {
                            std::uint32_t corner;
                            std::memcpy(&corner, frame.pixels.get() + at * 4, 4);
                            colours_.insert(corner & 0xffffff);
                        }
                    },
                    [this](bool present) {
                        const std::lock_guard lock(mutex_);
                        presence_.push_back(present);
                    },
                    [](const std::string& why) { ADD_FAILURE() << why; }})
    {
        capture_.showCursor(cursor);
    }

    // The colour of a pixel, with its alpha; from the right and from below when negative.
    std::uint32_t at(int x, int y) const
    {
        const std::lock_guard lock(mutex_);
        if (!frame_.pixels) return 0;
        if (x < 0) x += frame_.width;
        if (y < 0) y += frame_.height;
        std::uint32_t pixel;
        std::memcpy(&pixel, frame_.pixels.get() + (std::size_t(y) * frame_.width + x) * 4, 4);
        return pixel;
    }

    bool shows(std::uint32_t colour, int width, int height) const
    {
        return harness::eventually(
            [&] {
                const std::uint32_t opaque = 0xff000000 | colour;
                const auto size = [&] {
                    const std::lock_guard lock(mutex_);
                    return std::pair(frame_.width, frame_.height);
                }();
                return size == std::pair(width, height) && at(0, 0) == opaque && at(-1, -1) == opaque;
            },
            10);
    }

    int count() const
    {
        const std::lock_guard lock(mutex_);
        return count_;
    }

    std::set<std::uint32_t> colours() const // of all frames so far, at two corners
    {
        const std::lock_guard lock(mutex_);
        return colours_;
    }

    std::vector<bool> presence() const
    {
        const std::lock_guard lock(mutex_);
        return presence_;
    }

private:
    mutable std::mutex mutex_;
    Frame frame_;
    int count_ = 0;
    std::set<std::uint32_t> colours_;
    std::vector<bool> presence_;
    Capture capture_;
};

class Reports {
public:
    Watch::Report report()
    {
        return [this](Watch::Event event, const Watch::State& state) {
            const std::lock_guard lock(mutex_);
            events_.push_back(event);
            last_ = state;
        };
    }
    std::vector<Watch::Event> events() const
    {
        const std::lock_guard lock(mutex_);
        return events_;
    }
    Watch::State last() const
    {
        const std::lock_guard lock(mutex_);
        return last_;
    }
    bool reach(std::size_t count) const
    {
        return harness::eventually([&] { return events().size() >= count; }, 10);
    }

private:
    mutable std::mutex mutex_;
    std::vector<Watch::Event> events_;
    Watch::State last_;
};

} // namespace vc::screen
