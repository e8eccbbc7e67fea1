// Sends HEVC and AV1 through GStreamer's flvmux, which knows neither: the muxer gets the video declared as
// H.264, and its video tags are rewritten behind it into the extended form of Enhanced RTMP.
//
//     ExtendedVideoTags tags(MEDIA_CODEC_H265);
//     tags.connect(videoSource, muxer);   // once linked, before the pipeline runs; outlives both
//
// A tag's body, in bytes. Frames of AV1 and those without a time offset lack the offset.
//
//     classic    frame type, codec             packet type           time offset (3)   data
//     extended   0x80, frame type, packet type "hvc1" or "av01"      time offset (3)   data
#pragma once
#include "platform/gst/ptr.h"
#include <qvxsdk/QvxFormat.h>

namespace QVXSDK::Sink {

class ExtendedVideoTags {
public:
    explicit ExtendedVideoTags(QvxMediaCodec codec);
    ~ExtendedVideoTags();
    ExtendedVideoTags(const ExtendedVideoTags&) = delete;

    void connect(GstElement* videoSource, GstElement* muxer);

private:
    GstPadProbeReturn onVideo(GstPad* pad, GstPadProbeInfo* info);
    GstPadProbeReturn onTags(GstPadProbeInfo* info) const;
    void announceAV1(GstPad* pad, GstBuffer* unit);
    GstEvent* extendHeaders(GstEvent* caps) const;
    GstBuffer* extend(GstBuffer* tag) const; // takes ownership
    GstBuffer* extendVideo(GstBuffer* tag) const;
    GstBuffer* extendMetadata(GstBuffer* tag) const;

    const bool mIsAV1;
    const char* const mFourCC;
    GstPtr<GstBuffer> mRecord; // AV1's last decoder configuration; used by the video streaming thread
};

} // namespace QVXSDK::Sink
