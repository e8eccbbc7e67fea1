#include "plugins/AutoFramingVideo/FramingCamera.h"

using namespace QVXSDK;
using namespace QVXSDK::Device::Controller;

namespace {

constexpr int HighestSensitivity = 2; // which the camera calls 0

} // namespace

// The connection does not survive an unplug, so a failed call is tried once more on a new one.
template <class Operation>
bool FramingCamera::run(Operation operation)
{
    if (m_isOpen && operation() == SUCCESS) return true;
    m_controller.close();
    m_isOpen = m_controller.open() == SUCCESS;
    return m_isOpen && operation() == SUCCESS;
}

template <class Value>
std::optional<Value> FramingCamera::get(QvxResult (Controller::*read)(Value&))
{
    Value value{};
    return run([&] { return (m_controller.*read)(value); }) ? std::optional(value) : std::nullopt;
}

FramingCamera::State FramingCamera::read()
{
    State state = readDetection();
    state.isOn = state.isDetecting && get(&Controller::getAutoFramingMode).value_or(false);
    if (!state.isDetecting) return state;
    if (const auto value = get(&Controller::getAutoFramingSensitivity);
        value && *value >= 0 && *value <= HighestSensitivity)
        state.sensitivity = HighestSensitivity - *value;
    return state;
}

FramingCamera::State FramingCamera::readDetection()
{
    State state;
    state.showsReminder = get(&Controller::getAutoFramingOSDMode);
    if (!state.showsReminder) return state; // it does not answer at all
    if (const auto status = get(&Controller::getAutoFramingStatus)) state.isDetecting = *status != 0;
    return state;
}

void FramingCamera::setOn(bool on)
{
    run([&] { return m_controller.setAutoFramingMode(on); });
}

void FramingCamera::setShowsReminder(bool show)
{
    run([&] { return m_controller.setAutoFramingOSDMode(show); });
}

void FramingCamera::setDetecting(bool detect)
{
    run([&] { return m_controller.setAutoFramingStatus(QvxAFStatus(detect)); });
}

void FramingCamera::setSensitivity(int sensitivity)
{
    run([&] {
        return m_controller.setAutoFramingSensitivity(QvxAFSensitivity(HighestSensitivity - sensitivity));
    });
}
