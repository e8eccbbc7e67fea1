// The implementation of qvxsharedsink and d3d11sharedsink, which differ only in their names and caps.
#pragma once
#include <gst/gst.h>

namespace vc::elements {

struct SharedSinkType {
    const char *factory, *typeName, *longName, *description, *caps;
};

// `type` must have static storage duration.
bool registerSharedSink(GstPlugin* plugin, const SharedSinkType& type);

} // namespace vc::elements
