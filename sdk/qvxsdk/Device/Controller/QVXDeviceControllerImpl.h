// The object behind one QvxQVXDeviceController. It opens the drivers that the model needs and routes each
// operation to one of them under the device's lock. Any thread may call it; closing waits for running
// operations.
#pragma once
#include "qvxsdk/Device/Controller/QVXDeviceControllerBase.h"
#include <shared_mutex>

namespace QVXSDK::Device::Controller {

class QVXDeviceControllerImpl {
public:
    explicit QVXDeviceControllerImpl(const QvxDevice& device);
    ~QVXDeviceControllerImpl();

    QvxResult openDevice();
    void closeDevice();

    // `operation` names the caller in the log.
    QvxResult getVersion(const char* operation, Version which, std::string& text);

#define OPERATION(name, parameters, ...) QvxResult name parameters;
#include "qvxsdk/Device/Controller/Operations.def"
#undef OPERATION

private:
    class Connection;
    class Call;

    const QvxDevice mDevice;
    std::shared_mutex mOpenMutex;            // shared by operations, exclusive for opening and closing
    std::unique_ptr<Connection> mConnection; // null while closed
    Versions mVersions;                      // kept across closing; guarded by the device's lock
};

} // namespace QVXSDK::Device::Controller
