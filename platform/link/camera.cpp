#include "platform/link/camera.h"
#include "platform/link/node.h"
#include <algorithm>
#include <cmath>
#include <linux/videodev2.h>

namespace vc::link {
namespace {

enum class Unit { Plain, HundredMicroseconds, ArcSeconds };

struct Row {
    std::uint32_t id;
    std::uint32_t automatic = 0; // the control that switches its mode
    Unit unit = Unit::Plain;
};

constexpr Row rows[CameraControls::Count] = {
    {V4L2_CID_BRIGHTNESS},
    {V4L2_CID_CONTRAST},
    {V4L2_CID_SATURATION},
    {V4L2_CID_HUE, V4L2_CID_HUE_AUTO},
    {V4L2_CID_GAMMA},
    {V4L2_CID_SHARPNESS},
    {V4L2_CID_WHITE_BALANCE_TEMPERATURE, V4L2_CID_AUTO_WHITE_BALANCE},
    {V4L2_CID_GAIN},
    {V4L2_CID_POWER_LINE_FREQUENCY},
    {V4L2_CID_BACKLIGHT_COMPENSATION},
    {V4L2_CID_EXPOSURE_ABSOLUTE, V4L2_CID_EXPOSURE_AUTO, Unit::HundredMicroseconds},
    {V4L2_CID_FOCUS_ABSOLUTE, V4L2_CID_FOCUS_AUTO},
    {V4L2_CID_EXPOSURE_AUTO_PRIORITY},
    {V4L2_CID_ZOOM_ABSOLUTE},
    {V4L2_CID_PAN_ABSOLUTE, 0, Unit::ArcSeconds},
    {V4L2_CID_TILT_ABSOLUTE, 0, Unit::ArcSeconds},
};

int fromDriver(Unit unit, int value)
{
    if (unit == Unit::HundredMicroseconds) return int(std::lround(std::log2(std::max(value, 1) / 10000.0)));
    return unit == Unit::ArcSeconds ? int(std::lround(value / 3600.0)) : value;
}

double toDriver(Unit unit, int value)
{
    if (unit == Unit::HundredMicroseconds) return std::round(10000 * std::exp2(value));
    return unit == Unit::ArcSeconds ? value * 3600.0 : value;
}

std::optional<v4l2_queryctrl> describe(const Node& node, std::uint32_t id)
{
    v4l2_queryctrl control{.id = id};
    if (!id || node.request(VIDIOC_QUERYCTRL, &control) || control.flags & V4L2_CTRL_FLAG_DISABLED) return {};
    return control;
}

std::optional<int> get(const Node& node, std::uint32_t id)
{
    v4l2_control control{.id = id};
    if (!id || node.request(VIDIOC_G_CTRL, &control)) return {};
    return control.value;
}

bool set(const Node& node, std::uint32_t id, int value)
{
    v4l2_control control{id, value};
    return id && node.request(VIDIOC_S_CTRL, &control) == 0;
}

} // namespace

CameraControls::CameraControls(const std::string& node) : node_(std::make_unique<Node>(node)) {}

CameraControls::~CameraControls() = default;

bool CameraControls::isOpen() const
{
    return node_->isOpen();
}

std::optional<CameraControls::Range> CameraControls::range(Control control) const
{
    const Row& row = rows[control];
    const auto found = describe(*node_, row.id);
    if (!found) return {};
    const int step = row.unit == Unit::HundredMicroseconds ? 1 : fromDriver(row.unit, found->step);
    return Range{fromDriver(row.unit, found->minimum), fromDriver(row.unit, found->maximum),
                 std::max(step, 1), fromDriver(row.unit, found->default_value),
                 describe(*node_, row.automatic).has_value()};
}

std::optional<int> CameraControls::value(Control control) const
{
    const auto value = get(*node_, rows[control].id);
    return value ? std::optional(fromDriver(rows[control].unit, *value)) : std::nullopt;
}

bool CameraControls::setValue(Control control, int value)
{
    const Row& row = rows[control];
    const auto limits = describe(*node_, row.id);
    if (!limits) return false;
    // Cameras refuse a value while they control it themselves.
    if (row.automatic && isAutomatic(control) == true && !setAutomatic(control, false)) return false;
    // The ends of a converted range are rounded and can lie just outside the camera's.
    const double wanted = toDriver(row.unit, value);
    return set(*node_, row.id,
               int(std::max<double>(limits->minimum, std::min<double>(wanted, limits->maximum))));
}

std::optional<bool> CameraControls::isAutomatic(Control control) const
{
    const auto mode = get(*node_, rows[control].automatic);
    if (!mode) return value(control) ? std::optional(false) : std::nullopt;
    if (control == Exposure) return *mode == V4L2_EXPOSURE_AUTO || *mode == V4L2_EXPOSURE_APERTURE_PRIORITY;
    return *mode != 0;
}

bool CameraControls::setAutomatic(Control control, bool automatic)
{
    const std::uint32_t id = rows[control].automatic;
    if (!describe(*node_, id)) return !automatic && value(control);
    if (control != Exposure) return set(*node_, id, automatic);
    // Most cameras have a fixed iris and offer only the first mode of each pair.
    return automatic
               ? set(*node_, id, V4L2_EXPOSURE_APERTURE_PRIORITY) || set(*node_, id, V4L2_EXPOSURE_AUTO)
               : set(*node_, id, V4L2_EXPOSURE_MANUAL) || set(*node_, id, V4L2_EXPOSURE_SHUTTER_PRIORITY);
}

} // namespace vc::link
