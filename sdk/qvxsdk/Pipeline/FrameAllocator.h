// The process's default GStreamer allocator, which backs video frames with huge pages and reuses them.
//
// When encoders start, their queues fill with hundreds of megabytes of new frames. With 4 KB pages a 1080p
// frame takes 2,000 page faults, which in a virtual machine last longer than several frame times. malloc maps
// and unmaps blocks of this size again and again, so freed ones are kept for the next frames.
#pragma once

namespace QVXSDK {

// Call after gst_init. A second call changes nothing.
void installFrameAllocator();

// Returns the kept frames to the system. Call when something ends that had many, such as an encoder.
void releaseFreeFrames();

} // namespace QVXSDK
