// The registration data that the effect plug-ins share, also those without a common base class.
#pragma once
#define PACKAGE "qvx-plugin"
#include "vc-config.h"
#include <gst/gst.h>

#ifndef VC_MAKER_URL // a build setting: the plug-ins' origin URL
#define VC_MAKER_URL "https://vireocast.invalid/"
#endif

#define VC_PLUGIN_DEFINE(factory, about, init)                                                               \
    GST_PLUGIN_DEFINE(1, 18, factory, about, init, "1.14.1", VC_GST_LICENSE, "QVX Stream SDK", VC_MAKER_URL)

/// The plug-in around one element; `about` is the plug-in's description, `element` a Description from
/// audiocommon or videocommon.
#define VC_ELEMENT_PLUGIN(factory, about, element)                                                           \
    static gboolean registerPlugin(GstPlugin* plugin)                                                        \
    {                                                                                                        \
        return registerElement(plugin, element);                                                             \
    }                                                                                                        \
    VC_PLUGIN_DEFINE(factory, about, registerPlugin)
