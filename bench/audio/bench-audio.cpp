// bench-audio [SECONDS]: the CPU cost of each audio effect on stereo input, as a share of one core in real
// time, and of all of them in a chain. Trailing silence must not cost more than the signal.
#include "dsp/common/tests/measure.h"
#include <cstdio>
#include <ctime>
#include <gst/check/gstharness.h>
#include <thread>

struct Row {
    const char* element; // with every feature enabled
    bool inChain = true;
    int start = 0; // seconds it needs to find the output device
};

static const Row rows[] = {
    {"qvxnoisegateaudio"},
    {"qvxaudiodeesser threshold=-40"},
    {"qvxaudioeq "
     "eq-info=31:20@62:40@125:80@250:160@500:320@1000:640@2000:1300@4000:2600@8000:5000@16000:8000 "
     "gain=3:-3:3:-3:3:-3:3:-3:3:-3"},
    {"qvxaudioeffect enable-reverb=true enable-pitch=true semitone=5"},
    {"qvxaudioamp amp=-30"},
    {"qvxcompressoraudio threshold=-40"},
    {"qvxdiracaudio dar-file=Quorvane_2.0.dar config=Singing"},
    {"qvxaudioeffect2 config-file=Robot.voice"},
    {"qvxaudions method=2", false},
    {"qvxaudioaec", false, 1},
};

static double processorSeconds()
{
    timespec now;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return double(now.tv_sec) + double(now.tv_nsec) / 1e9;
}

/// CPU time per second of stereo `sound`.
static double cost(GstHarness* harness, const measure::Sound& sound)
{
    constexpr size_t block = 960;
    const double start = processorSeconds();
    for (size_t at = 0; at + block <= sound.size(); at += block) {
        gst_harness_push(harness, gst_buffer_new_memdup(&sound[at], block * sizeof(float)));
        while (GstBuffer* done = gst_harness_try_pull(harness)) gst_buffer_unref(done);
    }
    return (processorSeconds() - start) / (double(sound.size()) / 2 / measure::rate);
}

static double measureLine(const std::string& name, const std::string& line, double seconds, int start = 0)
{
    GstHarness* harness = gst_harness_new_parse(line.c_str());
    gst_harness_set_src_caps_str(harness,
                                 "audio/x-raw,format=F32LE,rate=48000,layout=interleaved,channels=2");
    std::this_thread::sleep_for(std::chrono::seconds(start));
    const double sound = cost(harness, measure::programme(2 * seconds));
    const double silence = cost(harness, measure::Sound(size_t(2 * seconds * measure::rate)));
    printf("%-22s %6.2f %%   in silence %6.2f %%\n", name.c_str(), sound * 100, silence * 100);
    gst_harness_teardown(harness);
    return std::max(sound, silence);
}

int main(int argc, char** argv)
{
    gst_init(&argc, &argv);
    const double seconds = argc > 1 ? atof(argv[1]) : 60;
    std::string chain;
    for (const Row& row : rows) {
        const std::string line = row.element;
        measureLine(line.substr(0, line.find(' ')), line, seconds, row.start);
        if (row.inChain) chain += (chain.empty() ? "" : " ! ") + line;
    }
    const double all = measureLine("all in a chain", chain, seconds);
    printf("%s\n", all < 0.05 ? "below 5 % of a core" : "MORE than 5 % of a core");
    return 0;
}
