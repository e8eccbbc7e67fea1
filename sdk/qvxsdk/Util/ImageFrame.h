// Attaches pixel data to a captured frame and releases it.
#pragma once
#include <gst/gst.h>
#include <qvxsdk/QvxImageFrame.h>

namespace QVXSDK {

// Maps the sample for reading and describes it in the frame, which takes ownership of the reference. Returns
// false for null, leaving the frame unchanged, and for a sample that cannot be mapped, which is released and
// leaves the frame empty.
bool fillImageFrame(QvxImageFrame& frame, GstSample* sample);
void releaseImageFrame(QvxImageFrame& frame);

} // namespace QVXSDK
