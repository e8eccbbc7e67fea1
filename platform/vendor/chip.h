// The command interface of the capture chip in the maker's USB boxes. The chip vendor's libraries do not
// exist for Linux; this layer offers their functions over a link, and only simulated devices answer it.
//
//     if (setDevice(path) && openPort()) get(AT_Hdmi_Get_HDCP_Mode, value);
//
// It addresses one device at a time per process. Callers serialise all calls.
#pragma once
#include "platform/link/link.h"

namespace vc::vendor {

enum Function : unsigned {
#define FUNCTION(name, width) name,
#include "platform/vendor/functions.def"
#undef FUNCTION
};

// The device is named by its path (platform/devices/capture.h), which tells two boxes of one kind apart.
[[nodiscard]] VC_API bool setDevice(const std::string& path);
[[nodiscard]] VC_API bool openPort();
VC_API void closePort();
VC_API bool isPortOpen(); // false once a call has found the device gone

// Functions that move one number. `value` is written only on success.
[[nodiscard]] VC_API bool get(Function function, int& value);
[[nodiscard]] VC_API bool set(Function function, int value);
// Functions that move bytes. Their arguments are sent in order, least significant byte first.
[[nodiscard]] VC_API bool read(Function function, link::View arguments, link::Buffer answer);
[[nodiscard]] VC_API bool write(Function function, link::View arguments);

} // namespace vc::vendor
