#include "platform/rows/rows.h"
#include <atomic>
#include <gtest/gtest.h>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

using namespace vc;
using namespace std::chrono_literals;

// Several callers at once, some of them from inside a band: every row exactly once, and what the bands
// wrote can be read without a lock afterwards. The bands take so long that other threads help.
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
                    std::this_thread::sleep_for(50us);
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

TEST(Rows, LongWorkIsShared)
{
    if (rows::threads() == 1) GTEST_SKIP() << "one processor";
    std::mutex lock;
    std::set<std::thread::id> workers;
    rows::run(200, 1, [&](int, int) {
        std::this_thread::sleep_for(1ms);
        const std::lock_guard guard(lock);
        workers.insert(std::this_thread::get_id());
    });
    EXPECT_GT(workers.size(), 1U);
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
