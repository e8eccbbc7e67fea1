// The service state and the devices that both virtual device managers have. Thread-safe.
#pragma once
#include <functional>
#include <map>
#include <mutex>
#include <qvxsdk/QvxList.h>
#include <qvxsdk/QvxResult.h>
#include <string>

namespace QVXSDK::VirtualDevice::Manager {

// `Device` has a member `record`. The functions passed in run under the table's lock.
template <class Device>
class DeviceTable {
public:
    using Record = decltype(Device::record);

    QvxResult start(const std::function<QvxResult()>& initialize = [] { return SUCCESS; })
    {
        const std::lock_guard lock(mLock);
        if (mRunning) return WRONG_STATE;
        const QvxResult result = initialize();
        mRunning = result == SUCCESS;
        return result;
    }

    QvxResult stop(const std::function<void()>& uninitialize = [] {})
    {
        const std::lock_guard lock(mLock);
        if (!mRunning) return WRONG_STATE;
        mDevices.clear();
        uninitialize();
        mRunning = false;
        return SUCCESS;
    }

    QvxResult getState(bool& running) const
    {
        const std::lock_guard lock(mLock);
        running = mRunning;
        return SUCCESS;
    }

    // Returns INVALID_DEVICE_KEY when `prepare` succeeds for an id that exists.
    template <class Property>
    QvxResult create(const char* id, const Property& property,
                     const std::function<QvxResult(Device&)>& prepare)
    {
        if (!id || property.getSupportedFormat().size() == 0) return INVALID_PARAMETER;
        const std::lock_guard lock(mLock);
        if (!mRunning) return WRONG_STATE;
        Device device;
        device.record.mId.setString(id);
        device.record.addSupportedProperty(property);
        if (const QvxResult result = prepare(device)) return result;
        return mDevices.try_emplace(id, std::move(device)).second ? SUCCESS : INVALID_DEVICE_KEY;
    }

    QvxResult destroy(const char* id)
    {
        const std::lock_guard lock(mLock);
        if (!mRunning) return WRONG_STATE;
        return id && mDevices.erase(id) ? SUCCESS : DEVICE_NOT_FOUND;
    }

    QvxResult visit(const char* id, const std::function<void(const Device&)>& visitor) const
    {
        const std::lock_guard lock(mLock);
        const auto found = id ? mDevices.find(id) : mDevices.end();
        if (found == mDevices.end()) return DEVICE_NOT_FOUND;
        visitor(found->second);
        return SUCCESS;
    }

    QvxResult get(const char* id, Record& record) const
    {
        return visit(id, [&](const Device& device) { record = device.record; });
    }

    QvxResult appendTo(QvxList<Record>& records) const
    {
        const std::lock_guard lock(mLock);
        for (const auto& [id, device] : mDevices) records.pushBack(device.record);
        return SUCCESS;
    }

private:
    mutable std::mutex mLock;
    bool mRunning = false;
    std::map<std::string, Device> mDevices;
};

} // namespace QVXSDK::VirtualDevice::Manager
