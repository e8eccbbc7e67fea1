// Makes one folder slow, like a network drive or a worn card. For a test, whose own file access and that of
// the code in its process is replaced:
//
//     SlowDisk disk(folder.path());   // in a program that compiles slowdisk.cpp
//     disk.setDelay(400ms);           // each write takes that long; those that wait follow the change
//     disk.setStoreDelay(1s);         // the same for fsync() and fdatasync(), while writes go to memory
//     disk.setOpenDelay(1h);          // the same for opening a file and for asking whether it exists
//     disk.setError(EIO);             // writes succeed and storing them fails, as on a worn stick
//
// For a whole program:
//
//     echo 400 > /tmp/disk/delay      # or store-delay, open-delay, error
//     SLOW_DISK=/tmp/disk LD_PRELOAD=build/test-programs/libslowdisk.so qvx-smoke --output /tmp/disk/a.mp4
#pragma once
#include <chrono>
#include <filesystem>

namespace vc::harness {

class SlowDisk {
public:
    explicit SlowDisk(std::filesystem::path folder);
    ~SlowDisk();
    void setDelay(std::chrono::milliseconds delay) const;
    void setStoreDelay(std::chrono::milliseconds delay) const;
    void setOpenDelay(std::chrono::milliseconds delay) const;
    void setError(int error) const;

private:
    void set(const char* name, std::chrono::milliseconds::rep value) const;

    const std::filesystem::path folder_;
};

} // namespace vc::harness
