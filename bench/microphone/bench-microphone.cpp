// Measures what `parecord` receives from the virtual microphone while a graph mixes a real one: the pitch and
// the dropouts of a 997 Hz tone, those inside words on a busy computer, and how late a click is. With
// VC_LONG=1 the tone lasts 10 s and the words two minutes, and the limits hold: no dropout in the tone, at
// most one in the words that the mix does not have, and at most 60 ms, on PipeWire 80 ms, from the mixer to
// the recording program.
//
//   VC_LONG=1 build/alone 200 --fresh with-sound test_bench-microphone
//   VC_LONG=1 build/alone 200 --fresh with-sound --pipewire test_bench-microphone
#include "apo/microphone/endpoint.h"
#include "apo/microphone/lease.h"
#include "qvxsdk/DataFlow/Probe.h"
#include "sound-graph.h"
#include <fstream>
#include <future>
#include <qvxsdk/VirtualDevice/Manager/QvxVirtualAudioDeviceManager.h>
#include <random>

using namespace tests;
using Clock = std::chrono::steady_clock;
using Microphones = VirtualDevice::Manager::QvxVirtualAudioDeviceManager;

namespace {

const bool longForm = getenv("VC_LONG");
constexpr double pitch = 997;
constexpr float threshold = 0.05f;

class Recorder {
public:
    explicit Recorder(const std::string& source)
        : mPipe(popen(("parecord --raw --format=float32le --rate=48000 --channels=1 --latency-msec=10 -d " +
                       source)
                          .c_str(),
                      "r"),
                pclose)
    {
    }

    std::vector<float> read(size_t count)
    {
        std::vector<float> samples(count);
        if (fread(samples.data(), sizeof(float), count, mPipe.get()) != count)
            throw std::runtime_error("parecord has ended");
        return samples;
    }

    // When the next sound arrives.
    Clock::time_point waitForClick()
    {
        for (unsigned sample = 0; sample < 10 * rate; ++sample)
            if (std::abs(read(1)[0]) > threshold) return Clock::now();
        throw std::runtime_error("no click has arrived");
    }

private:
    const std::shared_ptr<FILE> mPipe;
};

class VirtualMicrophone : public testing::Test {
protected:
    void SetUp() override
    {
        VirtualDevice::QvxVirtualAudioDeviceProperty property;
        property.addSupportedProperty(AUDIO_FORMAT_S16LE, rate, 2);
        ASSERT_EQ(Microphones::startService(), SUCCESS);
        ASSERT_EQ(Microphones::createDevice("bench", L"bench", property), SUCCESS);
        int id = -1;
        ASSERT_EQ(program.graph.addVirtualAudioSink("bench", id), SUCCESS);
        vc::microphone::Connection server;
        ASSERT_TRUE(eventually([&] { return vc::microphone::Endpoint(server).exists(); }));
    }
    void TearDown() override { std::ignore = Microphones::stopService(); }

    const vc::harness::Sound sound{vc::harness::Sound::around};
    const vc::microphone::Lease lease{"bench"};
    HearingGraph program{microphone()};
};

// Each sample of a sine follows from the two before it, so any gap or jump shows.
int dropoutsIn(const std::vector<float>& samples)
{
    const double factor = 2 * std::cos(2 * std::numbers::pi * pitch / rate);
    int dropouts = 0;
    for (size_t i = 2; i < samples.size(); ++i) {
        if (std::abs(samples[i] - factor * samples[i - 1] + samples[i - 2]) < 0.005) continue;
        ++dropouts;
        i += rate / 10;
    }
    return dropouts;
}

// The tone in words of 0.2 to 0.7 s with pauses of 0.1 to 0.6 s, faded so softly that none of it is a
// dropout.
std::vector<float> speech(unsigned seconds)
{
    constexpr size_t fade = rate / 50;
    std::vector<float> samples(seconds * rate);
    std::minstd_rand random;
    std::uniform_int_distribution<size_t> length(rate / 10, rate * 6 / 10);
    for (size_t start = 0, end; (end = start + rate / 10 + length(random)) < samples.size();
         start = end + length(random))
        for (size_t i = start; i < end; ++i) {
            const double edge = double(std::min({i - start, end - i, fade})) / fade;
            samples[i] = float(0.25 * (1 - std::cos(std::numbers::pi * edge)) / 2 *
                               std::sin(2 * std::numbers::pi * pitch * double(i) / rate));
        }
    return samples;
}

double milliseconds(Clock::duration time)
{
    return std::chrono::duration<double, std::milli>(time).count();
}

} // namespace

