// Configures the face detection element and forwards its results to the host and to the effects that follow a
// face. A callback keeps the frames coming while nothing shows the camera.
#pragma once
#include "qvxsdk/DataFlow/Demand.h"
#include "qvxsdk/Source/Processor/Video/VideoProcessorChain.h"
#include <memory>

namespace QVXSDK::Source {

class FaceDetection {
public:
    using Param = QvxFeature<QvxFaceDetectionFeature>;

    FaceDetection(CallbackQueue& queue, CallbackQueue::Owner owner,
                  Processor::Video::VideoProcessorChain& effects, const DataFlow::Demand& frames);

    // Sets the host's callback.
    void setParam(const Param& param);
    // Configures a new element, which must be destroyed before this object.
    void configure(GstElement* element, Graph::QvxFlipMethod flip);
    // Updates a running element. Only changes are applied, since setting the folder reloads the models.
    void update(GstElement* element, const QvxFaceDetectionFeature& before);
    static void setFlipMethod(GstElement* element, Graph::QvxFlipMethod flip);

private:
    struct Listener;
    static void onFaces(GstElement* element, int count, const void* faces, gpointer self);

    CallbackQueue& mQueue;
    const CallbackQueue::Owner mOwner;
    Processor::Video::VideoProcessorChain& mEffects;
    const std::shared_ptr<Listener> mListener; // shared with queued reports
    DataFlow::Demand::Claim mFrames;
};

} // namespace QVXSDK::Source
