// Makes writes below one folder slow, like a network drive or a worn card. For a test, whose own writes and
// those of the code in its process are replaced:
//
//     SlowDisk disk(folder.path());   // in a program that compiles slowdisk.cpp
//     disk.setDelay(400ms);           // each write takes that long; those that wait follow the change
//
// For a whole program:
//
//     echo 400 > /tmp/disk/delay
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

private:
    const std::filesystem::path folder_;
};

} // namespace vc::harness
