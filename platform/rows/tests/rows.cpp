#include "platform/rows/rows.h"
#include <atomic>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

using namespace vc;

// Several callers at once, some of them from inside a band: every row exactly once, and what the bands
// wrote can be read without a lock afterwards.
TEST(Rows, EveryRowOnceForManyCallers)
{
    std::vector<std::thread> callers;
    std::atomic<int> wrong{0};
    for (int caller = 0; caller < 6; ++caller)
        callers.emplace_back([&, caller] {
            for (int round = 0; round < 200; ++round) {
                const int height = 1 + (caller * 977 + round * 31) % 300;
                std::vector<int> seen(size_t(height) * 8);
                rows::run(height, 7, [&](int first, int end) {
                    for (int y = first; y < end; ++y)
                        rows::run(8, 3, [&](int from, int to) {
                            for (int x = from; x < to; ++x) ++seen[size_t(y) * 8 + x];
                        });
                });
                for (int count : seen) wrong += count != 1;
            }
        });
    for (auto& caller : callers) caller.join();
    EXPECT_EQ(wrong, 0);
}

TEST(Rows, NothingToDo)
{
    rows::run(0, 16, [](int, int) { FAIL(); });
    rows::run(-5, 16, [](int, int) { FAIL(); });
    std::atomic<int> rowsSeen{0};
    rows::run(3, 0, [&](int first, int end) { rowsSeen += end - first; });
    EXPECT_EQ(rowsSeen, 3);
    EXPECT_GE(rows::threads(), 1);
}
