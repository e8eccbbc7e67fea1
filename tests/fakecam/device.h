// The control side of a fake camera: its V4L2 controls and, for one of the maker's products, the firmware
// behind its extension unit, its HID interface and its driver's private channel. It keeps its state while the
// device restarts. Only the server's thread uses it.
#pragma once
#include "description.h"
#include "firmware/firmware.h"
#include "protocol.h"
#include <istream>
#include <optional>

namespace fakecam {

// What the USB devices of one physical box have in common.
struct Box {
    explicit Box(const Description& device)
        : hid(device.model       ? makeHidInterface(*device.model, memory)
              : device.isUq195() ? makeMicrophoneControls(memory)
                                 : nullptr)
    {
    }
    int answerHid(Message& message); // 0 or an errno

    Transcript transcript;
    Memory memory; // of the HID interface
    const std::unique_ptr<HidInterface> hid;
};

class Device {
public:
    Device(Description description, std::shared_ptr<Box> box);

    const Description& description() const { return m_description; }
    const std::shared_ptr<Box>& box() const { return m_box; }
    Surroundings& surroundings() { return m_world; }
    bool hasExtensionUnit() const { return m_unit.has_value(); }

    // Returns 0 or an errno, or nothing for a request that is not about control.
    std::optional<int> answer(Message& message);
    bool takeRestart() { return m_channel && std::exchange(m_channel->restarting, false); }

    // One of the commands in tests/harness/camera-command.cpp; throws when it is none.
    std::string perform(const std::string& verb, std::istream& words);

private:
    int describeControl(void* argument) const;
    int control(bool set, void* argument);
    int extension(Message& message);
    int channel(void* argument);
    std::string value(const std::string& name, std::istream& words);
    void setSignal(std::istream& words);

    const Description m_description;
    const std::shared_ptr<Box> m_box;
    Memory m_memory;
    Surroundings m_world;
    std::map<std::uint32_t, int> m_controls; // those that were set, by V4L2 id
    std::optional<ExtensionUnit> m_unit;
    std::unique_ptr<Channel> m_channel;
};

} // namespace fakecam
