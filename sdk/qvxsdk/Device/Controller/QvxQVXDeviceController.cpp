#include "qvxsdk/Device/Controller/QVXDeviceControllerImpl.h"
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Log/Logger.h"
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>

namespace QVXSDK::Device::Controller {
namespace {

constexpr char logTag[] = "QvxQVXDeviceController";

// The result that, besides success, gets no failure line.
enum Rule { Loud = SUCCESS, Quiet = NOT_SUPPORTED, QuietWhenIdle = NO_INPUT_VIDEO };

// The log lines around one call.
class Frame {
public:
    explicit Frame(const char* name) : mName(name) { QVX_LOG_AS(mName, DEBUG, "Enter"); }
    ~Frame() { QVX_LOG_AS(mName, DEBUG, "Leave"); }

    QvxResult report(QvxResult result, Rule rule, const char* failure) const
    {
        if (result && result != static_cast<int>(rule)) QVX_LOG_AS(mName, ERROR, "%s", failure);
        return result;
    }

private:
    const char* const mName;
};

QvxResult readVersion(const char* name, QVXDeviceControllerImpl& impl, Version which, QvxString& version)
{
    const Frame frame(name);
    std::string text;
    const QvxResult result = impl.getVersion(name, which, text);
    version.setString(text.c_str());
    return frame.report(result, Quiet, "Failed to get version.");
}

} // namespace

QvxQVXDeviceController::QvxQVXDeviceController(const QvxDevice& device)
    : mImpl(std::make_unique<QVXDeviceControllerImpl>(device))
{
}

QvxQVXDeviceController::QvxQVXDeviceController(const char* devicePath)
    : QvxQVXDeviceController(deviceFromPath(devicePath))
{
}

QvxQVXDeviceController::~QvxQVXDeviceController() = default;

QvxResult QvxQVXDeviceController::open()
{
    const Frame frame(__func__);
    return frame.report(mImpl->openDevice(), Quiet, "Failed to open device.");
}

void QvxQVXDeviceController::close()
{
    const Frame frame(__func__);
    mImpl->closeDevice();
}

#define VERSION(which)                                                                                       \
    QvxResult QvxQVXDeviceController::get##which##Version(QvxString& version)                                \
    {                                                                                                        \
        return readVersion(__func__, *mImpl, which##Version, version);                                       \
    }
VERSION(Main)
VERSION(Sub)
VERSION(Third)
VERSION(Fourth)
VERSION(AP)
VERSION(Driver)

#define OPERATION(name, parameters, arguments, capability, topic, routes, rule, failure)                     \
    QvxResult QvxQVXDeviceController::name parameters                                                        \
    {                                                                                                        \
        const Frame frame(#name);                                                                            \
        return frame.report(mImpl->name arguments, rule, failure);                                           \
    }
#include "qvxsdk/Device/Controller/Operations.def"

#define WITHOUT_DRIVER(name, ...)                                                                            \
    QvxResult QvxQVXDeviceController::name(__VA_ARGS__)                                                      \
    {                                                                                                        \
        const Frame frame(#name);                                                                            \
        return MODULE_NOT_LOADED;                                                                            \
    }
WITHOUT_DRIVER(getTK382DriverVersion, QvxString&)
WITHOUT_DRIVER(getTK382FirmwareVersion, QvxString&)
WITHOUT_DRIVER(getTK382LED, QvxTK382LED&, int&, int&, int&, int&)
WITHOUT_DRIVER(getTK382LEDCapability, const QvxTK382LED&, bool&, bool&)
WITHOUT_DRIVER(getTK382LEDSpeedRange, int&, int&, int&)
WITHOUT_DRIVER(getTK382StartUpLED, QvxTK382LED&, int&, int&, int&, int&)
WITHOUT_DRIVER(setTK382LED, const QvxTK382LED&)
WITHOUT_DRIVER(setTK382LED, const QvxTK382LED&, int&, int&, int&, int&)
WITHOUT_DRIVER(setTK382StartUpLED, const QvxTK382LED&, int, int, int, int)

} // namespace QVXSDK::Device::Controller
