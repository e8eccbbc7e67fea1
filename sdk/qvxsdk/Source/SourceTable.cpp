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

constexpr struct {
    QvxSourceType type;
    BaseSource* (*make)(const SourceArguments& arguments);
    QvxSourceController* (*control)(void* data);
} kinds[] = {
    {SOURCE_TYPE_VIDEO, makeVideoSource, control<QvxVideoSourceController>},
    {SOURCE_TYPE_AUDIO, makeAudioSource, control<QvxAudioSourceController>},
    {SOURCE_TYPE_DESKTOP_AUDIO, makeDesktopAudioSource, control<QvxDesktopAudioSourceController>},
    {SOURCE_TYPE_IMAGE, makeImageSource, control<QvxImageSourceController>},
    {SOURCE_TYPE_SCREEN, makeScreenSource, control<QvxScreenSourceController>},
    {SOURCE_TYPE_WINDOW, makeWindowSource, control<QvxWindowSourceController>},
    {SOURCE_TYPE_TEXT, makeTextSource, control<QvxTextSourceController>},
    {SOURCE_TYPE_GRAPH, makeGraphSource, control<QvxGraphSourceController>},
    {SOURCE_TYPE_REFERENCE, makeReferenceSource, control<QvxReferenceSourceController>},
};

} // namespace

BaseSource* createSource(const SourceArguments& arguments)
{
    for (const auto& kind : kinds)
        if (kind.type == arguments.property->mType) return kind.make(arguments);
    return nullptr;
}

QvxSourceController* createController(QvxSourceType type, Graph::GraphAccess& graph, int sourceId)
{
    for (const auto& kind : kinds)
        if (kind.type == type) return kind.control(new SourceControllerPrivateData{graph, sourceId});
    return nullptr;
}

} // namespace QVXSDK::Source
