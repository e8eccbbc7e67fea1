// From the feeder library to the host's reader, without a sound server.
#include "apo/qrnvirtualmicapo/feed.h"
#include "helpers/Relaybrook/Relaybrook.h"
#include "platform/devices/soundcapture.h"
#include <gmock/gmock.h>
#include <numeric>
#include <random>

using namespace vc::microphone;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

Block blockOf(int value)
{
    Block block;
    block.fill(std::int16_t(value));
    return block;
}

struct Feeder {
    explicit Feeder(int id) : handle(CreateCopyAudioLibInstance(id, L"Mikrofön"), DestroyCopyAudioLibInstance)
    {
    }
    bool copy(const void* data, int length) const { return CopyAudioData(handle.get(), data, 0, length); }
    bool copy(int value) const { return copy(blockOf(value).data(), sizeof(Block)); }
    std::shared_ptr<void> handle;
};

class MicrophoneRing : public testing::Test {
protected:
    MicrophoneRing() { reader->start(); }

    // The first sample of each waiting block.
    std::vector<int> drain()
    {
        std::vector<int> values;
        for (Block block; reader->read(block);) values.push_back(block[0]);
        return values;
    }

    std::optional<RingReader> reader{"Mikrofön"};
};

TEST_F(MicrophoneRing, PiecesOfAnySizeArriveAsWholeBlocks)
{
    std::vector<std::int16_t> samples(5 * Block().size());
    std::iota(samples.begin(), samples.end(), 0);
    const Feeder feeder(1);
    const auto* bytes = reinterpret_cast<const char*>(samples.data());
    for (const int length : {960, 960, 1920, 4000, 1, 1759}) {
        EXPECT_TRUE(feeder.copy(bytes, length));
        bytes += length;
    }
    std::vector<std::int16_t> received;
    for (Block block; reader->read(block);) received.insert(received.end(), block.begin(), block.end());
    EXPECT_EQ(received, samples);

    EXPECT_FALSE(feeder.copy(nullptr, 4) || feeder.copy(samples.data(), -4) || Feeder(0).copy(1));
}

TEST_F(MicrophoneRing, DropsBlocksThatNobodyTakes)
{
    const Feeder feeder(1);
    for (int value = 0; value < 100; ++value) feeder.copy(value);
    const std::vector<int> kept = drain();
    ASSERT_EQ(kept.size(), Ring::slotCount);
    EXPECT_EQ(kept.front(), 0);

    feeder.copy(1);
    reader->stop();
    feeder.copy(2);
    reader->start();
    feeder.copy(3);
    EXPECT_THAT(drain(), ElementsAre(3));
}

TEST_F(MicrophoneRing, TheNewestFeederIsHeardAlsoByANewHost)
{
    const Feeder first(1);
    std::optional<Feeder> second(2);
    first.copy(1);
    second->copy(2);
    second.reset();
    first.copy(3);
    EXPECT_THAT(drain(), ElementsAre(2, 3));

    reader.reset();
    EXPECT_FALSE(first.copy(4));
    reader.emplace("Mikrofön").start();
    first.copy(5);
    EXPECT_THAT(drain(), ElementsAre(5));
}

TEST_F(MicrophoneRing, SurvivesGarbageInEveryField)
{
    const vc::Channel intruder = vc::Channel::join(ringName("Mikrofön"));
    auto* const fields = reinterpret_cast<std::uint32_t*>(intruder.bytes().data());
    constexpr int fieldCount = sizeof(ApoAudioRingHeader) / 4;
    std::mt19937 random(1);
    for (int round = 0; round < 600; ++round) {
        const std::uint32_t values[] = {0, 1, 0x7fffffff, 0x80000000, 0xfffffffe, std::uint32_t(random())};
        {
            const Feeder feeder(1);
            fields[round % fieldCount] = values[round / fieldCount % std::size(values)];
            if (round >= 300) std::generate_n(fields, fieldCount, std::ref(random));
            for (int block = 0; block < 20; ++block) feeder.copy(7);
            ASSERT_LE(drain().size(), Ring::slotCount);
        }
        // The next recording works again, also while the counter wraps around.
        const Feeder feeder(2);
        reader->start();
        for (const int value : {1, 2, 3}) feeder.copy(value);
        ASSERT_THAT(drain(), ElementsAre(1, 2, 3)) << "round " << round;
    }
}

TEST(MicrophoneRingSize, AChannelThatIsTooSmallIsNotWritten)
{
    const vc::Channel small = vc::Channel::own(ringName("Mikrofön"), sizeof(ApoAudioRingHeader));
    std::ranges::fill(small.bytes(), std::byte{1});
    EXPECT_FALSE(Feeder(1).copy(1));
}

