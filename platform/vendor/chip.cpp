#include "platform/vendor/chip.h"
#include "platform/devices/capture.h"
#include <cerrno>

namespace vc::vendor {
namespace {

constexpr std::size_t widths[] = {
#define FUNCTION(name, width) width,
#include "platform/vendor/functions.def"
#undef FUNCTION
};

struct Connection {
    std::string node;
    std::unique_ptr<link::Link> port;
};

Connection& connection()
{
    static Connection* const instance = new Connection; // a thread may still use it when the process ends
    return *instance;
}

bool succeeded(int result)
{
    if (result == -ENODEV) closePort();
    return result >= 0;
}

} // namespace

bool setDevice(const std::string& path)
{
    connection().node = devices::findCaptureNode(path).value_or("");
    return !connection().node.empty();
}

bool openPort()
{
    connection().port = link::openChannel(connection().node, link::Channel::Chip);
    return isPortOpen();
}

void closePort()
{
    connection().port.reset();
}

bool isPortOpen()
{
    return connection().port != nullptr;
}

bool get(Function function, int& value)
{
    link::Bytes answer(widths[function]);
    if (!read(function, {}, answer)) return false;
    const std::uint32_t number = link::littleEndian(answer, 0, answer.size());
    value = answer.size() == 2 ? static_cast<std::int16_t>(number) : static_cast<int>(number);
    return true;
}

bool set(Function function, int value)
{
    return write(function, link::toLittleEndian(static_cast<std::uint32_t>(value), widths[function]));
}

bool read(Function function, link::View arguments, link::Buffer answer)
{
    return isPortOpen() && succeeded(connection().port->read(function, arguments, answer));
}

bool write(Function function, link::View arguments)
{
    return isPortOpen() && succeeded(connection().port->write(function, arguments));
}

} // namespace vc::vendor
