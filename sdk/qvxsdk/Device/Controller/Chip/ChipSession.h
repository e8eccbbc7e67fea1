// One controller's access to the capture chip. The chip layer addresses one device per process and must not
// be flooded, so every call runs under a system-wide lock, selects this device first and is followed by a
// pause. Used only with the device's own lock held, which is always taken first.
//
// Calls return PORT_OPEN_FAILED when the device cannot be selected and `failure` when the chip refuses.
#pragma once
#include "platform/link/lock.h"
#include "platform/vendor/chip.h"
#include "qvxsdk/Device/Controller/QVXDeviceControllerBase.h"
#include <mutex>

namespace QVXSDK::Device::Controller {

using vc::vendor::Function;

class ChipSession {
public:
    // The least time from one pause of this controller to the next, in milliseconds.
    enum Pause { NoPause = 0, AfterRead = 100, AfterWrite = 200 };

    explicit ChipSession(std::string path);
    ~ChipSession();

    // The system-wide lock, recursive within this session. Hold it over a sequence of calls.
    using Guard = std::lock_guard<ChipSession>;
    void lock();
    void unlock();

    QvxResult selectDevice(); // only with the lock held
    void pace(Pause pause);

    QvxResult get(Function function, int& value, QvxResult failure = FAILED);
    QvxResult set(Function function, int value, QvxResult failure = FAILED);
    QvxResult read(Function function, View arguments, Buffer answer, QvxResult failure,
                   Pause pause = AfterRead);
    QvxResult write(Function function, View arguments, QvxResult failure, Pause pause = AfterWrite);
    void reboot();

    template <class T>
    QvxResult get(Function function, const Codes& codes, T& value, QvxResult failure = FAILED)
    {
        int code = 0;
        const QvxResult result = get(function, code, failure);
        if (!result) codes.decode(code, value);
        return result;
    }

    // One byte of the external microcontroller.
    QvxResult getController(std::uint8_t command, std::uint8_t& value, QvxResult failure);
    QvxResult setController(std::uint8_t command, int value, QvxResult failure);
    // One byte over the raw command channel.
    QvxResult getRaw(std::uint8_t command, std::uint8_t& value);
    QvxResult setRaw(std::uint8_t command, int value);

private:
    template <class Call>
    QvxResult call(QvxResult failure, Pause pause, Call call);

    const std::string mPath;
    vc::link::Lock mLock{"RTK_SDK_LOCK_NAME"};
    int mDepth = 0;
    std::chrono::milliseconds mLastPace;
};

} // namespace QVXSDK::Device::Controller
