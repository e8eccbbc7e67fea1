// Named shared memory for the processes of one user. A channel exists exactly as long as it is held: when the
// last holder ends, even by kill -9, it is gone and the next one starts zero-filled.
//
//     vc::Channel instance = vc::Channel::own("applicationKeyVireocast");
//     if (!instance) return alreadyRunning();
//
// A channel has at most one owner and any number of other holders, each of which can check whether the owner
// is alive. A dead owner's data stays readable for existing holders; a new owner gets new memory, and they
// must join again to see it.
//
// Use an object from one thread at a time; several objects in one process may hold the same channel. A child
// that forks without exec holds what its parent held.
#pragma once
#include "platform/api.h"
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

namespace vc {

class VC_API Channel {
public:
    Channel() = default; // holds nothing
    Channel(Channel&& other) noexcept { *this = std::move(other); }
    Channel& operator=(Channel&& other) noexcept;
    ~Channel() { leave(); }

    // On failure these return an empty object and set errno (own: EBUSY when another owner is alive; join:
    // ENOENT when there is no such channel).
    static Channel own(std::string_view name, size_t size = 0);
    static Channel join(std::string_view name);
    static Channel share(std::string_view name, size_t size); // joins, or creates it without an owner

    explicit operator bool() const { return control_ != nullptr; }
    void leave();

    // Aligned to 64 bytes. Data written by another process is untrusted: check lengths.
    std::span<std::byte> bytes() const;

    bool hasOwner() const;
    bool hasOthers() const; // someone besides this object holds it

    // Runs `change` exclusively among all holders. Returns false without running it when another holder keeps
    // the lock for over a second; a dead holder does not block.
    bool locked(const std::function<void()>& change) const;

    // signal() wakes all waiters. To miss no signal, read signalCount() before inspecting the memory and pass
    // the value to wait(), which returns false on time-out or when there is no owner.
    void signal() const;
    uint32_t signalCount() const;
    bool wait(uint32_t seen, std::chrono::milliseconds limit) const;

private:
    struct Control;
    static Channel create(const std::string& file, size_t size, bool owner);
    static Channel attach(const std::string& file);
    void release();

    Control* control_ = nullptr;
    size_t mapped_ = 0;
    int file_ = -1; // carries the liveness locks
    bool owner_ = false;
    std::string path_;
};

} // namespace vc
