// The process's default GStreamer allocator, which backs video frames with huge pages.
//
// When encoders start, their queues fill with hundreds of megabytes of new frames. With 4 KB pages a 1080p
// frame takes 2,000 page faults, which in a virtual machine last longer than several frame times.
#pragma once

namespace QVXSDK {

// Call after gst_init. A second call changes nothing.
void installFrameAllocator();

} // namespace QVXSDK