TEST(MicrophoneFeed, GathersAReserveAtTheStartAndAfterAGap)
{
    Feed feed("Mikrofön");
    feed.setOpen(true);
    const Feeder feeder(1);
    const auto read = [&](int frames) {
        std::vector<std::int16_t> samples(std::size_t(frames * channels), -1);
        feed.read(samples);
        return std::vector<int>{samples.front(), samples.back()};
    };
    feeder.copy(9); // dropped, because nobody reads yet
    for (int start = 0; start < 2; ++start) {
        for (int value = 1; value <= 4; ++value) {
            EXPECT_THAT(read(256), ElementsAre(0, 0));
            feeder.copy(value);
        }
        EXPECT_THAT(read(1024), ElementsAre(1, 3));
        EXPECT_THAT(read(656), ElementsAre(3, 4));
        EXPECT_THAT(read(480), ElementsAre(4, 0));
    }
    feed.setOpen(false);
    EXPECT_FALSE(hasConsumer("Mikrofön"));
}

// Microphones on PipeWire deliver a whole fragment at once, so that two or three blocks arrive together.
TEST(MicrophoneFeed, HasNoGapWhenABurstIsLate)
{
    constexpr int burstFrames = vc::devices::SoundCapture::fragment.count(), readFrames = 256, loud = 9000;
    for (int phase = 0; phase < blockFrames; phase += 32) {
        Feed feed("Mikrofön");
        feed.setOpen(true);
        const Feeder feeder(1);
        int copied = 0, gaps = 0;
        bool isPlaying = false;
        for (int reading = 0; reading < 100; ++reading) {
            const int late = reading / 4 % 4 == 3 ? 2 * readFrames : 0;
            const int delivered = (reading * readFrames - late) / burstFrames * burstFrames + phase;
            for (; copied < delivered / blockFrames; ++copied) feeder.copy(loud);
            std::vector<std::int16_t> samples(std::size_t(readFrames * channels));
            feed.read(samples);
            gaps += isPlaying && samples.back() != loud;
            isPlaying |= samples.back() == loud;
        }
        EXPECT_TRUE(isPlaying && !gaps) << "phase " << phase;
    }
}

// The seconds at which blocks are dropped while this many surplus blocks wait.
std::vector<int> dropTimes(int surplus, const Block& block)
{
    Backlog backlog;
    std::vector<int> seconds;
    for (int number = 0; number < 6000; ++number) {
        const int jitter = number % 3 * blockFrames;
        if (backlog.drops(block))
            seconds.push_back(number / 100);
        else
            backlog.observe(blockFrames,
                            Backlog::reserveFrames + (surplus - int(seconds.size())) * blockFrames + jitter);
    }
    return seconds;
}

TEST(MicrophoneBacklog, IsDroppedInAPauseOrAfterALongTime)
{
    EXPECT_THAT(dropTimes(0, blockOf(0)), IsEmpty());
    EXPECT_THAT(dropTimes(1, blockOf(-8000)), IsEmpty());
    EXPECT_THAT(dropTimes(3, blockOf(20)), ElementsAre(3, 3, 3));
    EXPECT_THAT(dropTimes(3, blockOf(-8000)), ElementsAre(30, 30, 30));
    EXPECT_EQ(dropTimes(40, blockOf(-8000)), std::vector(40, 3)); // the audio is out of sync
}

TEST(MicrophoneBacklog, IsKeptWhenAGapHasUsedItUp)
{
    Backlog backlog;
    for (int number = 0; number < 300; ++number)
        backlog.observe(blockFrames, Backlog::reserveFrames + 2 * blockFrames);
    backlog.observe(blockFrames, Backlog::reserveFrames + blockFrames);
    EXPECT_TRUE(backlog.drops(blockOf(0)));
    EXPECT_FALSE(backlog.drops(blockOf(0)));
}

TEST(MicrophoneBacklog, GrowsInAPauseWhenTooLittleWaits)
{
    Backlog backlog;
    backlog.observe(blockFrames, blockFrames);
    EXPECT_FALSE(backlog.repeats(blockOf(0)));
    backlog.observe(blockFrames, 0);
    backlog.observe(blockFrames, blockFrames);
    EXPECT_FALSE(backlog.repeats(blockOf(-8000)));
    EXPECT_TRUE(backlog.repeats(blockOf(20)));
    EXPECT_FALSE(backlog.repeats(blockOf(20)));
}

} // namespace
