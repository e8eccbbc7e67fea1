#include "qvxsdk/Source/Video/FaceDetection.h"
#include "platform/tsan.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "video/facerecord.h"

namespace QVXSDK::Source {
namespace {

constexpr int facesTopic = 1002; // of the source's reports in the queue

using vc::video::FaceRecord;

QvxFaceLandmarkInfo read(const FaceRecord& face)
{
    QvxFaceLandmarkInfo info;
    for (int i = 0; i < 68; ++i) info.mPoints[i] = {face.landmarks[i].x, face.landmarks[i].y};
    for (int i = 0; i < 4; ++i) info.mBox[i] = face.box[i];
    return info;
}

void setFolder(GstElement* element, const QvxWString& folder)
{
    g_object_set(element, "res-folder", GstHelper::pathBytes(folder), "enable-face-landmark-detection", TRUE,
                 nullptr);
}

} // namespace

struct FaceDetection::Listener {
    std::mutex lock;
    Param param;

    Param get()
    {
        std::lock_guard guard(lock);
        return param;
    }
};

FaceDetection::FaceDetection(CallbackQueue& queue, CallbackQueue::Owner owner,
                             Processor::Video::VideoProcessorChain& effects, const DataFlow::Demand& frames)
    : mQueue(queue), mOwner(owner), mEffects(effects), mListener(std::make_shared<Listener>()),
      mFrames(frames, DataFlow::Demand::Idle)
{
}

void FaceDetection::setParam(const Param& param)
{
    {
        std::lock_guard guard(mListener->lock);
        mListener->param = param;
    }
    mFrames.set(param.mEnabled && param.mValue.mCallback ? DataFlow::Demand::Full : DataFlow::Demand::Idle);
}

void FaceDetection::configure(GstElement* element, Graph::QvxFlipMethod flip)
{
    const Param param = mListener->get();
    setFolder(element, param.mValue.mResourceFolder);
    g_object_set(element, "face-detect-interval", param.mValue.mIntervalMS, nullptr);
    setFlipMethod(element, flip);
    g_signal_connect(element, "face-landmark-info", G_CALLBACK(onFaces), vc::tsan::release(this));
}

void FaceDetection::update(GstElement* element, const QvxFaceDetectionFeature& before)
{
    const Param param = mListener->get();
    const QvxWString& folder = param.mValue.mResourceFolder;
    if (*folder.getString() && folder != before.mResourceFolder) setFolder(element, folder);
    if (param.mValue.mIntervalMS != before.mIntervalMS)
        g_object_set(element, "face-detect-interval", param.mValue.mIntervalMS, nullptr);
}

void FaceDetection::setFlipMethod(GstElement* element, Graph::QvxFlipMethod flip)
{
    constexpr int modes[] = {0, 3, 4, 5, 1, 2, -1, -2}; // by QvxFlipMethod
    if (element && unsigned(flip) < std::size(modes))
        g_object_set(element, "flip-mode", modes[unsigned(flip)], nullptr);
}

void FaceDetection::onFaces(GstElement*, int count, const void* faces, gpointer data)
{
    auto* const self = static_cast<FaceDetection*>(vc::tsan::acquire(data));
    self->mEffects.setFaceLandmarkInfo(count, faces);
    if (!self->mListener->get().mValue.mCallback) return;

    QvxList<QvxFaceLandmarkInfo> list;
    for (int i = 0; i < count; ++i) list.pushBack(read(static_cast<const FaceRecord*>(faces)[i]));
    // A slow host gets only the newest result.
    self->mQueue.postLatest(self->mOwner, facesTopic,
                            [listener = self->mListener, id = self->mOwner.id, list] {
                                const Param current = listener->get();
                                if (current.mEnabled && current.mValue.mCallback)
                                    current.mValue.mCallback(id, 0, list, current.mValue.mUserData);
                            });
}

} // namespace QVXSDK::Source
