#include "Doldraven/Manager/Device/DevicePolls.h"
#include "Doldraven/Manager/Device/DeviceRegistry.h"
#include "ui/AutoLogger.h"
#include "ui/SettingsGroup.h"
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>

using namespace std::chrono_literals;
using QVXSDK::SUCCESS;
using StateInfo = DeviceController::StateInfo;

namespace {

// Leaves out what changes all the time, such as the free space of the card.
auto inputOf(const StateInfo& s)
{
    return std::tie(s.signalPresent, s.width, s.height, s.progressive, s.frameRate, s.colorFormat,
                    s.signalFlag, s.dynamicRange, s.colorDepth, s.audioInfo, s.audioSampleRate,
                    s.multichannelAudio, s.inputMode, s.sdCardPresent, s.sdCardReady, s.recording);
}

} // namespace

DevicePollThread::DevicePollThread(const DeviceRegistry& devices, std::chrono::milliseconds pause)
    : m_devices(devices), m_pause(pause)
{
}

void DevicePollThread::wake()
{
    const std::lock_guard lock(m_mutex);
    if (m_stopping) return;
    m_woken = true;
    m_changed.notify_one();
    start();
}

void DevicePollThread::stop()
{
    {
        const std::lock_guard lock(m_mutex);
        m_stopping = true;
        m_changed.notify_one();
    }
    wait();
}

bool DevicePollThread::isStopping()
{
    const std::lock_guard lock(m_mutex);
    return m_stopping;
}

void DevicePollThread::run()
{
    std::unique_lock lock(m_mutex);
    while (!m_stopping) {
        m_woken = false;
        lock.unlock();
        bool busy = true;
        try {
            busy = poll();
        } catch (const std::exception& error) {
            UI_LOG(Error) << "Polling the devices failed:" << error.what();
        }
        lock.lock();
        if (busy)
            m_changed.wait_for(lock, m_pause, [this] { return m_stopping; });
        else
            m_changed.wait(lock, [this] { return m_stopping || m_woken; });
    }
}

CDeviceSourceInfoThread::CDeviceSourceInfoThread(const DeviceRegistry& devices)
    : DevicePollThread(devices, 3000ms)
{
}

bool CDeviceSourceInfoThread::poll()
{
    bool busy = false;
    for (const AttachedVideoDevice& device : m_devices.videoDevices()) {
        DeviceController& controller = *device.controller;
        if (!controller.vendorController() || controller.isClosed() || isStopping()) continue;
        busy = true;
        StateInfo state, before;
        if (!controller.getDeviceSourceStateInfo(before) || !controller.refreshSourceStateInfo(state))
            continue;
        if (inputOf(state) != inputOf(before)) emit sourceStateChange(device.info.strId);
        if (device.info.pInfo && device.info.pInfo->bSupportDolby && state.signalPresent)
            followDolby(device, state.multichannelAudio);
    }
    return busy;
}

void CDeviceSourceInfoThread::followDolby(const AttachedVideoDevice& device, bool dolby)
{
    const QVXSDK::QvxResult result = device.controller->vendorController()->setDolbyOutput(dolby);
    if (m_dolby.value(device.info.strId, !dolby) == dolby) return;
    m_dolby[device.info.strId] = dolby;
    UI_LOG(Info) << "device" << device.info.strName << "is dolby =" << dolby << "result =" << result;
    emit dolbySourceChange(device.info.strId, device.info.strContainerId, dolby);
}

CHotBtnPoolThread::CHotBtnPoolThread(const DeviceRegistry& devices) : DevicePollThread(devices, 150ms) {}

bool CHotBtnPoolThread::poll()
{
    bool busy = false, sdCard = false;
    for (const auto& [info, controller] : m_devices.videoDevices()) {
        if (!controller->isUnderAppControl()) continue;
        busy = true;
        DeviceController::VendorController& vendor = *controller->vendorController();
        // A device that restarts takes its button back.
        if (bool controlled = true; vendor.getAPControl(controlled) == SUCCESS && !controlled)
            controller->setAppControl(true);
        StateInfo state;
        if (vendor.pollHotButton(state) != SUCCESS) continue;
        sdCard |= state.sdCardPresent && state.sdCardReady;

        const SettingsGroup button = SettingsGroup("DeviceSetting/Video/HotButton").child(info.strId);
        if (state.hotButtonLongPress) {
            if (button.get("LongClickOnOff", true)) emit hotBtnLongClick(info.strId);
        } else if (state.hotButtonShortPress && button.get("ShortClickOnOff", true)) {
            emit hotBtnShortClick(info.strId, button.get("ShortClickType", int(Record)));
        }
    }
    if (std::exchange(m_lastSdCard, sdCard) != sdCard) emit sdCardDetected(sdCard);
    return busy;
}
