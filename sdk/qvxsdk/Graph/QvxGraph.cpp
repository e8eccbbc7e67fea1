// QvxGraph's operations, except those for encoders and outputs (QvxGraphOutputs.cpp).
#include "qvxsdk/Graph/GraphLinks.h"
#include "qvxsdk/Graph/HostCall.h"
#include "qvxsdk/Util/Text.h"
#include "qvxsdk/Util/ToString.h"
#include <qvxsdk/Graph/QvxGraph.h>
#include <qvxsdk/Source/QvxCaptureSourceProperty.h>

namespace QVXSDK::Graph {
namespace {

// The other graph of a graph or reference source.
GraphImpl* otherGraph(const Source::QvxSourceProperty& property)
{
    if (property.mType == Source::SOURCE_TYPE_GRAPH)
        return GraphImpl::of(static_cast<const Source::QvxGraphSourceProperty&>(property).mGraph);
    if (property.mType == Source::SOURCE_TYPE_REFERENCE)
        return GraphImpl::of(static_cast<const Source::QvxReferenceSourceProperty&>(property).mGraph);
    return nullptr;
}

} // namespace

// --- Life cycle ---------------------------------------------------------------------------------------

QvxGraph::QvxGraph(const QvxGraphFeature& feature)
{
    QVX_LOG(DEBUG, "Enter");
    // The address distinguishes the pipelines of graphs that exist at the same time.
    mImpl = std::make_unique<GraphImpl>(std::to_string(reinterpret_cast<std::uintptr_t>(this)), feature);
    GraphLinks::addGraph(this, mImpl.get());
    QVX_LOG(INFO, "Graph features: %s", toString(feature).c_str());
    QVX_LOG(DEBUG, "Leave");
}

QvxGraph::~QvxGraph()
{
    QVX_LOG_AS("~QvxGraph", DEBUG, "Enter");
    GraphLinks::removeGraph(this); // first, so that no other graph finds one that is being destroyed
    mImpl.reset();
    QVX_LOG_AS("~QvxGraph", DEBUG, "Leave");
}

const QvxGraphFeature& QvxGraph::getGraphFeature() const
{
    const HostCall call(__func__, *mImpl);
    return mImpl->getGraphFeature();
}

QvxResult QvxGraph::createGraph()
{
    const HostCall call(__func__, *mImpl);
    return call.locked("create graph", [](GraphImpl& graph) { return graph.createGraph(); });
}

QvxResult QvxGraph::runGraph()
{
    const HostCall call(__func__, *mImpl);
    return call.locked("run graph", [](GraphImpl& graph) { return graph.runGraph(); });
}

QvxResult QvxGraph::destroyGraph()
{
    const HostCall call(__func__, *mImpl);
    const QvxResult result = call.locked(
        "destroy graph", [](GraphImpl& graph, GraphSources::Lock& lock) { return graph.destroyGraph(lock); });
    if (result == SUCCESS) mImpl->getCallbacks().finishAll();
    return result;
}

// --- Mixer and HDR settings ---------------------------------------------------------------------------

QvxResult QvxGraph::setVideoMixerInfo(const Mixer::QvxVideoMixerParam& param)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "%s", toString(param).c_str());
    const QvxResult result = call.locked("set video mixer parameter",
                                         [&](GraphImpl& graph) { return graph.setVideoMixerInfo(param); });
    if (result == SUCCESS && !param.mFpsInfo.mEnabled) call.finish(CallbackQueue::MixerCall, 0);
    return result;
}

QvxResult QvxGraph::getVideoMixerInfo(Mixer::QvxVideoMixerParam& param)
{
    const HostCall call(__func__, *mImpl);
    return call.locked("get video mixer parameter",
                       [&](GraphImpl& graph) { return graph.getVideoMixerInfo(param); });
}

QvxResult QvxGraph::setAudioMixerInfo(const Mixer::QvxAudioMixerParam& param)
{
    const HostCall call(__func__, *mImpl);
    return call.locked("set audio mixer parameter",
                       [&](GraphImpl& graph) { return graph.setAudioMixerInfo(param); });
}

QvxResult QvxGraph::getAudioMixerInfo(Mixer::QvxAudioMixerParam& param)
{
    const HostCall call(__func__, *mImpl);
    return call.locked("get audio mixer parameter",
                       [&](GraphImpl& graph) { return graph.getAudioMixerInfo(param); });
}

QvxResult QvxGraph::setHDRToneMapping(const HDR::QvxHDRToneMapping& toneMapping)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Max luminance %d", toneMapping.mMaxLuminance);
    return call.locked("set HDR property",
                       [&](GraphImpl& graph) { return graph.setHDRToneMapping(toneMapping); });
}

QvxResult QvxGraph::getHDRToneMapping(HDR::QvxHDRToneMapping& toneMapping)
{
    const HostCall call(__func__, *mImpl);
    return call.locked("get HDR property",
                       [&](GraphImpl& graph) { return graph.getHDRToneMapping(toneMapping); });
}

// --- Sources ------------------------------------------------------------------------------------------

