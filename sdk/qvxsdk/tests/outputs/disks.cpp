// Recordings to a disk that is slow, blocks, fails, or limits the size of a file.
#include "fixture.h"
#include "platform/paths/paths.h"
#include "tests/harness/slowdisk.h"
#include <csignal>
#include <fstream>
#include <future>
#include <sys/resource.h>

using namespace tests;

namespace {

class Disks : public Outputs {
protected:
    std::uint64_t encodedFrames(int encoderId)
    {
        Encoder::QvxEncoderStats stats;
        EXPECT_EQ(graph.getEncoderStats(encoderId, stats), SUCCESS);
        return stats.mFrameCount;
    }

    // Whether no file on the disk is open, so that it can be ejected.
    bool isUnused() const
    {
        const std::string disk = folder / "";
        std::error_code closed;
        const auto isOnDisk = [&](const auto& file) {
            return std::filesystem::read_symlink(file, closed).string().starts_with(disk);
        };
        return std::ranges::none_of(std::filesystem::directory_iterator("/proc/self/fd"), isOnDisk);
    }

    const vc::harness::SlowDisk disk{folder.path()};
};

// An MP3 packet of 24 ms; a file of them is their concatenation.
GstPtr<GstSample> packet(int number)
{
    const GstPtr<GstCaps> caps(gst_caps_from_string("audio/mpeg, mpegversion=1, layer=3"));
    const GstPtr<GstBuffer> buffer(gst_buffer_new_allocate(nullptr, 4, nullptr));
    gst_buffer_fill(buffer.get(), 0, &number, sizeof number);
    GST_BUFFER_DURATION(buffer.get()) = 24 * GST_MSECOND;
    return GstPtr<GstSample>(gst_sample_new(buffer.get(), caps.get(), nullptr, nullptr));
}

std::vector<int> packetsIn(const std::filesystem::path& path)
{
    const std::string bytes = vc::harness::contents(path);
    std::vector<int> numbers(bytes.size() / sizeof(int));
    std::memcpy(numbers.data(), bytes.data(), numbers.size() * sizeof(int));
    return numbers;
}

} // namespace

// Packets arrive 75 times a second. The disk blocks before the end, for longer than a muxer may take.
TEST_F(Disks, LoseNothingWhileTheyAreSlow)
{
    disk.setDelay(200ms);
    const int encoderId = encoder();
    const int recordId = record(folder / "a.mp4", encoderId);
    std::this_thread::sleep_for(3s);
    disk.setDelay(1h);
    std::this_thread::sleep_for(1s);
    // Two callers at once: the file is complete for both.
    const auto removed = std::async(std::launch::async, [&] { remove(recordId); });
    const auto removedToo = std::async(std::launch::async, [&] { remove(recordId); });
    EXPECT_EQ(removed.wait_for(7s), std::future_status::timeout);
    EXPECT_EQ(removedToo.wait_for(0s), std::future_status::timeout);
    disk.setDelay(0ms);
    removedToo.wait();
    EXPECT_TRUE(received(RECORD_FINISHED));
    EXPECT_FALSE(received(RECORD_DATA_LOST));
    EXPECT_TRUE(eventually([this] { return isUnused(); }));
    const Media media(folder / "a.mp4");
    EXPECT_NEAR(double(media.video().frames), double(encodedFrames(encoderId)), 2);
    EXPECT_LT(media.longestGap(media.audio()), 0.03);
}

TEST_F(Disks, ReportAGapWhenTheyAreTooSlow)
{
    disk.setDelay(1h);
    std::promise<QvxRecordEvent> event;
    Sink::RecordSink sink("test", file(folder / "a.mp3", Sink::RECORD_FORMAT_MP3), false, true,
                          [&](QvxRecordEvent reported) { event.set_value(reported); });
    ASSERT_EQ(sink.start(), SUCCESS);
    for (int i = 0; i < 1000; ++i)
        sink.getOutput()->push(Encoder::Audio, packet(i).get(), i * 24 * GST_MSECOND);
    EXPECT_EQ(event.get_future().get(), RECORD_DATA_LOST);
    disk.setDelay(0ms);
    sink.getOutput()->close();
    EXPECT_TRUE(sink.finish());
    EXPECT_TRUE(eventually([this] { return isUnused(); }));
    const std::vector<int> packets = packetsIn(folder / "a.mp3");
    EXPECT_NEAR(double(packets.size()) * 0.024, 20.5, 0.7); // 20 s wait, and up to 1 s is being written
    EXPECT_EQ(packets.back(), int(packets.size()) - 1);
}

