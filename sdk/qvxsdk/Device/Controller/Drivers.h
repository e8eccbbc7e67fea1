// Creates the drivers. Each class lives in the source file of its name.
#pragma once
#include "platform/link/lock.h"
#include "qvxsdk/Device/Controller/QVXDeviceControllerBase.h"

namespace QVXSDK::Device::Controller {

using LinkPtr = std::unique_ptr<vc::link::Link>;

// These two read from the device. `lock` is the device's; it is held now and outlives the driver. `box` is
// the HID driver of a TK690, else null.
QvxResult openExtensionUnitController(const Product& product, LinkPtr unit, vc::link::Lock& lock,
                                      QVXDeviceControllerBase* box, Driver& driver);
QvxResult openTK439or417DDeviceController(const Product& product, const std::string& node, Driver& driver);

// `lights` is null when the model has no such interface or it is missing.
Driver makeRTKDeviceController(const Product& product, const std::string& path, LinkPtr lights);
Driver makeTK690DeviceController(LinkPtr hid);
Driver makeEDIDController(LinkPtr hid, bool hasRefreshStep);

} // namespace QVXSDK::Device::Controller
