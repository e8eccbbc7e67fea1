// A stand-in for the register library of a camera chip's maker. It knows one register of one camera.
#pragma once
#include "platform/api.h"
#include <atomic>

extern "C" {
extern VC_API std::atomic<int> sunplusAutofocus; // what the register holds
VC_API int SunplusCam_Init_ID(int vendor, int product);
VC_API int GetASICRegister(int, int address, unsigned char* value);
VC_API int SetASICRegister(int, int address, unsigned char value);
}
