// Branches of a tee that come and go while it runs.
#pragma once
#include <gst/gst.h>

namespace QVXSDK::Graph {

// Links a new branch of the tee to the element's "sink". The element should be able to take buffers by then.
bool linkToTee(GstElement* tee, GstElement* element);
bool isLinkedToTee(GstElement* element);

// Cuts the element off its tee, which goes on with the other branches. Do this before the element is
// stopped: a tee that meets a stopped branch stops what feeds it. Null or not linked: nothing happens.
void unlinkFromTee(GstElement* element);

// The same for good: the element passes the end of the stream on and is released.
void endTeeBranch(GstElement* element);

} // namespace QVXSDK::Graph
