#include "service/Halvorin/Devices/DeviceStateInfoWorker.h"
#include <QDir>
#include <QLockFile>

using DeviceRecords::outputs;
using DeviceRecords::Reading;

namespace {

constexpr std::chrono::milliseconds pollPause(500), lockWait(10);
constexpr int cyclesPerSignalRead = 4;

bool isDeviceFree()
{
    // The monitors of two devices must not take each other's probe for another program.
    static std::mutex probing;
    const std::lock_guard lock(probing);
    return QLockFile(QDir::temp().filePath("65465432168465.lock")).tryLock(lockWait);
}

// Updates the source mode, which outputs are present and, if asked, the signals at the inputs.
bool read(QvxDeviceController& devices, const QvxDeviceController::Pair& inputs, bool withSignals,
          Reading& reading)
{
    bool succeeded = true;
    const auto ask = [&](const QString& id, const auto& call) {
        const QvxDeviceController::Controller controller = devices.getDeviceController(id);
        if (controller && call(*controller) == QVXSDK::SUCCESS) return true;
        devices.closeDeviceController(id);
        return succeeded = false;
    };
    for (std::size_t i = 0; withSignals && i < inputs.size(); ++i)
        if (!ask(inputs[i], [&](auto& device) { return device.getDeviceState(reading.inputs[i]); }))
            reading.inputs[i] = {};

    QVXSDK::Device::Controller::QvxTK690SourceMode mode{};
    bool engine = false;
    if (ask(inputs[0], [&](auto& device) { return device.getTK690SourceEngineMode(mode, engine); }))
        reading.sourceMode = mode;
    for (std::size_t i = inputs.size(); i < outputs.size(); ++i)
        reading.present[i] = QvxDeviceController::isDevicePathPresent(outputs[i].usbIds);
    return succeeded;
}

QJsonObject record(const QString& deviceId, const Reading& reading, bool succeeded)
{
    return {{"id", deviceId},
            {"sourceMode", reading.sourceMode},
            {"error", succeeded ? 0 : -1},
            {"state", DeviceRecords::buildState(reading)}};
}

} // namespace

DeviceStateInfoWorker::DeviceStateInfoWorker(QvxDeviceController& devices, QvxDeviceController::Pair inputs,
                                             Listener stateUpdated)
    : m_devices(devices), m_inputs(std::move(inputs)), m_stateUpdated(std::move(stateUpdated))
{
    m_thread.post([this] { poll(); });
}

QJsonObject DeviceStateInfoWorker::readOnce(QvxDeviceController& devices,
                                            const QvxDeviceController::Pair& inputs)
{
    Reading reading;
    const bool succeeded = read(devices, inputs, true, reading);
    return record(inputs[0], reading, succeeded);
}

void DeviceStateInfoWorker::poll()
{
    const bool isFree = isDeviceFree();
    if (isFree) {
        m_succeeded = read(m_devices, m_inputs, m_cycle == 0, m_reading);
        // After a failure the signals are read again at once, or the next records would call them valid.
        m_cycle = m_succeeded ? (m_cycle + 1) % cyclesPerSignalRead : 0;
    }
    QJsonObject state = record(m_inputs[0], m_reading, m_succeeded);
    state["locked"] = !isFree;
    if (!isFree) state.remove("state");
    m_stateUpdated(state);
    m_thread.post([this] { poll(); }, pollPause);
}
