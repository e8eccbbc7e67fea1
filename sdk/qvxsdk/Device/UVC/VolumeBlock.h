// A copy of the control that holds a device's volumes. Setting one returns at once; a thread writes the block
// to the device, so a burst of changes becomes few writes. What is pending is written on destruction.
//
// Any thread may call it, without the device's lock.
#pragma once
#include "platform/link/lock.h"
#include "platform/tasks/queue.h"
#include "qvxsdk/Device/UVC/XUControl.h"
#include <mutex>
#include <utility>

namespace QVXSDK::Device::UVC {

class VolumeBlock {
public:
    enum Path : std::size_t { Hdmi = 1, LineIn = 2, Microphone = 3, Headphone = 5 };
    static constexpr std::size_t minimumSize = 6;

    VolumeBlock(const XUControl& unit, vc::link::Lock& deviceLock, Bytes bytes)
        : mUnit(unit), mDeviceLock(deviceLock), mBytes(std::move(bytes))
    {
    }

    ~VolumeBlock()
    {
        mWriter.stop();
        if (mChanged) write();
    }

    int get(Path path)
    {
        const std::lock_guard guard(mMutex);
        return mBytes[path];
    }

    void set(Path path, int volume)
    {
        const std::lock_guard guard(mMutex);
        mBytes[path] = Controller::lowByte(volume);
        if (!std::exchange(mChanged, true)) mWriter.post([this] { write(); });
    }

private:
    Bytes takeChange()
    {
        const std::lock_guard guard(mMutex);
        mChanged = false;
        return mBytes;
    }

    void write()
    {
        const std::lock_guard guard(mDeviceLock);
        (void)mUnit.setXU(VolumeControl, takeChange()); // logged; no caller is waiting for the result
    }

    const XUControl& mUnit;
    vc::link::Lock& mDeviceLock;
    std::mutex mMutex; // guards the next two
    Bytes mBytes;
    bool mChanged = false;
    vc::tasks::Queue mWriter;
};

} // namespace QVXSDK::Device::UVC
