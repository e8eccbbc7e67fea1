// The extension unit. Memory: "xu11" and so on for the controls, "item3" to "item5", "recording", "edid".
// A stored "xu10" or "xu18" replaces the report that is otherwise made from the surroundings.
#include "firmware.h"
#include <algorithm>
#include <linux/videodev2.h>
#include <numeric>

namespace fakecam {
namespace {

const std::map<unsigned, std::size_t> controlSizes = {{10, 15}, {11, 25}, {12, 31}, {13, 6},   {14, 1},
                                                      {16, 1},  {17, 10}, {18, 3},  {19, 150}, {20, 30},
                                                      {21, 5},  {24, 1},  {26, 17}, {30, 14}};

struct TimingCode {
    int height, rate;
    bool interlaced;
    std::uint8_t general, recorder; // 0: the device does not recognise the signal
};
constexpr TimingCode timingCodes[] = {
    {720, 5000, false, 6, 25},   {720, 6000, false, 8, 23},    {1080, 3000, false, 11, 17},
    {1080, 5000, false, 12, 16}, {1080, 5994, false, 15, 15},  {1080, 6000, false, 16, 14},
    {1080, 6000, true, 14, 0},   {1080, 12000, false, 55, 13}, {1440, 6000, false, 47, 10},
    {2160, 3000, false, 51, 5},  {2160, 6000, false, 54, 2}};

// In the settings control, a write changes only the bytes that one of its three request bytes names.
struct Request {
    std::size_t at;
    std::uint8_t bit;
    std::vector<std::size_t> bytes;
};
const Request requests[] = {{0, 0x01, {1}},     {0, 0x02, {2, 3, 4, 5, 6, 7}},
                            {0, 0x04, {8, 16}}, {0, 0x10, {9}},
                            {15, 0x02, {17}},   {15, 0x04, {17}},
                            {20, 0x01, {21}},   {20, 0x04, {22, 23}},
                            {20, 0x08, {24}}};

template <std::size_t Count>
int indexOf(const int (&values)[Count], int value)
{
    return int(std::ranges::find(values, value) - values) % int(Count);
}

} // namespace

ExtensionUnit::ExtensionUnit(const Product& product, Memory& memory, Surroundings& world)
    : m_recorder(product.model == vc::products::TK208), m_memory(memory), m_world(world)
{
    for (const auto& [selector, size] : controlSizes)
        if (selector != 10 && selector != 18) control(selector).resize(size);
    put(control(12), 14, Bytes{1, 2, 3, 4, 5, 6, 7, 8, 1, 9, 10, 11, 12, 13, 14, 15, 16});
    put(control(20), 14, Bytes{1, 0, 7, 0, 2, 1, 8, 0, 3, 2, 9, 0, 4, 3, 10, 0});
    if (product.model == vc::products::HV644)
        put(control(20), 0, fromHex("302e302e383030302e3330")); // 0.0.8000.30
    control(13) = {0, 10, 10, 2, 0, 10};
    control(11)[23] = 0x10;
    for (const char* item : {"item3", "item4", "item5"}) m_memory[item].resize(17);
    m_memory["item5"][2] = 5;
    m_memory["recording"] = {0};
    if (!m_recorder) return;
    m_memory["edid"] = factoryEdid(1);
    put(control(19), 1, View(m_memory["edid"]).subspan(21, 2)); // the screen size
}

std::size_t ExtensionUnit::size(unsigned selector) const
{
    if (const auto stored = m_memory.find("xu" + std::to_string(selector)); stored != m_memory.end())
        return stored->second.size();
    return controlSizes.contains(selector) ? controlSizes.at(selector) : 0;
}

Bytes ExtensionUnit::read(unsigned selector)
{
    if (!m_memory.contains("xu" + std::to_string(selector))) return selector == 10 ? state() : stream();
    Bytes value = control(selector);
    if (selector == 19 && !m_recorder && m_world.hdr && value.size() >= 30) {
        value[0] = 1;
        put(value, 6, hdrInfoFrame());
    }
    return value;
}

void ExtensionUnit::write(unsigned selector, View data)
{
    const bool complete = controlSizes.contains(selector) && data.size() >= controlSizes.at(selector);
    if (complete && selector == 11) return applySettings(data);
    if (complete && selector == 19 && m_recorder) return applyEdidRequest(data);
    if (complete && selector == 26) return answerItem(data);
    control(selector).assign(data.begin(), data.end());
    if (selector == 21 && data[0] == 1) control(21).assign(data.size(), 0); // the factory reset
}

Bytes ExtensionUnit::state()
{
    Bytes bytes(15);
    for (const TimingCode& row : timingCodes)
        if (m_world.width && row.height == m_world.height && row.rate == m_world.rate &&
            row.interlaced == m_world.interlaced)
            bytes[0] = m_recorder ? row.recorder : row.general;
    bytes[0] |= std::exchange(m_world.longPress, false) << 7 | std::exchange(m_world.shortPress, false) << 6;
    bytes[1] = m_world.streaming << 6;
    bytes[4] = m_world.hdr ? 10 : 8;
    bytes[5] = m_world.hdr;
    bytes[7] = 2; // 48 kHz
    if (!m_recorder) return bytes;
    bytes[8] = m_memory["recording"][0] << 7 | m_world.card << 5 | m_world.cardReady << 4;
    put(bytes, 9, __builtin_bswap32(m_world.cardSpace), 4);
    bytes[13] = 20;
    return bytes;
}

Bytes ExtensionUnit::stream() const
{
    constexpr int formats[] = {V4L2_PIX_FMT_YUYV, V4L2_PIX_FMT_MJPEG, V4L2_PIX_FMT_NV12};
    constexpr int widths[] = {0, -1, 640, 800, 1024, 1280, 1920, 1600, 2560, 3840},
                  rates[] = {0, 5, 10, 15, 20, 24, 30, 40, 60};
    return {m_world.streaming, std::uint8_t(indexOf(formats, int(m_world.streamFormat))),
            std::uint8_t(indexOf(widths, m_world.streamWidth) << 4 | indexOf(rates, m_world.streamRate))};
}

void ExtensionUnit::applySettings(View data)
{
    for (const Request& request : requests)
        if (data[request.at] & request.bit)
            for (const std::size_t at : request.bytes) control(11)[at] = data[at];
    if (m_recorder && data[15] & 0x02) m_memory["recording"] = {data[18] == 1 && m_world.cardReady};
}

void ExtensionUnit::applyEdidRequest(View data)
{
    Bytes& edid = m_memory["edid"];
    if (data[0] & 0x03) {
        put(control(19), 1, data.subspan(1, 20));
        edid = factoryEdid(1);
        if (littleEndian(data, 3, 2)) {
            put(edid, 21, data.subspan(1, 2));
            put(edid, 54, data.subspan(3, 18));
            edid[127] = std::uint8_t(-std::accumulate(&edid[0], &edid[127], 0u));
        }
    }
    if (!(data[0] & 0x04)) return;
    control(19)[21] = data[21];
    put(control(19), 22, edid);
}

// Command 3 queries an item. Commands 4 to 6 store the reply to that query, whose item is in byte 1.
void ExtensionUnit::answerItem(View data)
{
    const std::uint8_t command = data[0], item = data[1];
    Bytes& reply = control(26);
    if (item >= 3 && item <= 5) {
        Bytes& stored = m_memory["item" + std::to_string(item)];
        if (command == item + 1) stored.assign(data.begin(), data.end());
        reply = stored;
        put(reply, 0, Bytes{3, item});
    } else if (command == 5) {
        m_memory["calibration"] = {1, 0x88, 0x13};
    } else {
        reply = m_memory["calibration"];
    }
    reply.resize(data.size());
}

} // namespace fakecam
