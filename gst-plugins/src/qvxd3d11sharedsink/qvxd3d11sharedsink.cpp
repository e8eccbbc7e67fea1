/*
d3d11sharedsink is qvxsharedsink for the frames inside a graph.

    gst-launch-1.0 d3d11testsrc num-buffers=300 ! d3d11sharedsink 'sharedname="Local\\Vireocast Virtual
Camera"'
*/
#include "gst-plugins/src/elementcommon/plugin.h"
#include "gst-plugins/src/qvxsharedsink/sharedsink.h"

static gboolean registerPlugin(GstPlugin* plugin)
{
    static constexpr vc::elements::SharedSinkType type{
        "d3d11sharedsink", "GstD3D11SharedSink", "Quorvane D3D11 Shared sink plugin",
        "Quorvane D3D11 shared memory sink",
        "video/x-raw(memory:D3D11Memory), format = (string) { BGRA, ARGB, RGBA }"};
    return vc::elements::registerSharedSink(plugin, type);
}

VC_PLUGIN_DEFINE(qvxd3d11sharedsink, "Quorvane Direct3D11 Shared Sink", registerPlugin)
