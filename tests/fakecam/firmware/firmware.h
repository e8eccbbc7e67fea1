// The firmware of the maker's devices, simulated at the level of bytes. It knows the protocols from the
// device's side and shares no decoding with the SDK. Only the server's thread uses it.
#pragma once
#include "platform/link/link.h"
#include "platform/products/products.h"
#include <deque>
#include <map>
#include <utility>

namespace fakecam {

using vc::link::Buffer;
using vc::link::Bytes;
using vc::link::littleEndian;
using vc::link::View;
using vc::products::Product;

// What a device stores, by name. `camera value PORT NAME [HEX]` reads and replaces an entry.
using Memory = std::map<std::string, Bytes>;

// The exchanges of one physical device, and the faults that a test has ordered for the next ones.
class Transcript {
public:
    // Records "LABEL: 01 02", without trailing zeros. Returns 0, or the errno that the exchange fails with.
    int exchange(const std::string& label, View bytes = {});
    void note(const std::string& line);
    std::string take();

    void fail(int after, int count, int error);

private:
    std::deque<std::string> m_lines;
    std::size_t m_size = 0;
    int m_beforeFault = 0, m_faults = 0, m_error = 0;
};

// What the world does to a device.
struct Surroundings {
    int width = 1920, height = 1080, rate = 6000; // of the HDMI input; width 0 is no signal
    bool interlaced = false, hdr = false, dolby = false;
    bool shortPress = false, longPress = false; // until the device has reported it
    bool card = false, cardReady = false;
    std::uint32_t cardSpace = 0;
    bool streaming = false; // a program captures its video
    int streamWidth = 0, streamRate = 0;
    std::uint32_t streamFormat = 0;
};

// The functions below return 0 or an errno.

class ExtensionUnit {
public:
    ExtensionUnit(const Product& product, Memory& memory, Surroundings& world);
    std::size_t size(unsigned selector) const; // 0: no such control
    Bytes read(unsigned selector);
    void write(unsigned selector, View data);

private:
    Bytes& control(unsigned selector) { return m_memory["xu" + std::to_string(selector)]; }
    Bytes state();
    Bytes stream() const;
    void applySettings(View data);
    void applyEdidRequest(View data);
    void answerItem(View data);

    const bool m_recorder;
    Memory& m_memory;
    Surroundings& m_world;
};

// A HID interface. Byte 0 of a report is its id.
class HidInterface {
public:
    virtual ~HidInterface() = default;
    virtual void receive(View report) = 0;
    virtual Bytes reply() = 0;
};
std::unique_ptr<HidInterface> makeHidInterface(const Product& product, Memory& memory); // null without one
std::unique_ptr<HidInterface> makeMicrophoneControls(Memory& memory);

// A private channel of the driver: the capture chip or the property sets.
class Channel {
public:
    virtual ~Channel() = default;
    virtual std::string name(unsigned code) const = 0;
    virtual int support(unsigned) const { return 0; }
    virtual int read(unsigned code, View question, Bytes& answer) = 0;
    virtual int write(unsigned code, View data) = 0;
    bool restarting = false; // the last write makes the device leave the bus
};
std::unique_ptr<Channel> makeChip(const Product& product, Memory& memory, const Surroundings& world);
std::unique_ptr<Channel> makeCard(Memory& memory, const Surroundings& world);

// A valid EDID of one to three blocks. Its timings: 1920x1080 at 60 Hz, then 1280x720 at 60, 50 and 30 Hz.
Bytes factoryEdid(int blocks);
std::vector<Bytes> offeredDescriptors(); // 1920x1080 at 60, 2560x1440 at 60, 3840x2160 at 30 and 60
Bytes hdrInfoFrame();                    // the 24 bytes of static metadata

std::string toHex(View bytes, const char* separator = "");
Bytes fromHex(const std::string& text);
void put(Bytes& bytes, std::size_t at, View part); // grows `bytes` as needed
void put(Bytes& bytes, std::size_t at, std::uint32_t number, std::size_t count);

} // namespace fakecam
