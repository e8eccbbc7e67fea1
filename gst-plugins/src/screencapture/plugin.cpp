#define PACKAGE "qvx-plugin"
#include "gstqvxscsrc.h"
#include "vc-config.h"

static gboolean init(GstPlugin* plugin)
{
    return GST_ELEMENT_REGISTER(qvxscsrc, plugin);
}

GST_PLUGIN_DEFINE(GST_VERSION_MAJOR, GST_VERSION_MINOR, qvxsc,
                  "Quorvane Screen Capture support for GStreamer", init, "1.14.1", VC_GST_LICENSE,
                  "QVX Stream SDK", "https://vireocast.invalid/")
