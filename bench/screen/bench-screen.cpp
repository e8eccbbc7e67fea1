// The cost of capturing one frame of a 1080p60 screen, as a ratio to GStreamer's ximagesrc in the same run.
//
//   build/alone 120 bench-screen [FRAMES]
//
// It counts the CPU time of this process plus the extra time of the X server. ximagesrc is measured with and
// without damage tracking.
#include "tests/harness/display.h"
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <gst/gst.h>
#include <sys/socket.h>
#include <unistd.h>
#include <xcb/xcb.h>

namespace {

double spent(clockid_t clock)
{
    timespec time{};
    clock_gettime(clock, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

// The CPU clock of the X server process.
clockid_t displayClock()
{
    xcb_connection_t* x = xcb_connect(nullptr, nullptr);
    ucred peer{};
    socklen_t size = sizeof peer;
    clockid_t clock{};
    if (getsockopt(xcb_get_file_descriptor(x), SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 ||
        clock_getcpuclockid(peer.pid, &clock) != 0) {
        fprintf(stderr, "the display's process is unknown\n");
        exit(1);
    }
    xcb_disconnect(x);
    return clock;
}

void play(const std::string& source, int frames)
{
    const std::string line =
        source + " num-buffers=" + std::to_string(frames) + " ! video/x-raw,framerate=60/1 ! fakesink";
    GstElement* pipeline = gst_parse_launch(line.c_str(), nullptr);
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    GstBus* bus = gst_element_get_bus(pipeline);
    GstMessage* message = gst_bus_timed_pop_filtered(bus, 100 * GST_SECOND,
                                                     GstMessageType(GST_MESSAGE_ERROR | GST_MESSAGE_EOS));
    if (!message || GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR) {
        fprintf(stderr, "failed: %s\n", line.c_str());
        exit(1);
    }
    gst_message_unref(message);
    gst_object_unref(bus);
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(pipeline);
}

// CPU milliseconds per frame.
double cost(const std::string& source, int frames, clockid_t display)
{
    const double idle = spent(display);
    usleep(useconds_t(frames * 1'000'000LL / 60));
    const double start = spent(display), own = spent(CLOCK_PROCESS_CPUTIME_ID);
    play(source, frames);
    return (spent(CLOCK_PROCESS_CPUTIME_ID) - own + (spent(display) - start) - (start - idle)) * 1000 /
           frames;
}

void compare(const char* what, int frames, clockid_t display)
{
    const double ours = cost("qvxscsrc monitor-index=0", frames, display);
    const double theirs = cost("ximagesrc show-pointer=false", frames, display);
    const double plain = cost("ximagesrc show-pointer=false use-damage=false", frames, display);
    printf("%-14s qvxscsrc %.2f ms a frame: %.2f x ximagesrc, %.2f x ximagesrc use-damage=false\n", what,
           ours, ours / theirs, ours / plain);
}

} // namespace

int main(int count, char** arguments)
{
    gst_init(&count, &arguments);
    const int frames = count > 1 ? std::max(atoi(arguments[1]), 1) : 300;
    const vc::harness::Display screen(1920, 1080);
    const clockid_t display = displayClock();
    play("qvxscsrc monitor-index=0", 1); // warm-up
    play("ximagesrc", 1);
    compare("still screen", frames, display);

    const vc::harness::Process film({"gst-launch-1.0", "-q", "videotestsrc", "is-live=true", "pattern=ball",
                                     "!", "video/x-raw,width=1900,height=1040,framerate=60/1", "!",
                                     "videoconvert", "!", "ximagesink", "sync=false"});
    if (!screen.waitForWindow("gst-launch")) fprintf(stderr, "no film\n");
    usleep(500'000);
    compare("moving screen", frames, display);
}
