// The drivers among which RTKDeviceController divides its operations. Their arguments outlive them.
#pragma once
#include "qvxsdk/Device/Controller/Chip/ChipSession.h"
#include "qvxsdk/Device/Controller/Drivers.h"

namespace QVXSDK::Device::Controller {

Driver makeChipHdmi(const Product& product, ChipSession& chip);
Driver makeChipAudio(ChipSession& chip);
// Its readVersion reads the firmware version of the lights.
Driver makeChipLights(const Product& product, ChipSession& chip, LinkPtr hid);

} // namespace QVXSDK::Device::Controller
