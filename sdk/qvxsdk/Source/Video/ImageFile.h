// Decodes image files. All formats go through gdk-pixbuf: GStreamer's decoders get some images wrong (JPEG
// 4:1:1, 16-bit PNG) and reject others (CMYK JPEG).
#pragma once
#include "platform/gst/ptr.h"
#include <gdk-pixbuf/gdk-pixbuf.h>
#include <string>

namespace QVXSDK::Source {

// Larger images are scaled down while they are read. This is what a canvas of 1920x1080 can show at the
// greatest zoom, and one of 3840x2160 at 200 %.
inline constexpr double largestImage = 7680.0 * 4320.0;

// Upright, as its Exif data says. Returns null and sets `error` when the file is damaged, or `cancel` is
// triggered.
GstPtr<GdkPixbuf> decodeImage(const std::string& path, GCancellable* cancel, GError** error);

} // namespace QVXSDK::Source