// A worn or full stick: the system accepts the data, and the disk does not.
TEST_F(Disks, EndTheRecordingWhenTheyDoNotTakeIt)
{
    const struct {
        Sink::QvxRecordFormat format;
        int error;
        bool onlyAtEnd;
        std::vector<QvxRecordEvent> expected;
    } cases[] = {
        {Sink::RECORD_FORMAT_MP4, EIO, false, {RECORD_FAILED}},
        {Sink::RECORD_FORMAT_MP4, EIO, true, {RECORD_FAILED}},
        {Sink::RECORD_FORMAT_MP3, ENOSPC, false, {RECORD_DISK_FULL}},
        {Sink::RECORD_FORMAT_MP3, EIO, true, {RECORD_FAILED}},
        {Sink::RECORD_FORMAT_MP3, EINVAL, true, {}}, // the file system has no disk to wait for
        {Sink::RECORD_FORMAT_MP4, ENOTSUP, true, {}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        disk.setError(test.onlyAtEnd ? 0 : test.error);
        const bool hasVideo = test.format == Sink::RECORD_FORMAT_MP4;
        std::mutex lock;
        std::vector<QvxRecordEvent> reported;
        auto sink = std::make_unique<Sink::RecordSink>("test", file(folder / "a", test.format), hasVideo,
                                                       true, [&](QvxRecordEvent event) {
                                                           const std::lock_guard guard(lock);
                                                           reported.push_back(event);
                                                       });
        ASSERT_EQ(sink->start(), SUCCESS);
        GstClockTime time = 0;
        const auto hasFailed = [&] {
            if (hasVideo) send(*sink, Encoder::Video, time, GST_SECOND);
            for (const GstClockTime end = time + GST_SECOND; time < end; time += 20 * GST_MSECOND)
                hasVideo ? send(*sink, Encoder::Audio, time, 20 * GST_MSECOND)
                         : sink->getOutput()->push(Encoder::Audio, packet(0).get(), GstClockTimeDiff(time));
            const std::lock_guard guard(lock);
            return !reported.empty();
        };
        EXPECT_EQ(test.onlyAtEnd ? hasFailed() : eventually(hasFailed), !test.onlyAtEnd);
        disk.setError(test.error);
        sink->getOutput()->close();
        EXPECT_EQ(sink->finish(), test.expected.empty());
        sink.reset(); // waits for the reports
        EXPECT_EQ(reported, test.expected);
    }
}

// A slow encoder delivers its video after the audio, which waits in the muxer's queue.
TEST_F(Disks, AreNotBlamedForASlowEncoder)
{
    constexpr int seconds = 40;
    std::vector<QvxRecordEvent> reported;
    Sink::RecordSink sink("test", file(folder / "a.mp4"), true, true,
                          [&](QvxRecordEvent event) { reported.push_back(event); });
    ASSERT_EQ(sink.start(), SUCCESS);
    send(sink, Encoder::Video, 0, GST_SECOND);
    for (int i = 0; i < seconds * 50; ++i) send(sink, Encoder::Audio, i * 20 * GST_MSECOND, 20 * GST_MSECOND);
    std::this_thread::sleep_for(500ms); // a gap is reported after 250 ms
    send(sink, Encoder::Video, (seconds - 1) * GST_SECOND, GST_SECOND);
    sink.getOutput()->close();
    EXPECT_TRUE(sink.finish());
    EXPECT_TRUE(reported.empty());
    EXPECT_EQ(Media(folder / "a.mp4").audio().frames, seconds * 50);
}

// The size is known before, as on FAT32, or shows when it is reached.
TEST_F(Disks, GetANextFileAtTheLargestSize)
{
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit unlimited{};
    getrlimit(RLIMIT_FSIZE, &unlimited);
    const auto allow = [&](rlim_t bytes) {
        const rlimit limit{bytes, unlimited.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    };
    const Tamper video(GraphImpl::of(&graph)->getVideoTee(), noise);
    std::ofstream(folder / "a_part2.mp4") << "an earlier recording";
    for (const bool known : {true, false}) {
        SCOPED_TRACE(known);
        const int encoderId = encoder();
        if (known) allow(300'000);
        const int recordId = record(folder / "a.mp4", encoderId);
        ASSERT_TRUE(eventually([&] { return std::filesystem::exists(folder / "a.mp4"); }));
        std::this_thread::sleep_for(1s);
        allow(known ? unlimited.rlim_cur : 100'000);
        EXPECT_TRUE(eventually([&] { return received(RECORD_CONTINUED); }, 60));
        allow(unlimited.rlim_cur);
        EXPECT_EQ(received(RECORD_DATA_LOST), !known);
        const std::filesystem::path next = folder / "a_part3.mp4";
        QvxWString path;
        EXPECT_EQ(graph.getRecordPath(recordId, path), SUCCESS);
        EXPECT_EQ(vc::text::toUtf8(path.getString()), next);
        std::this_thread::sleep_for(1s);
        remove(recordId);
        EXPECT_TRUE(received(RECORD_FINISHED));

        const Media first(folder / "a.mp4"), second(next);
        EXPECT_NO_THROW(second.picture(0)); // it starts with a key frame
        const int frames = first.video().frames + second.video().frames;
        if (known) {
            EXPECT_NEAR(frames, double(encodedFrames(encoderId)), 6); // some enter after the end
            EXPECT_NEAR(first.audio().duration, first.video().duration, 0.1);
            EXPECT_NEAR(second.audio().times.front(), 0, 0.05);
        }
        std::filesystem::remove(folder / "a.mp4");
        std::filesystem::remove(next);
        events.clear();
    }
    EXPECT_EQ(vc::harness::contents(folder / "a_part2.mp4"), "an earlier recording");
}

// Its folder may be on a busy disk, and the recording on another.
TEST(RecordJournal, CostsNoShortRecording)
{
    const Folder folder;
    const vc::harness::SlowDisk disk(vc::paths::state());
    disk.setDelay(2500ms); // longer than a muxer may take
    disk.setStoreDelay(1h);
    Sink::RecordSink sink("test", file(folder / "a.mp4"), true, true, [](QvxRecordEvent) {});
    ASSERT_EQ(sink.start(), SUCCESS);
    send(sink, Encoder::Video, 0, GST_SECOND);
    send(sink, Encoder::Audio, 0, GST_SECOND);
    sink.getOutput()->close();
    EXPECT_TRUE(sink.finish());
    disk.setStoreDelay(0ms);
}

// The repair of a recording that was cut off meets a new one of the same name.
TEST(RecordJournal, GivesWayToANewRecording)
{
    using Sink::RecordJournal;
    const Folder folder;
    const auto path = folder / "a.mp4", entry = vc::paths::state() / "recordings" / "1";
    const auto takeAbandoned = [&] { // other tests have left some too
        std::vector<RecordJournal::Entry> entries = RecordJournal::takeAbandoned();
        std::erase_if(entries, [&](const RecordJournal::Entry& one) { return one.recording != path; });
        return entries;
    };
    takeAbandoned(); // creates the journal's folder
    for (const bool isRepairing : {true, false}) {
        SCOPED_TRACE(isRepairing);
        std::ofstream(path) << "cut off";
        std::ofstream(folder / "a.mp4.new") << "another file";
        std::ofstream(entry) << path.string();
        const std::vector<RecordJournal::Entry> abandoned = takeAbandoned();
        ASSERT_EQ(abandoned.size(), 1u);
        const vc::Descriptor old = isRepairing ? RecordJournal::open(abandoned[0]) : vc::Descriptor();
        RecordJournal journal;
        journal.begin(path);
        Sink::FileWriter writer(path);
        const std::string text = "the new recording";
        EXPECT_EQ(writer.write({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}), 0);
        EXPECT_EQ(writer.close(), 0);
        EXPECT_EQ(::write(old.get(), "an index", 8), isRepairing ? 8 : -1);
        EXPECT_FALSE(RecordJournal::open(abandoned[0]));
        EXPECT_EQ(vc::harness::contents(path), text);
        EXPECT_EQ(vc::harness::contents(folder / "a.mp4.new"), "another file");
        EXPECT_TRUE(takeAbandoned().empty());
        journal.complete();
    }
}
