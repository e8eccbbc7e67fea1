// The four kinds of HID interface.
#include "firmware.h"
#include <algorithm>

namespace fakecam {
namespace {

using vc::products::Capability;

// The TK690's microcontroller. Memory: "setting3" and so on by command, "edid".
class BoxController : public HidInterface {
public:
    explicit BoxController(Memory& memory) : m_memory(memory)
    {
        m_memory["setting2"] = {2, 0, 4, 1}; // its version
        m_memory["edid"] = factoryEdid(2);
    }

    void receive(View report) override
    {
        if (report.size() != 65) return;
        const unsigned command = report[1];
        Bytes& edid = m_memory["edid"];
        const std::size_t offset = std::min<std::size_t>(report[3], edid.size());
        const std::size_t length = std::min<std::size_t>({report[4], 60, edid.size() - offset});
        m_reply = {0, report[1]};
        if (command == 0x12)
            put(m_reply, 5, View(edid).subspan(offset, length));
        else if (command == 0xA0)
            put(edid, offset, report.subspan(5, length));
        else if (command & 0x80)
            setting(command) = {report[2]};
        else
            put(m_reply, 2, setting(command));
    }

    Bytes reply() override { return m_reply; }

private:
    Bytes& setting(unsigned command) { return m_memory["setting" + std::to_string(command & 0x7F)]; }

    Memory& m_memory;
    Bytes m_reply;
};

// The I2C tunnel to an HDMI receiver. Memory: "edid", "registers", "grants" (00 keeps the bus), "drops" (how
// many block writes get lost).
class Receiver : public HidInterface {
public:
    explicit Receiver(Memory& memory) : m_memory(memory)
    {
        m_memory["edid"] = factoryEdid(2);
        m_memory["registers"].resize(256);
        m_memory["registers"][0x20] = 0x24;
        m_memory["grants"] = {1};
        m_memory["drops"] = {0};
    }

    void receive(View report) override
    {
        if (report.size() != 263 || report[1] == 0xA6) return; // A6 only fetches the reply
        const std::uint8_t slave = report[3], at = report[4];
        m_reply.assign(7, 0);
        if (report[1] == 0xC0) return listTimings(report[2], report[3]);
        if (slave == 0x2A) writeRegister(at, report[7]);
        if (slave == 0x2B) m_reply.push_back(readRegister(at));
        if (slave == 0xA0) writeBlock(at, report.subspan(7, 128));
        if (slave == 0xA1)
            m_reply.insert(m_reply.end(), m_memory["edid"].begin() + (at & 0x80), m_memory["edid"].end());
    }

    Bytes reply() override { return m_reply; }

private:
    void listTimings(int command, std::size_t index)
    {
        const std::vector<Bytes> offered = offeredDescriptors();
        if (command == 0x20) m_reply.push_back(std::uint8_t(offered.size()));
        if (command == 0x21 && index < offered.size()) put(m_reply, 7, offered[index]);
    }

    std::uint8_t readRegister(std::uint8_t at)
    {
        const Bytes& registers = m_memory["registers"];
        if (at == 0x12) return m_memory["edid"].at(registers[0x11]);
        return at == 0x17 && registers[at] && m_memory["grants"][0] ? 0x05 : registers[at];
    }

    void writeRegister(std::uint8_t at, std::uint8_t value)
    {
        Bytes& registers = m_memory["registers"];
        if (at == 0x20 && value & ~registers[at] & 0x20) m_memory["edid"] = factoryEdid(2);
        if (at == 0x0E && value & 0x80) m_writable = true;
        if (at == 0x15) m_writable = false;
        registers[at] = value;
    }

    void writeBlock(std::uint8_t at, View block)
    {
        if (m_memory["drops"][0])
            --m_memory["drops"][0];
        else if (m_writable)
            put(m_memory["edid"], at, block);
    }

    Memory& m_memory;
    Bytes m_reply;
    bool m_writable = false;
};

// A strip of LEDs. Memory: "pattern", "color", "dynamic".
class Lights : public HidInterface {
public:
    explicit Lights(Memory& memory) : m_memory(memory) { m_memory["dynamic"] = {2}; }

    void receive(View report) override
    {
        if (report.size() < 8 || report[0] != 0x75) return;
        if (report[1] == 0x20) m_memory["pattern"] = Bytes(&report[3], &report[7]);
        if (report[1] == 0x30) m_memory["color"] = Bytes(&report[2], &report[5]);
        if (report[1] == 0x10)
            m_reply = report[2] == 4 ? Bytes{0x75, 0x10, m_memory["dynamic"][0]}
                                     : Bytes{0x75, 0x10, 0, 0, 0, 3, 14};
    }

    Bytes reply() override { return m_reply; }

private:
    Memory& m_memory;
    Bytes m_reply;
};

// The UQ195 microphone. Memory: "shield", "pattern" (00 cardioid, 01 omnidirectional).
class MicrophoneControls : public HidInterface {
public:
    explicit MicrophoneControls(Memory& memory) : m_memory(memory)
    {
        m_memory["shield"] = m_memory["pattern"] = {0};
    }

    void receive(View report) override
    {
        if (report.size() != 17 || (report[2] != 0x07 && report[2] != 0x0A)) return;
        Bytes& control = m_memory[report[2] == 0x07 ? "shield" : "pattern"];
        if (report[1] == 0x01) control = {report[3]};
        if (report[1] == 0x81) m_reply = {0, 0x81, report[2], control.at(0)};
    }

    Bytes reply() override { return m_reply; }

private:
    Memory& m_memory;
    Bytes m_reply;
};

} // namespace

std::unique_ptr<HidInterface> makeMicrophoneControls(Memory& memory)
{
    return std::make_unique<MicrophoneControls>(memory);
}

std::unique_ptr<HidInterface> makeHidInterface(const Product& product, Memory& memory)
{
    if (product.model == vc::products::TK690) return std::make_unique<BoxController>(memory);
    if (product.hidProduct()) return std::make_unique<Lights>(memory);
    if (product.extensionUnit && product.can(Capability::supportsEDIDExport))
        return std::make_unique<Receiver>(memory);
    return nullptr;
}

} // namespace fakecam
