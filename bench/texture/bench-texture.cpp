// The speed of mixing and converting textures, as ratios against GStreamer's own elements in the same run.
//
//   build/alone 120 bench-texture [FRAMES]     600 frames are ten seconds of 1080p60
//
// The sources repeat frames so that generating them costs nothing: either two alternating ones, or one.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <gst/gst.h>
#include <string>

namespace {

int frames = 600;

struct Turns {
    GstBuffer* frames[2] = {};
    unsigned next = 0;
    ~Turns()
    {
        for (GstBuffer*& frame : frames) gst_clear_buffer(&frame);
    }
};

// After each "imagefreeze": the same frame, but never twice in the same memory.
void takeTurns(GstBin* pipeline)
{
    const auto replace = [](GstPad*, GstPadProbeInfo* info, gpointer data) {
        auto* turns = static_cast<Turns*>(data);
        GstBuffer* given = GST_PAD_PROBE_INFO_BUFFER(info);
        GstBuffer*& frame = turns->frames[turns->next++ & 1];
        if (!frame) frame = gst_buffer_copy_deep(given);
        GstBuffer* shown = gst_buffer_copy(frame);
        gst_buffer_copy_into(shown, given, GST_BUFFER_COPY_TIMESTAMPS, 0, -1);
        gst_buffer_unref(given);
        info->data = shown;
        return GST_PAD_PROBE_OK;
    };
    GstIterator* sources = gst_bin_iterate_all_by_element_factory_name(pipeline, "imagefreeze");
    GValue source = G_VALUE_INIT;
    while (gst_iterator_next(sources, &source) == GST_ITERATOR_OK) {
        GstPad* pad = gst_element_get_static_pad(GST_ELEMENT(g_value_get_object(&source)), "src");
        gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, replace, new Turns,
                          [](gpointer turns) { delete static_cast<Turns*>(turns); });
        gst_object_unref(pad);
        g_value_unset(&source);
    }
    gst_iterator_free(sources);
}

// Reads the frames that reach the end, as a real sink does: some are converted only then.
void readFrames(GstBin* pipeline)
{
    const auto read = [](GstPad*, GstPadProbeInfo* info, gpointer) {
        GstMapInfo map;
        if (gst_buffer_map(GST_PAD_PROBE_INFO_BUFFER(info), &map, GST_MAP_READ))
            gst_buffer_unmap(GST_PAD_PROBE_INFO_BUFFER(info), &map);
        return GST_PAD_PROBE_OK;
    };
    GstElement* sink = gst_bin_get_by_name(pipeline, "sink");
    GstPad* pad = gst_element_get_static_pad(sink, "sink");
    gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, read, nullptr, nullptr);
    gst_object_unref(pad);
    gst_object_unref(sink);
}

// Seconds that a pipeline takes from its first frame to its end.
double run(const std::string& description, bool moving = true)
{
    GError* error = nullptr;
    GstElement* pipeline = gst_parse_launch(description.c_str(), &error);
    if (!pipeline || error) {
        fprintf(stderr, "%s\n", error->message);
        exit(1);
    }
    if (moving) takeTurns(GST_BIN(pipeline));
    readFrames(GST_BIN(pipeline));
    GstBus* bus = gst_element_get_bus(pipeline);
    const auto wait = [&](GstMessageType type) {
        GstMessage* message =
            gst_bus_timed_pop_filtered(bus, 300 * GST_SECOND, GstMessageType(GST_MESSAGE_ERROR | type));
        if (!message || GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR) {
            fprintf(stderr, "failed: %s\n", description.c_str());
            exit(1);
        }
        gst_message_unref(message);
    };
    gst_element_set_state(pipeline, GST_STATE_PAUSED);
    wait(GST_MESSAGE_ASYNC_DONE);
    const gint64 start = g_get_monotonic_time();
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    wait(GST_MESSAGE_EOS);
    const double seconds = double(g_get_monotonic_time() - start) / 1e6;
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(bus);
    gst_object_unref(pipeline);
    return seconds;
}

std::string still(const char* format, const char* pattern = "smpte",
                  const char* size = "width=1920,height=1080")
{
    return std::string("videotestsrc num-buffers=1 pattern=") + pattern + " ! video/x-raw," + size +
           ",format=" + format + " ! imagefreeze num-buffers=" + std::to_string(frames) +
           " ! video/x-raw,framerate=60/1 ! ";
}

// A full-size layer, a quarter-size one, and a half-transparent one on top.
std::string mix(const char* compositor, const char* in, const char* memory)
{
    std::string text =
        std::string(compositor) +
        " name=m background=black sink_1::xpos=100 sink_1::ypos=100 sink_1::width=960 sink_1::height=540 "
        "sink_2::xpos=800 sink_2::ypos=400 sink_2::width=960 sink_2::height=540 sink_2::alpha=0.8 ! "
        "video/x-raw" +
        memory + ",format=BGRA,width=1920,height=1080,framerate=60/1 ! fakesink name=sink";
    for (const char* pattern : {"smpte", "ball", "circular"})
        text += "  " + still("BGRA", pattern) + in + "queue ! m.";
    return text;
}

// A wide screen in a 1080p scene.
std::string reduce(const char* compositor, const char* in, const char* memory)
{
    return still("BGRA", "smpte", "width=3440,height=1440") + in + compositor +
           " name=m sink_0::ypos=138 sink_0::width=1920 sink_0::height=804 ! video/x-raw" + memory +
           ",format=BGRA,width=1920,height=1080,framerate=60/1 ! fakesink name=sink";
}

void report(const char* what, double stock, double own)
{
    printf("%-28s %5.1f x as fast as the stock element, %5.1f x real time\n", what, stock / own,
           frames / 60. / own);
    fflush(stdout);
}

} // namespace

int main(int argc, char** argv)
{
    gst_init(&argc, &argv);
    if (argc > 1) frames = atoi(argv[1]);
    std::string own = mix("d3d11compositor", "d3d11upload ! ", "(memory:D3D11Memory)");
    own.replace(own.find("background=black"), 16, "background=1");
    const double stock = run(mix("compositor", "", ""));
    report("mix three, two scaled", stock, run(own));
    report("the same, standing still", stock, run(own, false));

    report("reduce a wide screen", run(reduce("compositor", "", "")),
           run(reduce("d3d11compositor", "d3d11upload ! ", "(memory:D3D11Memory)")));

    for (const auto& [from, to] : {std::pair{"YUY2", "BGRA"},
                                   {"NV12", "BGRA"},
                                   {"I420", "BGRA"},
                                   {"BGRA", "NV12"},
                                   {"BGRA", "I420"}}) {
        const std::string threads = "videoconvert n-threads=8 ! video/x-raw,format=";
        const double stock = run(still(from) + threads + to + " ! fakesink name=sink");
        const double texture = run(
            still(from) + "d3d11upload ! d3d11colorconvert ! video/x-raw(memory:D3D11Memory),format=" + to +
            " ! fakesink name=sink");
        report((std::string(from) + " to " + to).c_str(), stock, texture);
    }

    frames = std::max(frames / 20, 10); // the stock element is that slow
    const double blur = run(still("AYUV") + "gaussianblur sigma=4 ! fakesink name=sink");
    report("blur", blur,
           run(still("BGRA") + "d3d11upload ! qvxd3d11blur blur-strength=0.1 ! fakesink name=sink"));
    return 0;
}
