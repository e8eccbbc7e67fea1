// Feeding an "appsrc" from the SDK's code.
#pragma once
#include <gst/gst.h>

namespace QVXSDK {

// Pushes a copy without time stamps, which an appsrc with "do-timestamp" sets on arrival. The data itself is
// shared; the buffer stays the caller's.
void pushNow(GstElement* appsrc, GstBuffer* buffer);
// The same with the sample's caps. (Caps that an appsrc is given between its linking and its start are lost.)
void pushNow(GstElement* appsrc, GstSample* sample);

} // namespace QVXSDK
