// Turns a source's set of video effects into elements of its pipeline, and keeps them up to date while it
// runs. Called with the graph's lock held; the face landmarks come from a streaming thread.
#pragma once
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Source/BaseSource.h"
#include <memory>
#include <qvxsdk/Graph/QvxGraphicsAPI.h>
#include <qvxsdk/QvxResolution.h>
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessorParam.h>

namespace QVXSDK::Source::Processor::Video {

class VideoProcessorChain {
public:
    VideoProcessorChain(const QvxVideoProcessorParam& param, const QvxResolution& size,
                        Graph::QvxGraphicsAPI api);
    ~VideoProcessorChain();

    // Appends the enabled effects to the chain while the pipeline is built. A second call starts afresh, for
    // a rebuilt pipeline.
    void build(Chain& chain);
    // The pipeline is gone, and the elements with it.
    void release();
    // Without a pipeline the set is only stored. An effect that cannot be started is skipped; the first call
    // that finds that out returns OPERATION_FAILED.
    QvxResult update(const QvxVideoProcessorParam& param);
    QvxVideoProcessorParam getParam() const;

    void setFlipMethod(Graph::QvxFlipMethod flip);
    void setFaceLandmarkInfo(int count, const void* faces);
    // Saves the next frame before background removal as a BMP file. The result blocks until it arrives.
    Unlocked saveMattingBackground(const wchar_t* path) const;

private:
    struct State;
    const std::unique_ptr<State> mState;
};

} // namespace QVXSDK::Source::Processor::Video
