// Declares and selects the two builds of a kernel; see vc_kernels in cmake/Vireocast.cmake.
#pragma once

namespace vc::video {

enum class KernelSet { baseline, v3 };

[[gnu::always_inline]] inline KernelSet bestKernelSet()
{
    return __builtin_cpu_supports("x86-64-v3") ? KernelSet::v3 : KernelSet::baseline;
}

} // namespace vc::video

// Both are used inside namespace vc::video.
#define VC_DECLARE_KERNEL(...)                                                                               \
    namespace v3 {                                                                                           \
    __VA_ARGS__;                                                                                             \
    }                                                                                                        \
    namespace baseline {                                                                                     \
    __VA_ARGS__;                                                                                             \
    }
#define VC_PICK_KERNEL(set, name) ((set) == KernelSet::v3 ? v3::name : baseline::name)
