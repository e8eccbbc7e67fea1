#include "platform/channel/stream.h"
#include "peers.h"
#include <cstring>
#include <thread>

using namespace std::chrono_literals;
using vc::Channel, vc::SharedMemoryPayload, vc::SharedMemoryReader, vc::SharedMemoryWriter;
using Result = SharedMemoryReader::Result;

namespace {

constexpr int width = 320, height = 180;

vc::SharedMemoryVideoHeader picture()
{
    return {.width = width, .height = height, .frameInterval = 166666, .capacity = width * height * 4};
}

std::vector<std::byte> plain(int colour)
{
    return {width * height * 4, std::byte(colour)};
}

bool oneColour(const std::vector<std::byte>& bytes)
{
    return !bytes.empty() && std::memcmp(bytes.data(), bytes.data() + 1, bytes.size() - 1) == 0;
}

// A process that publishes single-colour frames as fast as it can.
Peer writer(std::chrono::microseconds pause = 0us)
{
    return Peer([=](auto ready) {
        SharedMemoryWriter writer;
        writer.open("camera", picture());
        ready(1);
        for (uint64_t n = 1;; n += writer.publish(int64_t(n), int64_t(n) + 1, plain(int(n % 251)))) {
            if (pause > 0us) std::this_thread::sleep_for(pause);
        }
    });
}

TEST_F(ChannelTest, NoFrameIsTorn)
{
    Peer peer = writer();
    std::atomic<int> whole = 0, torn = 0;
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i)
        readers.emplace_back([&, i] {
            SharedMemoryReader reader;
            SharedMemoryPayload got;
            ASSERT_TRUE(reader.open("camera"));
            uint64_t before = 0;
            while (whole + torn < 10000 && reader.read(got, 10s) == Result::Payload) {
                const bool fits = oneColour(got.bytes) && got.bytes[0] == std::byte(got.start % 251) &&
                                  got.stop == got.start + 1 && got.number > before;
                ++(fits ? whole : torn);
                before = got.number;
                if (i == 0) std::this_thread::sleep_for(1ms); // one that is always late
            }
        });
    for (auto& reader : readers) reader.join();
    EXPECT_GE(whole, 10000);
    EXPECT_EQ(torn, 0);
}

TEST_F(ChannelTest, TheLastFrameOutlivesAKilledWriter)
{
    Peer peer = writer(1ms);
    SharedMemoryReader reader;
    SharedMemoryPayload got, last;
    ASSERT_TRUE(reader.open("camera"));
    ASSERT_EQ(reader.video()->width, width);
    for (int i = 0; i < 20; ++i) ASSERT_EQ(reader.read(got, 10s), Result::Payload);
    peer.end(SIGKILL);
    while (reader.read(got, 10s) == Result::Payload) {
    }
    EXPECT_EQ(reader.read(got, 10s), Result::Closed);

    SharedMemoryWriter next;
    ASSERT_TRUE(next.open("camera", picture()));
    EXPECT_FALSE(next.publish(0, 0, plain(1))); // the reader still looks at the old memory
    ASSERT_TRUE(reader.last(last));
    EXPECT_EQ(last.number, got.number);
    EXPECT_TRUE(oneColour(last.bytes));

    ASSERT_TRUE(reader.open("camera"));
    EXPECT_FALSE(reader.last(last));
    EXPECT_EQ(reader.read(last, 1ms), Result::Nothing);
    ASSERT_TRUE(next.publish(5, 6, plain(9)));
    ASSERT_EQ(reader.read(last, 10s), Result::Payload);
    EXPECT_EQ(last.bytes, plain(9));
}

TEST_F(ChannelTest, TheWriterNeverBlocks)
{
    SharedMemoryWriter writer;
    ASSERT_TRUE(writer.open("camera", picture()));
    EXPECT_FALSE(writer.publish(0, 0, plain(1)));
    Peer reader([](auto ready) {
        SharedMemoryReader reader;
        ready(reader.open("camera"));
        SharedMemoryPayload got;
        for (;;) reader.read(got, 1s);
    });
    ASSERT_TRUE(reader.answer());
    EXPECT_TRUE(writer.publish(0, 0, plain(1)));
    kill(reader.id(), SIGSTOP);
    for (int i = 0; i < 100; ++i) EXPECT_TRUE(writer.publish(0, 0, plain(1)));
    reader.end(SIGKILL);
    EXPECT_FALSE(writer.publish(0, 0, plain(1)));
}

TEST_F(ChannelTest, AudioArrivesInOrder)
{
    SharedMemoryWriter writer;
    vc::SharedMemoryAudioHeader header;
    header.format = {.channels = 2, .sampleRate = 48000, .blockAlign = 4, .bitsPerSample = 16};
    header.capacity = 1920;
    ASSERT_TRUE(writer.open("sound", header));
    SharedMemoryReader reader;
    ASSERT_TRUE(reader.open("sound"));
    ASSERT_TRUE(reader.audio() && !reader.video());
    EXPECT_EQ(reader.audio()->format.sampleRate, 48000u);

    const std::vector<std::byte> block(1000);
    SharedMemoryPayload got;
    const auto publish = [&](int count) {
        while (count-- > 0) EXPECT_TRUE(writer.publish(0, 0, block));
    };
    const auto numbers = [&] {
        std::vector<uint64_t> all;
        while (reader.read(got, 0ms) == Result::Payload) all.push_back(got.number);
        return all;
    };
    publish(3);
    EXPECT_EQ(numbers(), (std::vector<uint64_t>{1, 2, 3}));
    publish(40); // too many to be kept: the newest, without a gap
    const auto late = numbers();
    ASSERT_EQ(late.size(), 15u);
    EXPECT_EQ(late.front(), 29u);
    EXPECT_EQ(late.back(), 43u);
    EXPECT_FALSE(writer.publish(0, 0, std::vector<std::byte>(1921)));
}

TEST_F(ChannelTest, LengthsFromOutsideAreChecked)
{
    SharedMemoryWriter writer;
    SharedMemoryPayload got;
    ASSERT_TRUE(writer.open("camera", picture()));
    const Channel forger = Channel::join("camera");
    const auto forge = [&](size_t at, auto value) {
        std::memcpy(forger.bytes().data() + at, &value, sizeof value);
    };

    SharedMemoryReader reader;
    ASSERT_TRUE(reader.open("camera"));
    writer.publish(0, 0, plain(1));
    const size_t slot = 64 + size_t(width * height * 4); // payload 1 lies in the second one
    forge(128 + slot + 24, uint64_t(1) << 40);           // its length
    EXPECT_EQ(reader.read(got, 1ms), Result::Nothing);

    for (const uint32_t capacity : {0x7fffffffu, 0xffffffffu, uint32_t(width * height * 4 + 64)}) {
        forge(28, capacity);
        EXPECT_FALSE(SharedMemoryReader().open("camera")) << capacity;
    }
    forge(28, uint32_t(width * height * 4));
    EXPECT_TRUE(SharedMemoryReader().open("camera"));
    for (const uint32_t slots : {0u, 4u, 0xffffffffu}) {
        forge(64 + 8, slots);
        EXPECT_FALSE(SharedMemoryReader().open("camera")) << slots;
    }
}

} // namespace
