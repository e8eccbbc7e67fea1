// Feeding an "appsrc" from the SDK's code.
#pragma once
#include <gst/gst.h>

namespace QVXSDK {

// Handlers for an appsrc's "need-data" and "enough-data" signals; `user` is a bool*.
void onAppSrcNeedData(GstElement* appsrc, guint length, gpointer user);
void onAppSrcEnoughData(GstElement* appsrc, gpointer user);

// Pushes a shallow copy without timestamps, so that an appsrc with "do-timestamp" stamps it on arrival. The
// caller keeps ownership of the buffer.
void pushNow(GstElement* appsrc, GstBuffer* buffer);
// The same, with the sample's caps. (Caps set on an appsrc between linking and starting it are lost.)
void pushNow(GstElement* appsrc, GstSample* sample);

} // namespace QVXSDK
