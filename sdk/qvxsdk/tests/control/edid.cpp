// The EDID rules, on well-formed images and on mutated ones. Run it under AddressSanitizer.
#include "qvxsdk/Device/Controller/Edid.h"
#include <gtest/gtest.h>
#include <random>

using namespace QVXSDK::Device::Controller::Edid;
using Bytes = std::vector<std::uint8_t>;

namespace {

// Timings in slot 0 and in the CTA block, the monitor's name in slot 1, and two DisplayID timings.
Bytes sample()
{
    Bytes edid(extendedSize);
    for (const std::size_t at : {54, 132, 150})
        std::ranges::copy(RTKDetailedTimings[0].descriptor, &edid[at]);
    edid[75] = 0xFC;
    edid[130] = 4;
    edid[261] = 3;
    edid[263] = 40;
    for (const std::size_t at : {264, 284}) std::ranges::copy(RTKDisplayIDTimings[8].descriptor, &edid[at]);
    return edid;
}

} // namespace

TEST(Edid, EveryDescriptorGivesItsOwnTiming)
{
    for (const Table table : {XUDetailedTimings, TK690DetailedTimings.subspan(1), RTKDetailedTimings,
                              TK439or417DExtraDetailedTimings})
        for (const auto& row : table) EXPECT_EQ(parseDetailedTiming(row.descriptor), row.timing);
    for (const auto& row : RTKDisplayIDTimings) EXPECT_EQ(parseDisplayIDTiming(row.descriptor), row.timing);
    EXPECT_EQ(parseDetailedTiming(TK690DetailedTimings[0].descriptor), timing(1280, 800, 59));
}

TEST(Edid, NewTimingsSpareTheMonitorsName)
{
    Bytes edid = sample();
    const std::vector wanted{timing(3840, 2160, 60), timing(2560, 1440, 144), timing(1920, 1080, 240)};
    EXPECT_FALSE(replaceTimings(edid, std::span(wanted).first(2), RTKDetailedTimings));
    ASSERT_TRUE(replaceTimings(edid, wanted, RTKDetailedTimings));
    EXPECT_EQ(edid[75], 0xFC);
    EXPECT_EQ(timingSlots(edid), (std::vector<std::size_t>{54, 132, 150}));
    EXPECT_EQ(parseDetailedTiming(View(edid).subspan(150)), wanted[2]);

    for (const auto& [offset, slots] : {std::pair(3, 2u), {4, 4u}, {91, 4u}, {92, 2u}}) {
        edid[130] = std::uint8_t(offset);
        EXPECT_EQ(fixedSlots(edid).size(), slots) << offset;
    }
}

TEST(Edid, FindsTheVariableRefreshBlockUpToTheLastByte)
{
    Bytes bytes{0, 0x68, 0x1A, 0, 0, 1, 1, 0x30, 0xF0, 0};
    EXPECT_TRUE(hasVRRDataBlock(bytes));
    EXPECT_FALSE(hasVRRDataBlock(View(bytes).first(9)));
    bytes[8] = 0x90;
    EXPECT_FALSE(hasVRRDataBlock(bytes));
}

TEST(Edid, MutatedImagesStayWithinBounds)
{
    std::mt19937 random(1);
    for (int round = 0; round < 100000; ++round) {
        Bytes mutated = sample();
        for (auto count = random() % 200; count--;) mutated[random() % extendedSize] = std::uint8_t(random());
        for (const std::size_t at : {130, 263})
            if (random() % 2) mutated[at] = std::uint8_t(random());
        const std::size_t sizes[] = {blockSize, standardSize, extendedSize, extendedSize,
                                     random() % extendedSize};
        Bytes edid(mutated.begin(),
                   mutated.begin() + std::ptrdiff_t(sizes[random() % 5])); // without spare capacity

        const std::vector slots = timingSlots(edid);
        for (const auto& places : {slots, fixedSlots(edid)})
            for (const std::size_t at :
                 places) // in the base block, or between the CTA header and its checksum
                ASSERT_TRUE(at == 54 || at == 72 || (at >= 132 && at + descriptorSize <= 255)) << round;
        ASSERT_TRUE(
            replaceTimings(edid, std::vector(slots.size(), timing(3840, 2160, 60)), RTKDetailedTimings));
        setScreenSize(edid, 1, 1);
        if (preferDisplayIDTiming(edid, &RTKDisplayIDTimings[random() % RTKDisplayIDTimings.size()])) {
            ASSERT_FALSE(preferredDisplayIDTimings(edid).empty()) << round;
        }
        QVXSDK::Graph::HDR::QvxHDRMetadata metadata;
        parseHDRMetadata(edid, metadata);
        hasVRRDataBlock(edid);
        hasHeader(edid);
        fixDisplayIDChecksum(edid);
        fixEDIDChecksums(edid);
        ASSERT_TRUE(validateEDIDChecksums(edid));
    }
}
