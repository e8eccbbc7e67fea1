// The capture chip and the PCI card.
#include "firmware.h"
#include "platform/vendor/chip.h"
#include "platform/vendor/properties.h"
#include <cerrno>

namespace fakecam {
namespace {

using namespace vc::vendor;

constexpr const char* functionNames[] = {
#define FUNCTION(name, width) #name,
#include "platform/vendor/functions.def"
#undef FUNCTION
};

// What one function stores and another returns.
struct Register {
    Function get, set;
    const char* name;
    std::uint8_t initial = 0;
};
constexpr Register registers[] = {
    {AT_Flash_Get_CustomerProprietary, AT_Flash_Set_CustomerProprietary, "customer"},
    {AT_USB_Get_CDC_OnOff, AT_USB_CDC_OnOff, "debug"},
    {AT_Get_USB_decription_Index, AT_Set_USB_decription_Index, "4k144"},
    {AT_USB_Get_Force_Speed, AT_USB_Set_Force_Speed, "speed"},
    {AT_EDID_Flash_Get_Default_table, AT_EDID_Flash_Set_Default_table, "table"},
    {AT_EDID_Get_EDID_mode, AT_EDID_Set_EDID_mode, "splitter", 4},
    {AT_Hdmi_Get_HDCP_Mode, AT_SetHDMI_HDCP_OnOff, "hdcp"},
    {AT_HDR2SDR_Status, AT_HDR2SDR_OnOff, "hdr2sdr"},
    {AT_Get_VRR_follow_mode, AT_Set_VRR_follow_mode, "vrr"},
    {AT_Audio_Get_HdmiDPRX_VolumeGain, AT_Audio_Set_HdmiDPRX_VolumeGain, "hdmigain"},
    {AT_Get_Aux_In_Volume, AT_Set_Aux_In_Volume, "linegain"},
    {AT_Audio_Get_ADC_VolumeGain, AT_Audio_Set_ADC_VolumeGain, "micgain"},
    {AT_Audio_Get_HPOUTgain, AT_Audio_Set_HPOUTgain, "headphonegain"},
    {AT_Audio_Get_UacOut2_MixerSource, AT_Audio_Set_UacOut2_MixerSource, "usbmixer", 7},
    {AT_Audio_Get_I2SOut_MixerSource, AT_Audio_Set_I2SOut_MixerSource, "i2smixer", 1},
    {AT_Audio_Get_DACHP_MixerSource, AT_Audio_Set_DACHP_MixerSource, "headphonemixer", 6},
    {AT_Audio_Get_DACHP_Mute, AT_Audio_Set_DACHP_Mute, "headphonemute"},
    {AT_Audio_CSR_Get_Send_Non_Pcm_Data_On_off, AT_Audio_Send_Non_Pcm_Data, "nonpcm"},
};

Bytes text(std::string_view characters)
{
    return {characters.begin(), characters.end()};
}

// Memory: the registers above, "edid0" to "edid6", "mcu26" and so on, "raw4" (the LED), "raw8" (Dolby off),
// "pin0", "pin2", "description", "version" (the AP version, a text).
class Chip : public Channel {
public:
    Chip(const Product& product, Memory& memory, const Surroundings& world) : m_memory(memory), m_world(world)
    {
        for (const Register& row : registers) m_memory[row.name] = {row.initial};
        m_memory["version"] = text("1.2.0.7"); // new enough for the application to offer the 4K144 mode
        const bool extended = product.can(vc::products::Capability::extendedEdidTableModes);
        for (unsigned table = 0; table < 7; ++table)
            entry("edid", table) = factoryEdid(extended && table % 4 == 0 ? 3 : 2);
        for (unsigned part = 0; part < 4; ++part) entry("mcu", 4 + part) = {std::uint8_t(part + 1)};
    }

    std::string name(unsigned code) const override
    {
        return code < std::size(functionNames) ? functionNames[code] : "?";
    }

    int read(unsigned code, View question, Bytes& answer) override
    {
        for (const Register& row : registers)
            if (row.get == code) return answer = m_memory[row.name], 0;
        const unsigned first = question.empty() ? 0 : question.front(),
                       last = question.empty() ? 0 : question.back();
        switch (code) {
        case AT_Get_System_Info:
            answer = text("3.1.4");
            break;
        case AT_Get_Customer_Ver:
            answer = m_memory["version"];
            break;
        case AT_System_Get_ExternalMCU_cmd:
            answer = entry("mcu", last);
            break;
        case AT_GPIO_Get_Param:
            answer = entry("pin", last);
            break;
        case rtk_sendATCommand:
            answer = entry("raw", first - 1);
            break; // a query follows its command
        case AT_EDID_Flash_Get_table:
            answer = entry("edid", first);
            break;
        case AT_HdmiRX_Get_Cable_Connect:
        case AT_HdmiRX_Get_VideoStable:
            answer = {m_world.width != 0};
            break;
        case AT_HdmiRX_GetRawTimingInfo:
            answer = timing();
            break;
        case AT_System_Get_HDRmetadata_cmd:
            put(answer, 5, m_world.hdr ? hdrInfoFrame() : Bytes());
            break;
        case AT_Audio_Get_HdmiRX_AudioSamplingRate:
            answer = {7};
            break;
        case AT_Audio_Get_HdmiRX_AudioFormat:
            answer = {std::uint8_t(m_world.dolby ? 20 : 1)};
            break;
        default:
            return EINVAL;
        }
        return 0;
    }

