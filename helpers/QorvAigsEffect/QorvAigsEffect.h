// Two effects of NVIDIA's Video Effects SDK on 8-bit BGR frames in ordinary memory: a mask of the person in
// the frame, and a blurred background.
//
//     CQorvAigsEffect effect;
//     if (effect.Initialize(1920, 1080, "/opt/nvidia/models") == 0)
//         effect.ProcessAigsEffect(frame, pitch, mask);
//
// The SDK's folder is NVVFX_SDK_DIR, in the environment of this process or of the machine; NVVFX_MODEL_DIR
// there overrides the model folder. Every method returns 0 or the SDK's status for the step that failed. The
// output is undefined after a failure. Use an object from one thread at a time.
#pragma once
#include "platform/api.h"
#include <cstdint>
#include <memory>

class VC_API CQorvAigsEffect {
public:
    static constexpr std::int32_t libraryMissing = -11;         // the SDK's own code
    static constexpr std::int32_t notInitialized = -0x7fffbffb; // E_FAIL

    CQorvAigsEffect();
    virtual ~CQorvAigsEffect();
    CQorvAigsEffect(const CQorvAigsEffect&) = delete;

    std::int32_t Initialize(std::uint32_t width, std::uint32_t height, const char* modelDir);
    // `pitch` is the length of an input row in bytes. The mask has one byte per pixel, without padding.
    std::int32_t ProcessAigsEffect(const std::uint8_t* frame, std::uint32_t pitch, std::uint8_t* mask);
    // `output` is BGR without padding.
    std::int32_t ProcessBlurEffect(const std::uint8_t* frame, std::uint32_t pitch, float strength,
                                   std::uint8_t* output);
    std::int32_t UnInitialize(); // always 0

private:
    struct State;
    std::unique_ptr<State> state_;
};
