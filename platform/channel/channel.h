// Named memory that several processes of one user share. A channel lives exactly as long as somebody
// holds it: when the last holder ends, by kill -9 too, it is gone and the next one starts from zeros.
//
//     vc::Channel instance = vc::Channel::own("applicationKeyVireocast");
//     if (!instance) return alreadyRunning();
//
// A channel has at most one owner and any number of other holders, and each of them can tell whether
// the owner still lives. What the owner left stays readable for those who hold it; a new owner gets new
// memory, and they have to join again to see it.
//
// One object belongs to one thread at a time; several objects may hold one channel in one process.
// A child process that forks without starting another program holds what its parent held.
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

    // Each of these gives an object that holds nothing when it fails; errno says why (own: EBUSY when
    // another owner lives, join: ENOENT when there is no such channel).
    static Channel own(std::string_view name, size_t size = 0);
    static Channel join(std::string_view name);
    static Channel share(std::string_view name, size_t size); // joins, or creates it without an owner

    explicit operator bool() const { return control_ != nullptr; }
    void leave();

    // Starts at a multiple of 64. What another process wrote there is outside input: check lengths.
    std::span<std::byte> bytes() const;

    bool hasOwner() const;
    bool hasOthers() const; // someone besides this object holds it

    // Runs `change` while no other holder is inside `locked`. False, and nothing ran, when one of them
    // hangs there for over a second; one that died there does not matter.
    bool locked(const std::function<void()>& change) const;

    // signal() wakes everybody in wait(). Read signals() before you look at the memory and pass it to
    // wait(): then no signal is missed. False: nothing came in time, or there is no owner (any more).
    void signal() const;
    uint32_t signals() const;
    bool wait(uint32_t seen, std::chrono::milliseconds limit) const;

private:
    struct Control;
    static Channel create(const std::string& file, size_t size, bool owner);
    static Channel attach(const std::string& file);
    void release();

    Control* control_ = nullptr;
    size_t mapped_ = 0;
    int file_ = -1; // carries the locks that say who lives
    bool owner_ = false;
    std::string path_;
};

} // namespace vc
