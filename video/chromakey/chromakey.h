// Removes a green or blue screen from video by comparing each frame with a plate, a picture of the empty
// screen.
//
//     auto* key = qvxCreateChromaKeyVideoProcessor(1920, 1080, &plate, 0);
//     qvxChromaKeyVideoProcessorProcess(key, &frame);   // for every frame; the matte is in its alpha
//     qvxDeleteChromaKeyVideoProcessor(key);
//
// Keying uses all threads, and the caller waits for it: each frame gets its own matte, so a video stays in
// step with its sound. The configuration and the pictures may be set from any thread; each frame is keyed
// with one consistent set. Process and the depth functions each take one caller at a time. Pictures are
// copied, and stretched to the frame size. Every function returns false for a null argument.
#pragma once
#include "platform/api.h"
#include "video/chromakey/config.h"
#include "video/frame.h"

class CQorvChromaKeyVideoProcessor;

// Rows without padding. Values run from 0 to 1, and larger is nearer.
struct QvxDepthMap {
    const float* values;
    int width, height;
};
// Runs on the report thread. The map is valid until the next report, or until reports are stopped.
// It must not start or stop reports or unload the model: those end the thread that it runs on.
using QvxDepthInfoCallback = void (*)(const QvxDepthMap* depth, int distance, float foregroundRatio,
                                      long long userData);

extern "C" {

// Returns null without a plate or a size. `colorFormat` has no effect, since every frame states its format.
VC_API CQorvChromaKeyVideoProcessor*
qvxCreateChromaKeyVideoProcessor(int width, int height, const vc::video::Frame* background, int colorFormat);
// Waits for a frame that is being keyed.
VC_API void qvxDeleteChromaKeyVideoProcessor(CQorvChromaKeyVideoProcessor*);

// Overwrites the frame with the keyed one. Returns false for a frame of another size. Keying works with 8
// bits per channel.
VC_API bool qvxChromaKeyVideoProcessorProcess(CQorvChromaKeyVideoProcessor*, const vc::video::Frame* frame);
// Forgets the latest keyed frame, from which the depth is measured.
VC_API bool qvxChromaKeyVideoProcessorClearBuffer(CQorvChromaKeyVideoProcessor*);

VC_API bool qvxChromaKeyVideoProcessorSetConfig(CQorvChromaKeyVideoProcessor*,
                                                const ChromaKeyProcessorConfig*);
VC_API bool qvxChromaKeyVideoProcessorGetConfig(CQorvChromaKeyVideoProcessor*, ChromaKeyProcessorConfig* out);
VC_API bool qvxChromaKeyVideoProcessorGetDefaultConfig(ChromaKeyProcessorConfig* out);
// Reports whether a field of the configuration has an effect in this mode. Returns false for an unknown name.
VC_API bool qvxGetChromaKeyVideoProcessorSupport(bool highPerformance, const char* fieldName,
                                                 bool* supported);

// The red channel of a mask is its weight. `index` runs from 0 to 4.
VC_API bool qvxChromaKeyVideoProcessorSetStaticProtectionRegion(CQorvChromaKeyVideoProcessor*,
                                                                const vc::video::Frame* mask);
VC_API bool qvxChromaKeyVideoProcessorSetDynamicProtectionRegion(CQorvChromaKeyVideoProcessor*,
                                                                 const vc::video::Frame* mask);
VC_API bool qvxChromaKeyVideoProcessorSetColorProtectionRegion(CQorvChromaKeyVideoProcessor*, unsigned index,
                                                               const vc::video::Frame* mask);
// Replaces the plate. The latest result stays available, so no frame passes unkeyed.
VC_API bool qvxChromaKeyVideoProcessorSetBackground(CQorvChromaKeyVideoProcessor*,
                                                    const vc::video::Frame* picture);
// The plate for `enableHueAdjustment`, which has no effect without one.
VC_API bool qvxChromaKeyVideoProcessorSetBackgroundAdjustmentTexture(CQorvChromaKeyVideoProcessor*,
                                                                     const vc::video::Frame* picture);

// Loads QvxDepthAnything.so and models/vits.pt from the folder; neither is part of the suite. See depth.h.
VC_API bool qvxChromaKeyVideoProcessorLoadDepthModel(CQorvChromaKeyVideoProcessor*, const wchar_t* directory);
VC_API bool qvxChromaKeyVideoProcessorUnloadDepthModel(CQorvChromaKeyVideoProcessor*);
// Periodically reports how far away the kept subject is and how much of the frame it covers. Needs the model.
VC_API bool qvxChromaKeyVideoProcessorStartDepthInfoCallback(CQorvChromaKeyVideoProcessor*,
                                                             QvxDepthInfoCallback callback,
                                                             long long userData, int intervalMs);
VC_API bool qvxChromaKeyVideoProcessorStopDepthInfoCallback(CQorvChromaKeyVideoProcessor*);
}
