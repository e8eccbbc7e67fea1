// The names and formats on which the application and the virtual camera agree. Header-only: link vcplatform.
//
// Frames travel through platform/channel/stream.h, and the clients' state and format through
// helpers/VistrelleCommunitySDK. Renaming the camera changes none of these names.
#pragma once
#include "platform/channel/channel.h"
#include "platform/paths/paths.h"
#include "platform/process/process.h"
#include "platform/settings/settings.h"
#include <linux/videodev2.h>

namespace vc::virtualcamera {

// The device id in the SDK and the bridge, and the default display name.
inline constexpr char cameraId[] = "Vireocast Virtual Camera";
// The "sharedname" of the sink.
inline constexpr char frameChannel[] = "Local\\Vireocast Virtual Camera";
// Held by every client that is capturing.
inline constexpr char runningChannel[] = "Local\\QuorvaneVireocastVirtualCamera0IsRunning";
// The "node.name" in PipeWire; "node.description" is the display name.
inline constexpr char pipeWireNodeName[] = "vireocast-virtual-camera";

// What a v4l2loopback device can show of the camera's display name.
inline std::string loopbackLabel(std::string_view displayName)
{
    return std::string(displayName.substr(0, sizeof v4l2_capability::card - 1));
}

// What outlives the application and the clients: the format that a client has chosen last, and the
// application's orientation. A client chooses its format before there is a video, so it cannot take that from
// the channel.
inline settings::Store& store()
{
    return settings::store("VirtualCamera");
}
inline constexpr char uprightKey[] = "Video Virtual Camera 0/Upright";

inline bool isInUse()
{
    return bool(Channel::join(runningChannel));
}

// Starts the process that offers the camera through PipeWire and v4l2loopback, without waiting for it. It
// outlives the caller, and exits at once when it already runs or the system has neither.
[[nodiscard]] inline bool startHost()
{
    return process::startIndependent(paths::program() / "VireocastCameraHost");
}

} // namespace vc::virtualcamera
