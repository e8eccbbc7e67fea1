// Exclusive use of a device, among all threads and all processes of this user.
//
//     vc::link::Lock lock("usb-SER123");
//     const std::lock_guard guard(lock);
//
// Objects with the same name are the same lock. It is not recursive, and it is released when its holder
// dies. If its file cannot be created, it still excludes the threads of this process.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <string>

namespace vc::link {

class VC_API Lock {
public:
    explicit Lock(const std::string& name);
    ~Lock();
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

    void lock();
    void unlock();

    // One byte that a holder leaves for the next, initially 0. Only while the lock is held.
    std::uint8_t note() const;
    void setNote(std::uint8_t value);

private:
    struct Shared; // by the objects of one name in this process
    static Shared& sharedOf(const std::string& name);

    Shared& shared_;
    const int file_;
};

} // namespace vc::link
