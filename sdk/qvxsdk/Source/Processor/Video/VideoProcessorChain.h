// Turns a source's set of video effects into elements of its pipeline, and keeps them up to date while it
// runs. Called with the graph's lock held; the face landmarks come from a streaming thread.
#pragma once
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Source/BaseSource.h"
#include <memory>
#include <qvxsdk/Graph/QvxGraphicsAPI.h>
#include <qvxsdk/QvxResolution.h>
#include <qvxsdk/Source/Processor/Video/QvxVideoProcessorParam.h>

namespace QVXSDK::Source::Processor::Video {

class VideoProcessorChain {
public:
    VideoProcessorChain(const QvxVideoProcessorParam& param, const QvxResolution& size,
                        Graph::QvxGraphicsAPI api);
    ~VideoProcessorChain();

    // While the source's pipeline is built: the effects that are on, behind the chain's last element. Another
    // call starts anew, for a pipeline that is built again.
    void build(Chain& chain);
    // The pipeline is gone, and the elements with it.
    void release();
    // At any time: without a pipeline the set is only kept. An effect whose element is missing is logged and
    // left out.
    void update(const QvxVideoProcessorParam& param);
    QvxVideoProcessorParam getParam() const;

    void setFlipMethod(Graph::QvxFlipMethod flip);
    void setFaceLandmarkInfo(int count, const void* faces);
    // The next picture, as it is before its background is taken away, into a BMP file. Waits for it.
    Unlocked saveMattingBackground(const wchar_t* path) const;

private:
    struct State;
    const std::unique_ptr<State> mState;
};

} // namespace QVXSDK::Source::Processor::Video
