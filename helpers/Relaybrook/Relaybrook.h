// Feeds the virtual microphone: cuts 16-bit stereo PCM at 48 kHz into blocks and writes them into the
// device's ring. Of several instances for one device, the newest is heard. Use an instance from one thread
// at a time.
#pragma once
#include "platform/api.h"
#include <cstdint>

extern "C" {
// Returns null when the id is 0 or the name is null.
VC_API void* CreateCopyAudioLibInstance(std::int32_t id, const wchar_t* deviceName);
VC_API void DestroyCopyAudioLibInstance(void* instance);
// Takes any number of bytes and never waits for the reader. Returns false for invalid arguments and while the
// microphone's host does not run. The timestamp (100 ns) is not used.
VC_API bool CopyAudioData(void* instance, const void* data, std::int64_t timestamp, std::int32_t length);
}
