#include "qvxsdk/Graph/GraphSources.h"
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Graph/GraphFeature.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Graph/GraphLinks.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/SourceHelper.h"
#include <algorithm>
#include <ranges>

namespace QVXSDK::Graph {

using namespace Source;
using Overlay = Mixer::QvxVideoOverlayInfo;

namespace {

const char logTag[] = "Graph";

QvxResult addImageInfo(SourceArguments& arguments)
{
    enum Container { Jpeg = 7, Png = 8, Bmp = 9 };
    const auto& path = static_cast<const QvxImageSourceProperty*>(arguments.property)->mPath;
    const QvxResult result = MediaInfoParser::parse(path.getString(), arguments.media);
    if (result != SUCCESS || arguments.media.mContainer < Jpeg || arguments.media.mContainer > Bmp ||
        !arguments.media.mVideoTracks.size()) {
        QVX_LOG(WARNING, "Image format is not supported");
        return result != SUCCESS ? result : NOT_SUPPORTED;
    }
    return SUCCESS;
}

QvxResult addReferencedSource(SourceArguments& arguments, const QvxGraphFeature& feature, GraphImpl* other)
{
    const int id = static_cast<const QvxReferenceSourceProperty*>(arguments.property)->mSourceId;
    if (!other || !other->isRunning()) {
        QVX_LOG(WARNING, "Can not add reference source if not running");
        return WRONG_STATE;
    }
    auto referenced = other->getReferences().find(id);
    if (!referenced) {
        QVX_LOG(WARNING, "Unknown source ID %d.", id);
        return UNKNOWN_SOURCE_ID;
    }
    arguments.takeVideo = referenced->type == SOURCE_TYPE_VIDEO;
    arguments.takeAudio = referenced->type == SOURCE_TYPE_AUDIO;
    const char* refusal = nullptr;
    if (!arguments.takeVideo && !arguments.takeAudio)
        refusal = "Reference source is only support video/audio device source.";
    else if (arguments.takeAudio && !hasAudioMixer(feature))
        refusal = "The source is not support if audio mixer is disabled";
    else if (arguments.takeVideo && !hasVideoMixer(feature))
        refusal = "The source is not support if video mixer is disabled";
    if (refusal) {
        QVX_LOG(WARNING, "%s", refusal);
        return INVALID_PARAMETER;
    }
    arguments.otherGraph = other;
    arguments.referenceCaps = referenced->caps.release();
    return SUCCESS;
}

// Writes everything but the z-order.
void applyOverlay(GstPad* mixerPad, const Overlay& overlay)
{
    g_object_set(mixerPad, "xpos", overlay.mX, "ypos", overlay.mY, "width", overlay.mSize.mWidth, "height",
                 overlay.mSize.mHeight, "crop-left", overlay.mCropLeft, "crop-top", overlay.mCropTop,
                 "crop-right", overlay.mCropRight, "crop-bottom", overlay.mCropBottom, "alpha",
                 overlay.mAlpha / 100.0, "flip-method", GstHelper::getFlipMethod(overlay.mFlip), nullptr);
}

// Call this first: a source that appears takes the place of the one that it replaces.
void applyZOrder(GstPad* mixerPad, int zOrder)
{
    g_object_set(mixerPad, "zorder", guint(std::max(zOrder, 0)), nullptr);
}

// Without a z-order from the host, the mixer puts the newest source on top.
void placeSource(GstPad* mixerPad, BaseSource& source, Overlay& overlay)
{
    // The crop is in pixels of the camera, whose frames super resolution may enlarge at any time, or of the
    // image file, which may be scaled down as it is read.
    const QvxSourceType type = source.getSourceType();
    if (type == SOURCE_TYPE_VIDEO || type == SOURCE_TYPE_REFERENCE || type == SOURCE_TYPE_IMAGE)
        g_object_set(mixerPad, "crop-base-width", source.getResolution().mWidth, "crop-base-height",
                     source.getResolution().mHeight, nullptr);
    if (overlay.mZOrder)
        applyZOrder(mixerPad, overlay.mZOrder);
    else
        g_object_get(mixerPad, "zorder", &overlay.mZOrder, nullptr);
    applyOverlay(mixerPad, overlay);
    source.setFlipMethod(overlay.mFlip);
    source.attachToMixer(mixerPad);
}

} // namespace

GraphSources::GraphSources(GraphImpl& graph, VideoStage& video, AudioStage& audio)
    : mGraph(graph), mFeature(graph.getGraphFeature()), mLinks(graph, mFeature, video, audio)
{
}

// --- Adding ---------------------------------------------------------------------------------------------

QvxResult GraphSources::add(Lock& lock, const QvxSourceProperty& property, GraphImpl* other,
                            const Overlay* overlay, int& sourceId)
{
    QVX_LOG_AS("addSource", DEBUG, "Current pipeline state is %d.", mGraph.getState());
    if (mGraph.getState() == BasePipeline::NotCreated) {
        QVX_LOG_AS("addSource", WARNING, "Main pipeline is not ready yet.");
        return WRONG_STATE;
    }
    if (!SourceHelper::isSourcePropertyValid(property)) {
        QVX_LOG_AS("addSource", WARNING, "Invalid property");
        return INVALID_PARAMETER;
    }
    if (overlay && !isVideoOverlayInfoValid(*overlay)) {
        QVX_LOG_AS("addSource", WARNING, "Invalid video overlay parameter");
        return INVALID_PARAMETER;
    }
    const int id = sourceId = mNextSourceId++;
    Entry entry;
    if (const QvxResult result = createSource(lock, id, property, other, entry); result != SUCCESS)
        return result;
    if (overlay && entry.overlay) entry.overlay = *overlay;
    if (mGraph.isRunning()) {
        // A graph source opens no device, and must be registered before another can claim the video tee.
        const bool opensDevice = !entry.feeds;
        QvxResult result =
            opensDevice ? withoutLock(lock, [&] { return entry.source->openDevice(); }) : SUCCESS;
        if (result == SUCCESS) result = connectSource(id, entry);
        if (result == SUCCESS) result = runSource(id, entry, opensDevice ? &lock : nullptr);
        if (result != SUCCESS) {
            releaseSource(id, entry);
            return result;
        }
    }
    entry.controller.reset(createController(property.mType, mGraph, id));
    mSources.emplace(id, std::move(entry));
    if (property.mType == SOURCE_TYPE_AUDIO) {
        const auto& device = static_cast<const QvxAudioSourceProperty&>(property).mDevice;
        if (Device::isNotToUseDevice(device))
            GraphLinks::addNotToUseAudioSource(device.mId.getString(), &mGraph, id);
    }
    return SUCCESS;
}

// Graph and reference sources have conditions of their own, in createSource.
bool GraphSources::isSourceValid(QvxSourceType type) const
{
    const char* refusal = nullptr;
    const bool isAudio = type == SOURCE_TYPE_AUDIO || type == SOURCE_TYPE_DESKTOP_AUDIO;
    if (type == SOURCE_TYPE_VIDEO && !mFeature.mVideo.mEnabled)
        refusal = "The graph is not support video.";
    else if (type == SOURCE_TYPE_VIDEO && !hasVideoMixer(mFeature) && findVideoSource())
        refusal = "The graph supports only one video.";
    else if (isAudio && !mFeature.mAudio.mEnabled)
        refusal = "The graph is not support audio.";
    else if (type == SOURCE_TYPE_AUDIO && !hasAudioMixer(mFeature) && findFirst(SOURCE_TYPE_AUDIO))
        refusal = "The graph supports only one audio.";
    else if (needsVideoMixer(type) && !hasVideoMixer(mFeature))
        refusal = "The source is not support if video mixer is disabled";
    else if (mGraph.isRunning() && type == SOURCE_TYPE_VIDEO && !hasVideoMixer(mFeature))
        refusal = "Add source before graph running if the video mixer is not enabled";
    else if (mGraph.isRunning() && isAudio && !hasAudioMixer(mFeature))
        refusal = "Add source before graph running if the audio mixer is not enabled";
    if (refusal) QVX_LOG(WARNING, "%s", refusal);
    return !refusal;
}

// Creates the source object, without its pipeline.
QvxResult GraphSources::createSource(Lock& lock, int sourceId, const QvxSourceProperty& property,
                                     GraphImpl* other, Entry& entry)
{
    if (!isSourceValid(property.mType)) {
        QVX_LOG_AS("addSource", WARNING, "Source type [%d] is not valid in graph.", property.mType);
        return INVALID_PARAMETER;
    }
    const auto& video = mFeature.mVideo.mValue;
    const auto& audioMixer = mFeature.mAudio.mValue.mMixer.mValue;
    SourceArguments arguments;
    arguments.graph = &mGraph;
    arguments.pipelineName = mGraph.getName();
    arguments.sourceId = sourceId;
    arguments.property = &property;
    arguments.mixerFrameRate = video.mMixer.mValue.mFrameRate;
    arguments.mixerSampleRate = audioMixer.mSampleRate;
    arguments.mixerChannels = audioMixer.mChannels;
    arguments.api = video.mGraphicsAPI;
    arguments.hdr = video.mHDR.mEnabled;
    arguments.maxLuminance = video.mHDR.mValue.mToneMapping.mMaxLuminance;

    QvxResult result = SUCCESS;
    if (property.mType == SOURCE_TYPE_IMAGE)
        result = withoutLock(lock, [&] { return addImageInfo(arguments); });
    if (property.mType == SOURCE_TYPE_GRAPH) result = addShownGraph(arguments, other);
    if (property.mType == SOURCE_TYPE_REFERENCE) result = addReferencedSource(arguments, mFeature, other);
    if (result != SUCCESS) return result;

    entry.source.reset(Source::createSource(arguments));
    if (!entry.source) {
        QVX_LOG_AS("addSource", WARNING, "Module is unsupported.");
        return NOT_SUPPORTED;
    }
    if (property.mType == SOURCE_TYPE_GRAPH) {
        entry.shownGraph = other;
        entry.feeds = {other->getVideoFeed(), other->getAudioFeed()};
    }
    if (entry.source->hasVideo() && video.mMixer.mEnabled) {
        const bool fillsCanvas = property.mType == SOURCE_TYPE_REFERENCE;
        entry.overlay.emplace().mSize =
            fillsCanvas ? video.mMixer.mValue.mResolution : entry.source->getResolution();
    }
    return SUCCESS;
}

// On success, GraphLinks records that this graph shows the other one.
QvxResult GraphSources::addShownGraph(SourceArguments& arguments, GraphImpl* other)
{
    const auto& property = *static_cast<const QvxGraphSourceProperty*>(arguments.property);
    if (!other || !other->isRunning()) {
        QVX_LOG(WARNING, "Can not add graph source if not running");
        return WRONG_STATE;
    }
    const QvxGraphFeature& shown = other->getGraphFeature();
    if (shown.mVideo.mEnabled && !hasVideoMixer(shown)) {
        QVX_LOG(WARNING, "Can not add graph source if video mixer is disabled");
        return WRONG_STATE;
    }
    arguments.otherGraph = other;
    arguments.takeVideo = property.mVideo && mFeature.mVideo.mEnabled && shown.mVideo.mEnabled;
    std::optional<SourceReferences::Description> microphone; // of a graph that passes on only one
    if (shown.mAudio.mEnabled && !hasAudioMixer(shown)) microphone = other->getReferences().findNewestAudio();
    arguments.takeAudio = property.mAudio && mFeature.mAudio.mEnabled && (hasAudioMixer(shown) || microphone);
    if (!arguments.takeVideo && !arguments.takeAudio) {
        QVX_LOG(WARNING, "No video or audio output for the graph source.");
        return INVALID_PARAMETER;
    }
    if (arguments.takeVideo && !hasVideoMixer(mFeature) && findVideoSource()) {
        QVX_LOG(WARNING, "The graph supports only one video.");
        arguments.takeVideo = false;
        if (!arguments.takeAudio) return FAILED;
    }
    if (!GraphLinks::addReader(&mGraph, other)) {
        QVX_LOG(WARNING, "A graph can not show itself.");
        return INVALID_PARAMETER;
    }
    if (microphone) arguments.referenceCaps = microphone->caps.release();
    return SUCCESS;
}

// --- Running --------------------------------------------------------------------------------------------

QvxResult GraphSources::connectAll()
{
    for (auto& [id, entry] : mSources) {
        QVX_LOG(DEBUG, "Going to run source ID %d.", id);
        if (const QvxResult result = connectSource(id, entry); result != SUCCESS) return result;
    }
    return SUCCESS;
}

QvxResult GraphSources::runAll()
{
    for (auto& [id, entry] : mSources) {
        if (const QvxResult result = runSource(id, entry); result != SUCCESS) {
            QVX_LOG(WARNING, "Failed to run source ID %d.", id);
            return result;
        }
        QVX_LOG(DEBUG, "Run source ID %d successfully.", id);
    }
    return SUCCESS;
}

QvxResult GraphSources::connectSource(int sourceId, Entry& entry)
{
    if (const QvxResult result = entry.source->createPipeline(); result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to create source graph.");
        return result;
    }
    const QvxResult result =
        mLinks.link(mGraph.getPipeline(), *entry.source, entry.feeds ? &*entry.feeds : nullptr, entry.link,
                    [&](GstPad* mixerPad) { placeSource(mixerPad, *entry.source, *entry.overlay); });
    if (result != SUCCESS) QVX_LOG(WARNING, "Failed to connect source ID %d.", sourceId);
    return result;
}

QvxResult GraphSources::runSource(int sourceId, Entry& entry, Lock* released)
{
    entry.source->followClock(mGraph);
    const auto run = [&] { return entry.source->runPipeline(); };
    const QvxResult result = released ? withoutLock(*released, run) : run();
    if (result == SUCCESS)
        mGraph.getReferences().publish(sourceId, *entry.source);
    else
        QVX_LOG(WARNING, "Failed to run source pipeline.");
    return result;
}

// Other threads may use the graph meanwhile, but not destroy it.
QvxResult GraphSources::withoutLock(Lock& lock, const std::function<QvxResult()>& work)
{
    ++mUnsettled;
    lock.unlock();
    const QvxResult result = work();
    lock.lock();
    --mUnsettled;
    mSettled.notify_all();
    return result;
}

void GraphSources::waitUntilSettled(Lock& lock)
{
    mSettled.wait(lock, [this] { return !mUnsettled; });
}

// --- Removing -------------------------------------------------------------------------------------------

QvxResult GraphSources::remove(Lock& lock, int sourceId)
{
    const Entry* const found = findEntry("removeSource", sourceId);
    if (!found) return UNKNOWN_SOURCE_ID;
    const QvxSourceType type = found->source->getSourceType();
    const char* refusal = nullptr;
    if (type == SOURCE_TYPE_AUDIO && !hasAudioMixer(mFeature))
        refusal = "Can not remove source if audio mixer is not enabled.";
    if (type == SOURCE_TYPE_VIDEO && !hasVideoMixer(mFeature))
        refusal = "Can not remove source if video mixer is not enabled.";
    if (refusal && mGraph.isRunning()) {
        QVX_LOG_AS("removeSource", WARNING, "%s", refusal);
        return WRONG_STATE;
    }
    Entry entry = std::move(mSources.extract(sourceId).mapped());
    if (mGraph.isRunning()) {
        mGraph.getReferences().withdraw(sourceId);
        entry.source->endReferences();
        mLinks.hide(entry.link);
        // The source goes either way, and a failure is logged.
        std::ignore = withoutLock(lock, [&] { return entry.source->destroyPipeline(); });
    }
    releaseSource(sourceId, entry);
    return SUCCESS;
}

// The source's pipeline stops first; it never waits for the main one, which accepts everything.
void GraphSources::disconnectSource(int sourceId, Entry& entry)
{
    mGraph.getReferences().withdraw(sourceId);
    entry.source->endReferences();
    entry.source->endPipeline();
    mLinks.unlink(entry.link);
}

void GraphSources::releaseSource(int sourceId, Entry& entry)
{
    disconnectSource(sourceId, entry);
    if (entry.shownGraph) GraphLinks::removeReader(&mGraph, entry.shownGraph);
    GraphLinks::removeNotToUseAudioSource(&mGraph, sourceId);
    mGraph.getCallbacks().cancel({CallbackQueue::SourceCall, sourceId});
}

void GraphSources::disconnectAll()
{
    for (auto& [id, entry] : mSources) disconnectSource(id, entry);
}

void GraphSources::release()
{
    for (auto& [id, entry] : std::exchange(mSources, {})) releaseSource(id, entry);
    mLinks.dropKeptLink();
}

// --- Settings and queries -------------------------------------------------------------------------------

QvxResult GraphSources::getOverlay(int sourceId, Overlay& overlay)
{
    const Entry* const entry = findEntry("getVideoOverlayInfo", sourceId);
    if (!entry) return UNKNOWN_SOURCE_ID;
    if (!hasVideoMixer(mFeature) && !isPassThroughMixer(mFeature)) {
        QVX_LOG(WARNING, "Overlay is not supported if video mixer is disabled");
        return NOT_SUPPORTED;
    }
    // A graph source can be placed, but hosts rely on this failure to tell it from their own layers.
    if (!entry->overlay || entry->shownGraph) {
        QVX_LOG(WARNING, "Source type [%d] is not supported", entry->source->getSourceType());
        return NOT_SUPPORTED;
    }
    overlay = *entry->overlay;
    return SUCCESS;
}

QvxResult GraphSources::setOverlay(int sourceId, const Overlay& overlay)
{
    Entry* const entry = findEntry("setVideoOverlayInfo", sourceId);
    if (!entry) return UNKNOWN_SOURCE_ID;
    if (!isVideoOverlayInfoValid(overlay)) {
        QVX_LOG(WARNING, "Invalid video overlay info");
        return INVALID_PARAMETER;
    }
    if (!entry->overlay) {
        if (entry->source->hasVideo())
            QVX_LOG(WARNING, "video mixer is not enabled");
        else
            QVX_LOG(WARNING, "Source type [%d] is not supported", entry->source->getSourceType());
        return NOT_SUPPORTED;
    }
    if (GstPad* const pad = entry->link.video.mixerPad.get()) {
        if (overlay.mZOrder != entry->overlay->mZOrder) applyZOrder(pad, overlay.mZOrder);
        applyOverlay(pad, overlay);
        if (overlay.mFlip != entry->overlay->mFlip) entry->source->setFlipMethod(overlay.mFlip);
    }
    entry->overlay = overlay;
    return SUCCESS;
}

void GraphSources::setMaxLuminance(int nits)
{
    for (auto& [id, entry] : mSources) entry.source->setPreviewMaxLuminance(nits);
}

QvxResult GraphSources::getController(int sourceId, const Controller::QvxSourceController*& controller)
{
    const Entry* const entry = findEntry("getSourceController", sourceId);
    if (!entry) return UNKNOWN_SOURCE_ID;
    controller = entry->controller.get();
    return SUCCESS;
}

// Only sources that play media files have this information, and this SDK has none.
QvxResult GraphSources::getMediaInfo(int sourceId, QvxMediaInfo&)
{
    if (!findEntry(__func__, sourceId)) return UNKNOWN_SOURCE_ID;
    QVX_LOG(WARNING, "Not supported.");
    return NOT_SUPPORTED;
}

GraphSources::Entry* GraphSources::findEntry(const char* caller, int sourceId)
{
    const auto found = mSources.find(sourceId);
    if (found != mSources.end()) return &found->second;
    QVX_LOG_AS(caller, WARNING, "Unknown source ID %d.", sourceId);
    return nullptr;
}

BaseSource* GraphSources::find(int sourceId) const
{
    const auto found = mSources.find(sourceId);
    return found == mSources.end() ? nullptr : found->second.source.get();
}

BaseSource* GraphSources::findFirst(QvxSourceType type) const
{
    for (const auto& [id, entry] : mSources)
        if (entry.source->getSourceType() == type) return entry.source.get();
    return nullptr;
}

BaseSource* GraphSources::findLastAudio() const
{
    for (const auto& [id, entry] : mSources | std::views::reverse)
        if (entry.source->hasAudio()) return entry.source.get();
    return nullptr;
}

BaseSource* GraphSources::findVideoSource() const
{
    for (const auto& [id, entry] : mSources)
        if (entry.source->hasVideo()) return entry.source.get();
    return nullptr;
}

std::optional<SourceLinks::VideoFormat> GraphSources::getSingleVideoFormat() const
{
    const BaseSource* const source = findVideoSource();
    if (mLinks.getSingleFormat() || !source) return mLinks.getSingleFormat();
    return SourceLinks::VideoFormat{source->getResolution(), source->getFrameRate()};
}

} // namespace QVXSDK::Graph
