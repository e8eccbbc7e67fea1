// What does not exist yet answers here, truthfully with "there is none". Whoever builds it takes its lines
// out; the file goes with the last of them.
#include "qvxsdk/Source/Processor/Video/VideoProcessorChain.h"
#include "qvxsdk/Source/SourceBase.h"

namespace QVXSDK::Source {

BaseSource* makeAudioSource(const SourceArguments&)
{
    return nullptr;
}

BaseSource* makeDesktopAudioSource(const SourceArguments&)
{
    return nullptr;
}

BaseSource* makeImageSource(const SourceArguments&)
{
    return nullptr;
}

BaseSource* makeScreenSource(const SourceArguments&)
{
    return nullptr;
}

BaseSource* makeWindowSource(const SourceArguments&)
{
    return nullptr;
}

BaseSource* makeTextSource(const SourceArguments&)
{
    return nullptr;
}

int MediaInfoParser::parse(const wchar_t*, QvxMediaInfo&)
{
    return NOT_SUPPORTED;
}

void buildFontList() {}
void startWindowListThread() {}
void stopWindowListThread() {}
void releaseSourceCaches() {}

// Keeps the set, and adds no element.
namespace Processor::Video {
struct VideoProcessorChain::State {
    QvxVideoProcessorParam param;
};
VideoProcessorChain::VideoProcessorChain(const QvxVideoProcessorParam& param, const QvxResolution&,
                                         Graph::QvxGraphicsAPI)
    : mState(new State{param})
{
}
VideoProcessorChain::~VideoProcessorChain() = default;
void VideoProcessorChain::build(Chain&) {}
void VideoProcessorChain::update(const QvxVideoProcessorParam& param)
{
    mState->param = param;
}
QvxVideoProcessorParam VideoProcessorChain::getParam() const
{
    return mState->param;
}
void VideoProcessorChain::setFlipMethod(Graph::QvxFlipMethod) {}
void VideoProcessorChain::setFaceLandmarkInfo(int, const void*) {}
Unlocked VideoProcessorChain::saveMattingBackground(const wchar_t*) const
{
    return [] { return NOT_SUPPORTED; };
}
} // namespace Processor::Video

} // namespace QVXSDK::Source
