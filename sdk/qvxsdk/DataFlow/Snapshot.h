// Takes single frames from a running pipeline. These calls block, so make them without the graph's lock.
#pragma once
#include <chrono>
#include <gst/gst.h>
#include <qvxsdk/QvxImage.h>
#include <qvxsdk/QvxResult.h>
#include <string>

namespace QVXSDK::DataFlow {

// Returns the next frame that passes the pad, or null on time-out.
GstSample* waitForFrame(GstPad* pad, std::chrono::milliseconds limit);

class Snapshot {
public:
    // Write a JPEG or PNG file; other formats return INVALID_PARAMETER. They wait at most 5 s for the frame
    // and 5 s for the file. `onBlack` composites transparent pixels over black.
    static QvxResult fromPad(const std::string& name, GstPad* pad, const QvxImageFormat& format,
                             const wchar_t* path, int maxLuminance, bool onBlack = false);
    static QvxResult fromSample(const std::string& name, GstSample* sample, const QvxImageFormat& format,
                                const wchar_t* path, int maxLuminance, bool onBlack = false);
};

} // namespace QVXSDK::DataFlow
