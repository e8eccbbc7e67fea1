#include "firmware.h"
#include <algorithm>
#include <cstdio>
#include <numeric>

namespace fakecam {
namespace {

constexpr const char* descriptor1080p60 = "023a801871382d40582c450040846300001e";

void seal(Bytes& bytes, std::size_t from, std::size_t checksum)
{
    bytes[checksum] = std::uint8_t(-std::accumulate(&bytes[from], &bytes[checksum], 0u));
}

} // namespace

int Transcript::exchange(const std::string& label, View bytes)
{
    while (bytes.size() > 1 && !bytes.back()) bytes = bytes.first(bytes.size() - 1);
    const bool fails = m_faults > 0 && m_beforeFault-- <= 0;
    m_faults -= fails;
    note(label + (bytes.empty() ? "" : ": " + toHex(bytes, " ")) + (fails ? " FAILED" : ""));
    return fails ? m_error : 0;
}

void Transcript::note(const std::string& line)
{
    m_lines.push_back(line);
    // Only the newest lines are kept; they must fit into one reply.
    for (m_size += line.size() + 1; m_size > 100000; m_lines.pop_front())
        m_size -= m_lines.front().size() + 1;
}

std::string Transcript::take()
{
    std::string text;
    for (const std::string& line : m_lines) text += (text.empty() ? "" : "\n") + line;
    m_lines.clear();
    m_size = 0;
    return text;
}

void Transcript::fail(int after, int count, int error)
{
    m_beforeFault = after;
    m_faults = count;
    m_error = error;
}

Bytes factoryEdid(int blocks)
{
    Bytes edid = fromHex("00ffffffffffff0046d2010001000000011e010380a05a780eee91a3544c99260f5054200000");
    edid.resize(54, 1); // no standard timings
    put(edid, 54, fromHex(descriptor1080p60));
    put(edid, 72, fromHex("011d007251d01e206e28550040846300001e"));
    put(edid, 90, fromHex("000000fc0053696d756c617465640a202020"));  // the name
    put(edid, 108, fromHex("000000fd0018f00fff3c000a202020202020")); // range limits
    edid.resize(128 * std::size_t(blocks));
    edid[126] = std::uint8_t(blocks - 1);
    if (blocks > 1) {
        put(edid, 128, fromHex("02030b8043100401e200ca"));
        put(edid, 139, fromHex("011d00bc52d01e20b828554040846300001e"));
        put(edid, 157, fromHex("011d00e457d01e20e028554040846300001e"));
    }
    if (blocks > 2) {
        put(edid, 256, fromHex("7012790300030028"));
        put(edid, 264, fromHex("013a00047f07170157802b0037042c0003800400")); // 1920x1080 at 60 Hz
        put(edid, 284, fromHex("6ec20004ff099f002f801f009f05540002000400")); // 2560x1440 at 120 Hz
        seal(edid, 257, 382);
    }
    for (std::size_t at = 0; at < edid.size(); at += 128) seal(edid, at, at + 127);
    return edid;
}

std::vector<Bytes> offeredDescriptors()
{
    return {fromHex(descriptor1080p60), fromHex("565e00a0a0a029503020350055502100001a"),
            fromHex("02740030f2705a80b0588a0020c23100001e"), fromHex("08e80030f2705a80b0588a0020c23100001e")};
}

Bytes hdrInfoFrame()
{
    Bytes bytes;
    // BT.2020 red, green and blue, D65, 1000 and 0.005 nits, MaxCLL and MaxFALL.
    for (const unsigned value : {35400, 14600, 8500, 39850, 6550, 2300, 15635, 16450, 1000, 50, 900, 400})
        put(bytes, bytes.size(), value, 2);
    return bytes;
}

std::string toHex(View bytes, const char* separator)
{
    std::string text;
    for (const std::uint8_t byte : bytes) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", byte);
        text.append(text.empty() ? "" : separator).append(digits);
    }
    return text;
}

Bytes fromHex(const std::string& text)
{
    Bytes bytes;
    for (std::size_t i = 0; i + 1 < text.size(); i += 2)
        bytes.push_back(std::uint8_t(std::stoul(text.substr(i, 2), nullptr, 16)));
    return bytes;
}

void put(Bytes& bytes, std::size_t at, View part)
{
    bytes.resize(std::max(bytes.size(), at + part.size()));
    std::ranges::copy(part, bytes.begin() + std::ptrdiff_t(at));
}

void put(Bytes& bytes, std::size_t at, std::uint32_t number, std::size_t count)
{
    put(bytes, at, vc::link::toLittleEndian(number, count));
}

} // namespace fakecam
