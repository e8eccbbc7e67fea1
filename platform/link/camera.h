// The standard controls of a camera, over V4L2, in the units that the suite stores and shows: exposure as
// the base-2 logarithm of seconds (-6 is 1/64 s), pan and tilt in degrees, the others in the camera's own.
//
// Every call asks the camera. Results are empty, or false, when it lacks the control or is gone.
#pragma once
#include "platform/api.h"
#include <memory>
#include <optional>
#include <string>

namespace vc::link {

class Node;

class VC_API CameraControls {
public:
    enum Control {
        Brightness,
        Contrast,
        Saturation,
        Hue,
        Gamma,
        Sharpness,
        WhiteBalance,
        Gain,
        PowerLineFrequency,
        BacklightCompensation,
        Exposure,
        Focus,
        LowLightCompensation,
        Zoom,
        Pan,
        Tilt,
        Count
    };

    struct Range {
        int min, max, step, defaultValue;
        bool canBeAutomatic;
    };

    explicit CameraControls(const std::string& node);
    ~CameraControls();
    bool isOpen() const;

    std::optional<Range> range(Control control) const;
    std::optional<int> value(Control control) const;
    bool setValue(Control control, int value); // also switches the control to manual
    std::optional<bool> isAutomatic(Control control) const;
    bool setAutomatic(Control control, bool automatic);

private:
    const std::unique_ptr<Node> node_;
};

} // namespace vc::link
