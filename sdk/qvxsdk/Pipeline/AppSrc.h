// Feeding an "appsrc" from the SDK's code.
#pragma once
#include <gst/gst.h>

namespace QVXSDK {

// Called on streaming threads. The caller keeps ownership of the sample.
using SampleCallback = void (*)(GstSample* sample, void* user);

// Handlers for an appsrc's "need-data" and "enough-data" signals; `user` is a bool*.
void onAppSrcNeedData(GstElement* appsrc, guint length, gpointer user);
void onAppSrcEnoughData(GstElement* appsrc, gpointer user);

// Pushes a copy without time stamps, which an appsrc with "do-timestamp" sets on arrival. The data itself is
// shared; the buffer stays the caller's.
void pushNow(GstElement* appsrc, GstBuffer* buffer);
// The same with the sample's caps. (Caps that an appsrc is given between its linking and its start are lost.)
void pushNow(GstElement* appsrc, GstSample* sample);

} // namespace QVXSDK