    int write(unsigned code, View data) override
    {
        restarting = code == AT_Set_System_Reboot || code == AT_Set_USB_decription_Index;
        for (const Register& row : registers)
            if (row.set == code) return m_memory[row.name].assign(data.begin(), data.end()), 0;
        if (code == AT_System_Send_ExternalMCU_cmd && data.size() == 5)
            entry("mcu", data[3]) = {data[4]};
        else if (code == rtk_sendATCommand && data.size() == 2)
            entry("raw", data[0]) = {data[1]};
        else if (code == AT_EDID_Flash_Set_table && data.size() > 3)
            entry("edid", data[0]).assign(data.begin() + 3, data.end());
        else if (code == burnUSBDesription)
            m_memory["description"].assign(data.begin(), data.end());
        else if (!restarting)
            return EINVAL;
        return 0;
    }

private:
    Bytes& entry(const char* kind, unsigned number) { return m_memory[kind + std::to_string(number)]; }

    Bytes timing() const
    {
        Bytes record{m_world.interlaced};
        put(record, 6, unsigned(m_world.height / (m_world.interlaced ? 2 : 1)), 2);
        put(record, 8, unsigned(m_world.width), 2);
        put(record, 14, unsigned(m_world.rate), 2);
        put(record, 18, m_world.hdr ? 16 : 0, 1);
        put(record, 24, m_world.hdr, 1); // 8 or 10 bits
        return record;
    }

    Memory& m_memory;
    const Surroundings& m_world;
};

constexpr unsigned codeOf(PropertySet set, unsigned id)
{
    return Property{set, id, 0}.code();
}

// Memory: "edid", and what was set by the property's name, such as "LED.8".
class Card : public Channel {
public:
    Card(Memory& memory, const Surroundings& world) : m_memory(memory), m_world(world)
    {
        m_memory["edid"] = factoryEdid(2);
        m_memory["LED.8"] = {0, 0, 255, 4};
        Bytes& versions = m_memory["Device.1041"];
        put(versions, 0, text("2.2.0.9"));
        put(versions, 260, 7, 2);
        put(versions, 262, text("1.4.0"));
        put(versions, 522, 5, 2);
        put(m_memory["Device.1043"], 32, 48000, 4);
    }

    std::string name(unsigned code) const override
    {
        constexpr const char* sets[] = {"Signal", "Device", "InfoFrame", "EDID", "Splitter", "LED"};
        return (code >> 16 < std::size(sets) ? sets[code >> 16] : "?") +
               ("." + std::to_string(code & 0xFFFF));
    }

    int support(unsigned) const override { return PropertySets::Readable | PropertySets::Writable; }

    int read(unsigned code, View question, Bytes& answer) override
    {
        if (question.size() < 8) return EINVAL;
        answer.assign(question.begin(), question.end());
        switch (code) {
        case codeOf(SignalPropertySet, 20):
            answer.clear();
            for (const int value : {m_world.width ? 2 : 0, m_world.rate, m_world.width, m_world.height,
                                    int(!m_world.interlaced)})
                put(answer, answer.size(), unsigned(value), 2);
            break;
        case codeOf(DevicePropertySet, 1051):
            answer = {std::uint8_t(m_world.hdr ? 10 : 8)};
            break;
        case codeOf(InfoFramePropertySet, 3):
            answer = {m_world.hdr};
            break;
        case codeOf(InfoFramePropertySet, 1):
            if (question[0] == 0x82) put(answer, 1, Bytes{2, 13, 0, 0, 0, 0, 0, 16}); // RGB, video code 16
            if (question[0] == 0x87 && m_world.hdr) put(answer, 7, hdrInfoFrame()), answer[1] = 1;
            break;
        case codeOf(EDIDPropertySet, 0):
            put(answer, 2, View(m_memory["edid"]).subspan(question[1] ? 128 : 0, 128));
            break;
        case codeOf(EDIDPropertySet, 3):
            put(answer, 1, offeredDescriptors().at(question[0]));
            break;
        case codeOf(EDIDPropertySet, 4):
            answer = {std::uint8_t(offeredDescriptors().size())};
            break;
        default:
            answer = m_memory[name(code)];
        }
        return 0;
    }

    int write(unsigned code, View data) override
    {
        if (code != codeOf(EDIDPropertySet, 0))
            m_memory[name(code)].assign(data.begin(), data.end());
        else if (data.size() != 136)
            return EINVAL;
        else if (data[0] == 4)
            m_memory["edid"] = factoryEdid(2);
        else
            put(m_memory["edid"], data[1] ? 128 : 0, data.subspan(2, 128));
        return 0;
    }

private:
    Memory& m_memory;
    const Surroundings& m_world;
};

} // namespace

std::unique_ptr<Channel> makeChip(const Product& product, Memory& memory, const Surroundings& world)
{
    return std::make_unique<Chip>(product, memory, world);
}

std::unique_ptr<Channel> makeCard(Memory& memory, const Surroundings& world)
{
    return std::make_unique<Card>(memory, world);
}

} // namespace fakecam