TEST_F(VirtualMicrophone, Tone)
{
    const auto voice = sound.play("microphone-feed", pitch, tone);
    Recorder recorder(vc::microphone::sourceName);
    recorder.waitForClick();
    recorder.read(rate);
    const std::vector<float> samples = recorder.read((longForm ? 10 : 2) * rate);

    const int dropouts = dropoutsIn(samples);
    int periods = 0;
    for (size_t i = 1; i < samples.size(); ++i) periods += samples[i - 1] < 0 && samples[i] >= 0;
    const double seconds = double(samples.size()) / rate;
    std::printf("%.0f s: %.1f Hz, %.2f dB, %d dropouts\n", seconds, periods / seconds,
                vc::harness::toneLevel(samples, 0, rate), dropouts);
    if (!longForm) return;
    EXPECT_NEAR(periods / seconds, pitch, 1);
    EXPECT_EQ(dropouts, 0);
}

TEST_F(VirtualMicrophone, Words)
{
    const unsigned seconds = longForm ? 120 : 3;
    const vc::harness::Folder folder;
    const std::vector<float> spoken = speech(seconds + 5);
    std::ofstream(folder / "speech", std::ios::binary)
        .write(reinterpret_cast<const char*>(spoken.data()), std::streamsize(spoken.size() * sizeof(float)));
    // Together with the graph it keeps about a third of eight cores busy.
    const vc::harness::Process encoder({"ffmpeg", "-nostdin", "-v", "error", "-re", "-f", "lavfi", "-i",
                                        "testsrc2=s=1920x1080:r=60", "-c:v", "libx264", "-threads", "4", "-f",
                                        "null", "-"});
    const vc::harness::Process voice({"pacat", "--raw", "--format=float32le", "--rate=48000", "--channels=1",
                                      "--latency-msec=500", "-d", "microphone-feed", folder / "speech"});
    Recorder recorder(vc::microphone::sourceName);
    recorder.waitForClick();
    recorder.read(rate); // the harness's microphone stutters when somebody starts to play into it
    const Ear mix(GraphImpl::of(&program.graph)->getAudioTee(), "sink");
    const int dropouts = dropoutsIn(recorder.read(seconds * rate)), mixed = dropoutsIn(mix.samples());
    std::printf("%u s of words: %d dropouts, and %d in the mix\n", seconds, dropouts, mixed);
    if (longForm) {
        EXPECT_LE(dropouts, mixed + 1);
    }
}

TEST_F(VirtualMicrophone, Click)
{
    const double limit = vc::microphone::Connection().isPipeWire() ? 80 : 60;
    const auto mixed = std::make_shared<std::atomic<Clock::time_point>>();
    const GstPtr<GstPad> mix(
        gst_element_get_static_pad(GraphImpl::of(&program.graph)->getAudioTee(), "sink"));
    DataFlow::addProbe(mix.get(), GST_PAD_PROBE_TYPE_BUFFER, [mixed](GstPad*, GstPadProbeInfo* info) {
        const BufferMap map(GST_PAD_PROBE_INFO_BUFFER(info), GST_MAP_READ);
        const std::span samples(map.data<const float>(), map.size() / sizeof(float));
        if (Clock::time_point none; std::ranges::max(samples) > threshold)
            mixed->compare_exchange_strong(none, Clock::now());
        return GST_PAD_PROBE_OK;
    });

    Recorder direct("microphone"), recorder(vc::microphone::sourceName);
    // On PipeWire the real microphone stutters when `direct` starts. The mix is up to 20 ms later then, until
    // the virtual one makes up for it after 6 s.
    recorder.read(7 * rate);
    for (int click = 0; click < (longForm ? 8 : 2); ++click) {
        auto directly =
            std::async(std::launch::async, [&] { return direct.read(2 * rate), direct.waitForClick(); });
        recorder.read(2 * rate + rate / 5);
        *mixed = Clock::time_point();
        // Not a harness process: its fork would stall the graph just before the click.
        const std::shared_ptr<FILE> player(
            popen("yes | head -c 4800 | pacat --latency-msec=20 -d microphone-feed", "r"), pclose);
        const Clock::time_point heard = recorder.waitForClick();
        const double late = milliseconds(heard - mixed->load());
        std::printf("click: %.0f ms after the mixer, %.0f ms after a recording of the real microphone\n",
                    late, milliseconds(heard - directly.get()));
        if (longForm) {
            EXPECT_LE(late, limit);
        }
    }
}