QvxResult QvxGraph::addSource(const Source::QvxSourceProperty& property, int& sourceId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Property: %s", toString(property).c_str());
    const QvxResult result = call.locked("add source", [&](GraphImpl& graph, GraphSources::Lock& lock) {
        return graph.getSources().add(lock, property, otherGraph(property), nullptr, sourceId);
    });
    if (result == SUCCESS) QVX_LOG(DEBUG, "Source ID is %d.", sourceId);
    return result;
}

QvxResult QvxGraph::addSource(const Source::QvxSourceProperty& property,
                              const Mixer::QvxVideoOverlayInfo& overlay, int& sourceId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Property: %s Overlay Info: %s", toString(property).c_str(), toString(overlay).c_str());
    const QvxResult result = call.locked("add source", [&](GraphImpl& graph, GraphSources::Lock& lock) {
        return graph.getSources().add(lock, property, otherGraph(property), &overlay, sourceId);
    });
    if (result == SUCCESS) QVX_LOG(DEBUG, "Source ID is %d.", sourceId);
    return result;
}

QvxResult QvxGraph::removeSource(int sourceId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Input source ID is %d.", sourceId);
    const QvxResult result = call.locked("remove source", [&](GraphImpl& graph, GraphSources::Lock& lock) {
        return graph.getSources().remove(lock, sourceId);
    });
    if (result == SUCCESS) call.finish(CallbackQueue::SourceCall, sourceId);
    return result;
}

const Source::Controller::QvxSourceController* QvxGraph::getSourceController(int sourceId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Input source ID is %d.", sourceId);
    const Source::Controller::QvxSourceController* controller = nullptr;
    std::ignore = call.locked("get source controller", [&](GraphImpl& graph) {
        return graph.getSources().getController(sourceId, controller);
    });
    return controller;
}

QvxResult QvxGraph::setVideoOverlayInfo(int sourceId, const Mixer::QvxVideoOverlayInfo& overlay)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Overlay info: %s", toString(overlay).c_str());
    return call.locked("set source overlay info",
                       [&](GraphImpl& graph) { return graph.getSources().setOverlay(sourceId, overlay); });
}

QvxResult QvxGraph::getVideoOverlayInfo(int sourceId, Mixer::QvxVideoOverlayInfo& overlay)
{
    const HostCall call(__func__, *mImpl);
    return call.locked("get source overlay info",
                       [&](GraphImpl& graph) { return graph.getSources().getOverlay(sourceId, overlay); });
}

QvxResult QvxGraph::getMediaInfo(int sourceId, QvxMediaInfo& info)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Input source ID is %d.", sourceId);
    return call.locked("get media info",
                       [&](GraphImpl& graph) { return graph.getSources().getMediaInfo(sourceId, info); });
}

// --- Previews -----------------------------------------------------------------------------------------

QvxResult QvxGraph::addPreview(std::uint64_t windowHandle, int& previewId)
{
    const HostCall call(__func__, *mImpl);
    return call.locked("add preview",
                       [&](GraphImpl& graph) { return graph.addPreview(windowHandle, previewId); });
}

QvxResult QvxGraph::removePreview(const int& previewId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Preview ID is %d", previewId);
    return call.locked("remove preview",
                       [&](GraphImpl& graph) { return graph.getPreviews().remove(previewId); });
}

QvxResult QvxGraph::startPreview()
{
    const HostCall call(__func__, *mImpl);
    return call.locked("start preview", [](GraphImpl& graph) { return graph.startPreview(); });
}

QvxResult QvxGraph::stopPreview()
{
    const HostCall call(__func__, *mImpl);
    return call.locked("stop preview",
                       [](GraphImpl& graph) { return graph.getPreviews().setRendering(false); });
}

// --- Animations: their module is not part of this SDK --------------------------------------------------

QvxResult QvxGraph::enableAnimation(AnimationCallback, void*)
{
    return HostCall(__func__, *mImpl).report("enable animation", MODULE_NOT_LOADED);
}

QvxResult QvxGraph::disableAnimation()
{
    return HostCall(__func__, *mImpl).report("disable animation", MODULE_NOT_LOADED);
}

QvxResult QvxGraph::addAnimation(const wchar_t* path, int&)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Animation Path: %s", utf8FromWide(path).c_str());
    return call.report("add animation", MODULE_NOT_LOADED);
}

QvxResult QvxGraph::removeAnimation(int animationId)
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Animation ID: %d", animationId);
    return call.report("remove animation", MODULE_NOT_LOADED);
}

// --- Snapshot -----------------------------------------------------------------------------------------

QvxResult QvxGraph::takeSnapshot(const QvxImageFormat& format, const wchar_t* path) const
{
    const HostCall call(__func__, *mImpl);
    QVX_LOG(INFO, "Snapshot format: %d, Path: \"%s\"", format, utf8FromWide(path).c_str());
    return call.report("take snapshot", mImpl->takeSnapshot(format, path));
}

QvxList<QvxGraphicsAPI> QvxGraphicsAPIInfo::getSupportedGraphicsAPI()
{
    QvxList<QvxGraphicsAPI> supported;
    const GstPtr<GstElementFactory> mixer(gst_is_initialized() ? gst_element_factory_find("d3d11compositor")
                                                               : nullptr);
    if (mixer) supported.pushBack(GRAPHICS_API_D3D11);
    return supported;
}

} // namespace QVXSDK::Graph
