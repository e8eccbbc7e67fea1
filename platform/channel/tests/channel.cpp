#include "platform/channel/channel.h"
#include "peers.h"
#include <thread>

using namespace std::chrono_literals;
using vc::Channel;

namespace {

std::byte& first(const Channel& channel)
{
    return channel.bytes()[0];
}

TEST_F(ChannelTest, LivesAsLongAsItsHolders)
{
    EXPECT_FALSE(Channel::join("Local\\Vireocast Virtual Camera"));
    Channel owner = Channel::own("Local\\Vireocast Virtual Camera", 100);
    ASSERT_TRUE(owner);
    EXPECT_FALSE(owner.hasOthers());
    EXPECT_FALSE(Channel::own("Local\\Vireocast Virtual Camera"));
    EXPECT_EQ(errno, EBUSY);
    EXPECT_TRUE(Channel::own("Local/Vireocast Virtual Camera"));
    first(owner) = std::byte(7);

    Channel holder = Channel::join("Local\\Vireocast Virtual Camera");
    ASSERT_EQ(holder.bytes().size(), 100u);
    EXPECT_EQ(first(holder), std::byte(7));
    EXPECT_TRUE(holder.hasOwner() && owner.hasOthers());

    owner.leave();
    EXPECT_FALSE(holder.hasOwner());
    EXPECT_EQ(first(Channel::join("Local\\Vireocast Virtual Camera")), std::byte(7));
    holder.leave();
    EXPECT_FALSE(Channel::join("Local\\Vireocast Virtual Camera"));
    EXPECT_EQ(files(), 0u);
}

TEST_F(ChannelTest, AKilledOwnerIsDetectedAndANewOneStartsClean)
{
    Peer peer([](auto ready) {
        const Channel owner = Channel::own("camera", 16);
        first(owner) = std::byte(7);
        ready(1);
        stay();
    });
    const Channel holder = Channel::join("camera");
    ASSERT_TRUE(holder.hasOwner());
    EXPECT_FALSE(Channel::own("camera"));

    std::thread killer([&] {
        std::this_thread::sleep_for(50ms);
        peer.end(SIGKILL);
    });
    EXPECT_FALSE(holder.wait(holder.signalCount(), 1h)); // only the owner's death ends it
    killer.join();
    EXPECT_FALSE(holder.hasOwner());

    const Channel next = Channel::own("camera", 16);
    ASSERT_TRUE(next);
    EXPECT_EQ(first(next), std::byte(0));
    EXPECT_EQ(first(holder), std::byte(7));
    EXPECT_FALSE(holder.hasOwner()); // the new one owns other memory
}

TEST_F(ChannelTest, NothingIsLeftOfHoldersThatWereKilled)
{
    {
        Peer peer([](auto ready) {
            const Channel one = Channel::own("one", 1 << 20), two = Channel::share("two", 16);
            first(two) = std::byte(7);
            ready(1);
            stay();
        });
        EXPECT_EQ(first(Channel::share("two", 16)), std::byte(7));
    }
    EXPECT_FALSE(Channel::join("one"));
    EXPECT_EQ(first(Channel::share("two", 16)), std::byte(0));
    EXPECT_EQ(files(), 0u);
}

TEST_F(ChannelTest, OneOfEightWinsTheRace)
{
    for (int round = 0; round < 25; ++round) {
        int gate[2];
        ASSERT_EQ(pipe(gate), 0);
        const Channel results = Channel::share("results", 16);
        auto& winners = reinterpret_cast<std::atomic<int>&>(first(results));
        auto& done = *(&winners + 1);
        std::vector<Peer> peers;
        for (int i = 0; i < 8; ++i)
            peers.emplace_back([&](auto ready) {
                char go;
                close(gate[1]);
                ready(1);
                (void)!read(gate[0], &go, 1); // returns for all of them when the test closes its end
                const Channel mine = Channel::own("com.quorvane.SingleInstance");
                winners += bool(mine);
                ++done;
                stay();
            });
        close(gate[1]);
        while (done < 8) std::this_thread::sleep_for(1ms);
        EXPECT_EQ(winners, 1);
        close(gate[0]);
    }
}

TEST_F(ChannelTest, ALockIsFreedWhenItsHolderDies)
{
    const Channel channel = Channel::share("words", 16);
    Peer peer([&](auto ready) {
        Channel::join("words").locked([&] {
            ready(1);
            stay();
        });
    });
    EXPECT_FALSE(channel.locked([] { FAIL(); }));
    peer.end(SIGKILL);
    EXPECT_TRUE(channel.locked([] {}));

    auto& sum = reinterpret_cast<int&>(first(channel));
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            const Channel own = Channel::join("words");
            for (int n = 0; n < 5000; ++n) own.locked([&] { ++reinterpret_cast<int&>(first(own)); });
        });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(sum, 20000);
}

} // namespace
