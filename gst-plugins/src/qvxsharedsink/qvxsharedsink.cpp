/*
qvxsharedsink publishes video to other processes through the channel "sharedname", from which the virtual
camera reads. It never waits for a reader and copies nothing while there is none. RGBA and ARGB are published
as BGRA. A channel has one writer: a second sink with the same name fails with a "busy" error.

    gst-launch-1.0 videotestsrc num-buffers=300 ! qvxsharedsink 'sharedname="Local\\Vireocast Virtual Camera"'
*/
#include "gst-plugins/src/elementcommon/plugin.h"
#include "sharedsink.h"

static gboolean registerPlugin(GstPlugin* plugin)
{
    static constexpr vc::elements::SharedSinkType type{
        "qvxsharedsink", "QvxSharedSink", "Shared sink plugin", "windows shared memory sink",
        "video/x-raw, format = (string) { YUY2, BGRA, ARGB, RGBA, NV12 }, width = (int) [ 1, 3840 ], "
        "height = (int) [ 1, 3840 ], framerate = (fraction) [ 1, 60 ]"};
    return vc::elements::registerSharedSink(plugin, type);
}

VC_PLUGIN_DEFINE(qvxsharedsink, "Quorvane Gstreamer Shared Sink", registerPlugin)
