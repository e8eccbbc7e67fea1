// Keeps the memory that a long-running program holds in proportion to what it uses. The heap keeps freed
// blocks in tens of per-thread arenas: large ones in pieces that are too small for the next, and all of them
// long after their threads have ended.
#pragma once
#include "platform/api.h"
#include <cstddef>
#include <functional>
#include <utility>

namespace vc::memory {

/// Memory for one video frame, outside the heap and in huge pages where the system has them. The destructor
/// returns it to the system. New memory costs page faults, so keep free frames for the next ones.
class VC_API Frame {
public:
    explicit Frame(std::size_t size); // data() is null when there is no memory
    Frame(Frame&& other) noexcept
        : size_(std::exchange(other.size_, 0)), data_(std::exchange(other.data_, nullptr))
    {
    }
    Frame& operator=(Frame other) noexcept
    {
        std::swap(size_, other.size_);
        std::swap(data_, other.data_);
        return *this;
    }
    ~Frame();

    std::size_t size() const { return size_; }
    std::byte* data() const { return data_; }

private:
    std::size_t size_;
    std::byte* data_ = nullptr;
};

/// Runs `teardown` and returns the memory that it frees, along with other free pages. Takes milliseconds:
/// call it for large teardowns, and not on a GUI or streaming thread. Thread-safe.
VC_API void releaseAfter(const std::function<void()>& teardown);

} // namespace vc::memory
