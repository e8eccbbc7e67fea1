// Some of GStreamer's encoders do not write into the stream which colours it has, so players guess: av1enc,
// and those of VA for HEVC, whose HDR video would look pale.
#pragma once
#include <gst/gst.h>
#include <qvxsdk/QvxFormat.h>

namespace QVXSDK::Encoder {

// Makes an encoder of HEVC or AV1 write the colorimetry of its caps into each sequence header that lacks one.
void describeColours(GstElement* encoder, QvxMediaCodec codec);

} // namespace QVXSDK::Encoder
