// Sets up the element that finds faces, and passes on what it finds: to the host, and to the effects that
// follow a face.
#pragma once
#include "qvxsdk/Source/Processor/Video/VideoProcessorChain.h"
#include <memory>

namespace QVXSDK::Source {

class FaceDetection {
public:
    using Param = QvxFeature<QvxFaceDetectionFeature>;

    FaceDetection(CallbackQueue& queue, CallbackQueue::Owner owner,
                  Processor::Video::VideoProcessorChain& effects);

    // What the host is told from now on.
    void setParam(const Param& param);
    // A new element. It must be gone before this object.
    void configure(GstElement* element, Graph::QvxFlipMethod flip);
    // One that runs: only what changed, since the element loads its models when the folder is set.
    void update(GstElement* element, const QvxFaceDetectionFeature& before);
    static void setFlipMethod(GstElement* element, Graph::QvxFlipMethod flip);

private:
    struct Listener;
    static void onFaces(GstElement* element, int count, const void* faces, gpointer self);

    CallbackQueue& mQueue;
    const CallbackQueue::Owner mOwner;
    Processor::Video::VideoProcessorChain& mEffects;
    const std::shared_ptr<Listener> mListener; // shared with the reports on their way
};

} // namespace QVXSDK::Source
