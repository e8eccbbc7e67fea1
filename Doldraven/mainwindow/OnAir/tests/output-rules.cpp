#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include <gtest/gtest.h>

namespace {

TEST(OutputRules, JudgesFreeSpaceByRecordingTime)
{
    const struct {
        double freeMb;
        int bitrate;
        StorageState::Level level;
        int seconds;
    } cases[] = {
        {-1, 8192, StorageState::Missing, 0},
        {199.9, 8192, StorageState::Full, 0},
        {200, 8192, StorageState::Low, 200},
        {900.9, 8192, StorageState::Low, 900},
        {901, 8192, StorageState::Enough, 901},
        {300, 0, StorageState::Enough, 0},
        {4'000'000, 8192, StorageState::Enough, 4'000'000},
        {1e9, 64, StorageState::Enough, std::numeric_limits<int>::max()},
    };
    for (const auto& c : cases) {
        const StorageState state = judgeStorage(c.freeMb, c.bitrate);
        EXPECT_EQ(state.level, c.level) << c.freeMb;
        EXPECT_EQ(state.remainingSeconds, c.seconds) << c.freeMb;
    }
}

TEST(OutputRules, RatesAStreamByItsShareOfTheBitrate)
{
    const std::pair<double, StreamQuality> cases[] = {{4800, StreamQuality::Good},
                                                      {4799, StreamQuality::Weak},
                                                      {3000, StreamQuality::Weak},
                                                      {2999, StreamQuality::Failing}};
    for (const auto& [rate, quality] : cases)
        EXPECT_EQ(streamQuality({.nBitrate = 6000, .dCurrentRate = rate}), quality) << rate;
}

TEST(OutputRules, NamesFilesAndServers)
{
    const QString path = timestampedPath("/a.b", {{2024, 1, 2}, {15, 4, 5, 6}}, "png");
    EXPECT_EQ(makeVerticalFilePath(path).toStdString(), "/a.b/20240102_150405_006_vertical.png");

    const std::pair<const char*, const char*> urls[] = {{"rtmp://host", "rtmp://host/"},
                                                        {"rtmps://host", "rtmps://host/"},
                                                        {"host", "host/"},
                                                        {"rtmp://host/app", "rtmp://host/app"},
                                                        {"", ""}};
    for (const auto& [stored, used] : urls) EXPECT_EQ(normalizedServerUrl(stored).toStdString(), used);
}

} // namespace

TEST(OutputRules, TheLightsShowAProblemBeforeTheActivity)
{
    using enum StorageState::Level;
    using enum StreamLink;
    const struct {
        bool recording;
        StreamLink stream;
        StorageState::Level disk;
        DeviceRecordStatus card;
        int cardSeconds;
        Lights lights;
    } cases[] = {
        {false, None, Enough, {}, 901, {2, 1}},
        {true, None, Enough, {}, 901, {3, 8}},
        {false, Up, Enough, {}, 901, {4, 9}},
        {true, Up, Enough, {}, 901, {4, 10}},
        {true, Up, Enough, {}, 900, {10, 4}},
        {true, None, Low, {.bIsSdCardFail = true}, 901, {10, 0}},
        {false, None, Enough, {.bIsSdCardSpaceEnough = false}, 59, {2, 0}},
        {false, Up, Full, {}, 901, {9, 0}},
        {true, Interrupted, Enough, {}, 901, {9, 0}},
    };
    for (const auto& row : cases)
        EXPECT_EQ(lightsFor(row.recording, row.stream, row.disk, judgeCards(row.card, {row.cardSeconds})),
                  row.lights)
            << "row " << &row - cases;
}
