// Every kind of source in this SDK, with its factory and its controller.
#include "qvxsdk/Source/Controller/SourceControllerPrivateData.h"
#include "qvxsdk/Source/ProxiedSource.h"

namespace QVXSDK::Source {
namespace {

using namespace Controller;

template <class Kind>
QvxSourceController* control(void* data)
{
    return new Kind(data);
}

struct Kind {
    BaseSource* (*make)(const SourceArguments& arguments) = nullptr;
    QvxSourceController* (*control)(void* data) = nullptr;
    bool needsVideoMixer = true;
};

// A switch without a default, so that the compiler finds a kind that has no row.
Kind findKind(QvxSourceType type)
{
    switch (type) {
    case SOURCE_TYPE_VIDEO:
        return {makeVideoSource, control<QvxVideoSourceController>, false};
    case SOURCE_TYPE_AUDIO:
        return {makeAudioSource, control<QvxAudioSourceController>, false};
    case SOURCE_TYPE_DESKTOP_AUDIO:
        return {makeDesktopAudioSource, control<QvxDesktopAudioSourceController>, false};
    case SOURCE_TYPE_IMAGE:
        return {makeImageSource, control<QvxImageSourceController>};
    case SOURCE_TYPE_SCREEN:
        return {makeScreenSource, control<QvxScreenSourceController>};
    case SOURCE_TYPE_WINDOW:
        return {makeWindowSource, control<QvxWindowSourceController>};
    case SOURCE_TYPE_TEXT:
        return {makeTextSource, control<QvxTextSourceController>};
    case SOURCE_TYPE_GRAPH:
        return {makeGraphSource, control<QvxGraphSourceController>, false};
    case SOURCE_TYPE_REFERENCE:
        return {makeReferenceSource, control<QvxReferenceSourceController>, false};
    }
    return {.needsVideoMixer = false}; // the host may pass any number
}

} // namespace

BaseSource* createSource(const SourceArguments& arguments)
{
    const Kind kind = findKind(arguments.property->mType);
    return kind.make ? kind.make(arguments) : nullptr;
}

QvxSourceController* createController(QvxSourceType type, Graph::GraphAccess& graph, int sourceId)
{
    const Kind kind = findKind(type);
    return kind.control ? kind.control(new SourceControllerPrivateData{graph, sourceId}) : nullptr;
}

bool needsVideoMixer(QvxSourceType type)
{
    return findKind(type).needsVideoMixer;
}

} // namespace QVXSDK::Source
