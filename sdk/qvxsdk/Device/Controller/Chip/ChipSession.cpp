#include "qvxsdk/Device/Controller/Chip/ChipSession.h"

namespace QVXSDK::Device::Controller {
namespace {

namespace chip = vc::vendor;

constexpr std::uint8_t controllerBus = 3, controllerAddress = 0x35;

// The path of the device that the chip layer addresses, or empty. Guarded by the system-wide lock.
std::string& selectedPath()
{
    static auto* const path = new std::string; // a thread may still use it when the process ends
    return *path;
}

} // namespace

ChipSession::ChipSession(std::string path) : mPath(std::move(path)), mLastPace(vc::link::clock().now()) {}

ChipSession::~ChipSession()
{
    const Guard guard(*this);
    if (selectedPath() != mPath) return;
    chip::closePort();
    selectedPath().clear();
}

void ChipSession::lock()
{
    if (mDepth++ == 0) mLock.lock();
}

void ChipSession::unlock()
{
    if (--mDepth == 0) mLock.unlock();
}

QvxResult ChipSession::selectDevice()
{
    if (selectedPath() == mPath && chip::isPortOpen()) return SUCCESS;
    selectedPath().clear();
    chip::closePort();
    pace(AfterRead);
    const bool found = chip::setDevice(mPath);
    pace(AfterRead);
    if (!found) return PORT_OPEN_FAILED;
    const bool opened = chip::openPort();
    pace(AfterRead);
    if (!opened) return PORT_OPEN_FAILED;
    selectedPath() = mPath;
    return SUCCESS;
}

void ChipSession::pace(Pause pause)
{
    if (pause == NoPause) return;
    vc::link::Clock& clock = vc::link::clock();
    const auto remaining = mLastPace + std::chrono::milliseconds(pause) - clock.now();
    if (remaining.count() > 0) clock.wait(remaining);
    mLastPace = clock.now();
}

template <class Call>
QvxResult ChipSession::call(QvxResult failure, Pause pause, Call call)
{
    const Guard guard(*this);
    if (const QvxResult result = selectDevice()) return result;
    if (!call()) return failure;
    pace(pause);
    return SUCCESS;
}

QvxResult ChipSession::get(Function function, int& value, QvxResult failure)
{
    return call(failure, AfterRead, [&] { return chip::get(function, value); });
}

QvxResult ChipSession::set(Function function, int value, QvxResult failure)
{
    return call(failure, AfterWrite, [&] { return chip::set(function, value); });
}

QvxResult ChipSession::read(Function function, View arguments, Buffer answer, QvxResult failure, Pause pause)
{
    return call(failure, pause, [&] { return chip::read(function, arguments, answer); });
}

QvxResult ChipSession::write(Function function, View arguments, QvxResult failure, Pause pause)
{
    return call(failure, pause, [&] { return chip::write(function, arguments); });
}

void ChipSession::reboot()
{
    (void)write(chip::AT_Set_System_Reboot, {}, FAILED, NoPause); // the device may be gone before it answers
}

QvxResult ChipSession::getController(std::uint8_t command, std::uint8_t& value, QvxResult failure)
{
    return read(chip::AT_System_Get_ExternalMCU_cmd, Bytes{controllerBus, controllerAddress, 1, command},
                {&value, 1}, failure);
}

QvxResult ChipSession::setController(std::uint8_t command, int value, QvxResult failure)
{
    return write(chip::AT_System_Send_ExternalMCU_cmd,
                 Bytes{controllerBus, controllerAddress, 2, command, lowByte(value)}, failure);
}

QvxResult ChipSession::getRaw(std::uint8_t command, std::uint8_t& value)
{
    return read(chip::rtk_sendATCommand, Bytes{command}, {&value, 1}, DEVICE_IO_FAILED);
}

QvxResult ChipSession::setRaw(std::uint8_t command, int value)
{
    return write(chip::rtk_sendATCommand, Bytes{command, lowByte(value)}, DEVICE_IO_FAILED);
}

} // namespace QVXSDK::Device::Controller
