// Keeps GStreamer's V4L2 plug-in from looping for ever when a camera is unplugged while it is opened.
//
// The plug-in (1.22) lists the controls of every device that it opens. If the first VIDIOC_QUERYCTRL fails,
// it tries each control id in turn until the driver answers EINVAL, but the kernel answers ENODEV for a
// device that is gone. The thread then never returns; in the device provider that ends all hot-plug events.
// A USB camera spends milliseconds in that query right after it was plugged in, so a bouncing plug or a
// device that restarts is enough.
#pragma once
#include "platform/api.h"
#include <string>

namespace vc::devices {

// Makes the loaded plug-in at this path receive EINVAL from a control query on a device that is gone. No
// other library is affected. Call it once, before the plug-in opens a device. Returns false when the plug-in
// is not built as expected, and is then left as it is.
[[nodiscard]] VC_API bool guardControlQueries(const std::string& pluginFile);

} // namespace vc::devices
