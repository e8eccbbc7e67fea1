// The controls of the maker's UQ195 microphone, over HID feature reports. Reading and writing block for tens
// of milliseconds; call them on a worker. They reach only the microphone that is given, also among several.
#pragma once
#include "Doldraven/Manager/Device/DeviceRecords.h"
#include <optional>

namespace Uq195 {

enum Control { ClippingShield = 0x07, PickupPattern = 0x0A };
enum Pattern { Cardioid = 0, Omnidirectional = 1 };

bool is(const AudioDeviceInfo& device);
std::optional<int> read(const AudioDeviceInfo& device, Control control);
[[nodiscard]] bool setClippingShield(const AudioDeviceInfo& device, bool on);

} // namespace Uq195
