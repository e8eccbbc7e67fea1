#include "plugins/FocusVideoSetting/FixAutoFocusController.h"
#include "platform/products/special.h"
#include "ui/AutoLogger.h"
#include <dlfcn.h>

namespace {

constexpr int autofocusRegister = 0x510;
constexpr unsigned char continuous = 0x20, once = 0x10;
constexpr unsigned char busy[] = {0x11, 0x21}; // the register while the camera is focusing

template <class Function>
Function* find(void* library, const char* name)
{
    return library ? reinterpret_cast<Function*>(dlsym(library, name)) : nullptr;
}

} // namespace

FixAutoFocusController& FixAutoFocusController::singleton()
{
    static FixAutoFocusController controller;
    return controller;
}

void FixAutoFocusController::setContinueAutoFocusMode()
{
    start(continuous, "FixAutoFocusController::setContinueAutoFocusMode");
}

void FixAutoFocusController::setOnceAutoFocusMode()
{
    start(once, "FixAutoFocusController::setOnceAutoFocusMode");
}

void FixAutoFocusController::start(unsigned char mode, const char* operation)
{
    const std::lock_guard lock(m_mutex);
    if (!m_library) m_library = dlopen("libSunplusCamera_x64.so", RTLD_NOW | RTLD_LOCAL);
    auto* const select = find<int(int vendor, int product)>(m_library, "SunplusCam_Init_ID");
    auto* const get = find<int(int, int address, unsigned char* value)>(m_library, "GetASICRegister");
    auto* const set = find<int(int, int address, unsigned char value)>(m_library, "SetASICRegister");
    if (!select || !get || !set) {
        UI_LOG(Info) << operation << "Fail:" << (m_library ? "a function is missing" : dlerror());
        return;
    }
    const vc::products::UsbId camera = usbIdOf(vc::products::Special::hasFixedFocusMode);
    select(int(camera.vendor), int(camera.product));
    unsigned char current = 0;
    get(0, autofocusRegister, &current);
    UI_LOG(Info) << operation << "result =" << int(current);
    if (std::ranges::find(busy, current) == std::end(busy)) set(0, autofocusRegister, mode);
}
