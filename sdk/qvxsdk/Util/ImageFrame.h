// How a captured frame gets and loses its pixels.
#pragma once
#include <gst/gst.h>
#include <qvxsdk/QvxImageFrame.h>

namespace QVXSDK {

// Maps the sample for reading and lets the frame describe it; the frame takes over the caller's reference.
// False for null, which leaves the frame as it was, and for a sample without a picture that can be mapped,
// which is released and leaves the frame empty.
bool fillImageFrame(QvxImageFrame& frame, GstSample* sample);
void releaseImageFrame(QvxImageFrame& frame);

} // namespace QVXSDK
