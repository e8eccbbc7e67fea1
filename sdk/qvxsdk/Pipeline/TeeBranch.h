// Adding and removing branches of a running tee.
#pragma once
#include <gst/gst.h>

namespace QVXSDK::Graph {

// Links a new branch of the tee to the element's "sink". The element should be able to take buffers by then.
bool linkToTee(GstElement* tee, GstElement* element);
bool isLinkedToTee(GstElement* element);

// Unlinks the element from its tee. Do this before stopping the element, or the tee's flow return stops
// upstream. Does nothing for null or an unlinked element.
void unlinkFromTee(GstElement* element);

// Unlinks the element, sends it EOS and releases it.
void endTeeBranch(GstElement* element);

} // namespace QVXSDK::Graph
