// Sources in the graph: made by kind, brought into the mixers, run on the graph's clock, taken out again.
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Graph/GraphImpl.h"
#include "qvxsdk/Graph/GraphLinks.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/Chain.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/MixMatrix.h"
#include "qvxsdk/Source/SourceHelper.h"
#include <algorithm>
#include <qvxsdk/Source/Controller/QvxSourceController.h>

namespace QVXSDK::Graph {

using namespace Source;

namespace {

const char logTag[] = "Graph";
constexpr unsigned waitingFrames = 4;
constexpr unsigned waitingSounds = 100; // of about 10 ms

// Where a source lies when nobody says so: at 0, 0 in its own size.
QvxResolution sizeOf(const SourceArguments& arguments, const QvxResolution& mixerSize)
{
    switch (arguments.property->mType) {
    case SOURCE_TYPE_VIDEO:
        return static_cast<const QvxVideoSourceProperty*>(arguments.property)->mResolution;
    case SOURCE_TYPE_IMAGE:
        return {arguments.media.mVideoTracks.at(0).mWidth, arguments.media.mVideoTracks.at(0).mHeight};
    case SOURCE_TYPE_SCREEN:
        return static_cast<const QvxScreenSourceProperty*>(arguments.property)->mScreen.mResolution;
    case SOURCE_TYPE_WINDOW: {
        const auto& window = static_cast<const QvxWindowSourceProperty*>(arguments.property)->mWindow;
        return {window.mWidth, window.mHeight};
    }
    case SOURCE_TYPE_TEXT:
        return static_cast<const QvxTextSourceProperty*>(arguments.property)->mParam.mSize;
    case SOURCE_TYPE_GRAPH:
        return arguments.otherGraph->getVideoFeature().mMixer.mValue.mResolution;
    case SOURCE_TYPE_REFERENCE:
        return mixerSize;
    default:
        return {};
    }
}

void releaseMixerPad(GstElement* mixer, GstPad*& pad)
{
    if (!pad) return;
    gst_element_release_request_pad(mixer, pad);
    gst_clear_object(&pad);
}

// Links the chain to a pad that is requested for it; the caller owns the reference.
GstPad* linkToMixer(const Chain& chain, GstElement* mixer, GstPad* pad)
{
    GstPad* const last = gst_element_get_static_pad(chain.last(), "src");
    const bool linked = last && gst_pad_link(last, pad) == GST_PAD_LINK_OK;
    if (last) gst_object_unref(last);
    if (!linked) releaseMixerPad(mixer, pad);
    return pad;
}

} // namespace

int GraphImpl::addSource(const QvxSourceProperty& property, GraphImpl* other,
                         const Mixer::QvxVideoOverlayInfo* overlay, int& sourceId)
{
    QVX_LOG(DEBUG, "Current pipeline state is %d.", getState());
    if (getState() == NotCreated) {
        QVX_LOG(WARNING, "Main pipeline is not ready yet.");
        return WRONG_STATE;
    }
    if (!SourceHelper::isSourcePropertyValid(property)) {
        QVX_LOG(WARNING, "Invalid property");
        return INVALID_PARAMETER;
    }
    if (overlay && !isVideoOverlayInfoValid(*overlay)) {
        QVX_LOG(WARNING, "Invalid video overlay parameter");
        return INVALID_PARAMETER;
    }
    sourceId = mNextSourceId++;
    SourceEntry entry;
    if (const int result = createSource(sourceId, property, other, entry); result != SUCCESS) return result;
    if (overlay && entry.overlay) entry.overlay = *overlay;
    if (isRunning()) {
        int result = connectSource(sourceId, entry);
        if (result == SUCCESS) result = runSourceUnlocked(sourceId, entry);
        if (result != SUCCESS) {
            disconnectSource(sourceId, entry);
            if (entry.shownGraph) GraphLinks::removeReader(this, entry.shownGraph);
            return result;
        }
    }
    mSources.emplace(sourceId, std::move(entry));
    mControllers[sourceId].reset(createController(property.mType, *this, sourceId));
    if (property.mType == SOURCE_TYPE_AUDIO) {
        const auto& device = static_cast<const QvxAudioSourceProperty&>(property).mDevice;
        if (Device::isNotToUseDevice(device))
            GraphLinks::addNotToUseAudioSource(device.mId.getString(), this, sourceId);
    }
    return SUCCESS;
}

SourceArguments GraphImpl::getSourceArguments(int sourceId, const QvxSourceProperty& property) const
{
    const auto& video = mFeature.mVideo.mValue;
    const auto& audioMixer = mFeature.mAudio.mValue.mMixer.mValue;
    SourceArguments arguments;
    arguments.graph = const_cast<GraphImpl*>(this);
    arguments.pipelineName = getName();
    arguments.sourceId = sourceId;
    arguments.property = &property;
    arguments.mixerFrameRate = video.mMixer.mValue.mFrameRate;
    arguments.mixerSampleRate = audioMixer.mSampleRate;
    arguments.mixerChannels = audioMixer.mChannels;
    arguments.api = video.mGraphicsAPI;
    arguments.hdr = video.mHDR.mEnabled;
    arguments.maxLuminance = video.mHDR.mValue.mToneMapping.mMaxLuminance;
    return arguments;
}

// Checks what its kind asks for, and makes the source without its pipeline.
int GraphImpl::createSource(int sourceId, const QvxSourceProperty& property, GraphImpl* other,
                            SourceEntry& entry)
{
    if (!isSourceValid(property.mType)) {
        QVX_LOG(WARNING, "Source type [%d] is not valid in graph.", property.mType);
        return INVALID_PARAMETER;
    }
    SourceArguments arguments = getSourceArguments(sourceId, property);
    int result = SUCCESS;
    if (property.mType == SOURCE_TYPE_IMAGE) result = addImageInfo(arguments);
    if (property.mType == SOURCE_TYPE_GRAPH) result = addShownGraph(arguments, other);
    if (property.mType == SOURCE_TYPE_REFERENCE) result = addReferencedSource(arguments, other);
    if (result != SUCCESS) return result;

    entry.shownGraph = property.mType == SOURCE_TYPE_GRAPH ? other : nullptr;
    entry.source.reset(Source::createSource(arguments));
    if (!entry.source) {
        if (entry.shownGraph) GraphLinks::removeReader(this, entry.shownGraph);
        QVX_LOG(WARNING, "Module is unsupported.");
        return NOT_SUPPORTED;
    }
    if (entry.source->hasVideo()) {
        entry.source->setReferenceClockElement(mBackgroundSource);
        if (hasVideoMixer() || isPassThroughMixer()) {
            entry.overlay.emplace();
            entry.overlay->mSize = sizeOf(arguments, mFeature.mVideo.mValue.mMixer.mValue.mResolution);
        }
    }
    return SUCCESS;
}

int GraphImpl::addImageInfo(SourceArguments& arguments) const
{
    enum Container { Jpeg = 7, Png = 8, Bmp = 9 };
    const auto& path = static_cast<const QvxImageSourceProperty*>(arguments.property)->mPath;
    const int result = MediaInfoParser::parse(path.getString(), arguments.media);
    if (result != SUCCESS || arguments.media.mContainer < Jpeg || arguments.media.mContainer > Bmp ||
        !arguments.media.mVideoTracks.size()) {
        QVX_LOG(WARNING, "Image format is not supported");
        return result != SUCCESS ? result : NOT_SUPPORTED;
    }
    return SUCCESS;
}

// Notes in GraphLinks that this graph shows the other one.
int GraphImpl::addShownGraph(SourceArguments& arguments, GraphImpl* other)
{
    const auto& property = *static_cast<const QvxGraphSourceProperty*>(arguments.property);
    if (!other || !other->isRunning()) {
        QVX_LOG(WARNING, "Can not add graph source if not running");
        return WRONG_STATE;
    }
    const QvxGraphFeature& shown = other->getGraphFeature();
    if (shown.mVideo.mEnabled && !other->hasVideoMixer()) {
        QVX_LOG(WARNING, "Can not add graph source if video mixer is disabled");
        return WRONG_STATE;
    }
    arguments.otherGraph = other;
    arguments.takeVideo = property.mVideo && mFeature.mVideo.mEnabled && shown.mVideo.mEnabled;
    arguments.takeAudio = property.mAudio && mFeature.mAudio.mEnabled && other->hasAudioMixer();
    if (!arguments.takeVideo && !arguments.takeAudio) {
        QVX_LOG(WARNING, "No video or audio output for the graph source.");
        return INVALID_PARAMETER;
    }
    if (!GraphLinks::addReader(this, other)) {
        QVX_LOG(WARNING, "A graph can not show itself.");
        return INVALID_PARAMETER;
    }
    return SUCCESS;
}

int GraphImpl::addReferencedSource(SourceArguments& arguments, GraphImpl* other)
{
    const int id = static_cast<const QvxReferenceSourceProperty*>(arguments.property)->mSourceId;
    if (!other || !other->isRunning()) {
        QVX_LOG(WARNING, "Can not add reference source if not running");
        return WRONG_STATE;
    }
    QvxSourceType type;
    GstCaps* caps = nullptr;
    if (!other->findReferable(id, type, caps)) {
        QVX_LOG(WARNING, "Unknown source ID %d.", id);
        return UNKNOWN_SOURCE_ID;
    }
    const char* refusal = nullptr;
    if (type != SOURCE_TYPE_VIDEO && type != SOURCE_TYPE_AUDIO)
        refusal = "Reference source is only support video/audio device source.";
    else if (type == SOURCE_TYPE_AUDIO && !hasAudioMixer())
        refusal = "The source is not support if audio mixer is disabled";
    else if (type == SOURCE_TYPE_VIDEO && !hasVideoMixer())
        refusal = "The source is not support if video mixer is disabled";
    if (refusal) {
        QVX_LOG(WARNING, "%s", refusal);
        if (caps) gst_caps_unref(caps);
        return INVALID_PARAMETER;
    }
    arguments.otherGraph = other;
    arguments.takeVideo = type == SOURCE_TYPE_VIDEO;
    arguments.takeAudio = type == SOURCE_TYPE_AUDIO;
    arguments.referenceCaps = caps;
    return SUCCESS;
}

int GraphImpl::connectSource(int sourceId, SourceEntry& entry)
{
    if (const int result = entry.source->createPipeline(); result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to create source graph.");
        return result;
    }
    int result = entry.source->hasVideo() ? connectVideo(entry) : SUCCESS;
    if (result == SUCCESS && entry.source->hasAudio()) result = connectAudio(entry);
    if (result != SUCCESS) QVX_LOG(WARNING, "Failed to connect source ID %d.", sourceId);
    return result;
}

int GraphImpl::connectVideo(SourceEntry& entry)
{
    Chain chain(getPipeline());
    GstElement* const first = chain.addProxySrc(waitingFrames);
    if (first) entry.source->attachProxySrc(first);
    int result = first ? SUCCESS : CREATE_FAILED;
    if (first && hasVideoMixer()) {
        entry.mixerPad = gst_element_request_pad_simple(mVideoMixer, "sink_%u");
        if (entry.overlay) setOverlayInfo(entry, *entry.overlay, true);
        entry.source->attachToMixer(entry.mixerPad);
        entry.mixerPad = linkToMixer(chain, mVideoMixer, entry.mixerPad);
        if (!entry.mixerPad) result = CREATE_FAILED;
    } else if (first) {
        result = createSingleSourceGraph(chain, entry);
    }
    entry.videoElements = chain.elements();
    if (result == SUCCESS) chain.play();
    return result;
}

int GraphImpl::connectAudio(SourceEntry& entry)
{
    const BaseSource& source = *entry.source;
    const auto& mixer = mFeature.mAudio.mValue.mMixer.mValue;
    Chain chain(getPipeline());
    GstElement* const first = chain.addProxySrc(waitingSounds);
    if (first && source.getSourceType() == SOURCE_TYPE_GRAPH)
        entry.source->attachAudioProxySrc(first);
    else if (first)
        entry.source->attachProxySrc(first);
    if (hasAudioMixer()) {
        // Converters that have nothing to do pass everything on.
        addMixMatrix(chain, source.getChannels(), mixer.mChannels);
        chain.add("audioconvert");
        chain.add("audioresample");
        chain.addCaps(
            GstHelper::createCaps(GstHelper::getInternalAudioFormat(), mixer.mSampleRate, mixer.mChannels));
        if (chain.isComplete())
            entry.audioMixerPad =
                linkToMixer(chain, mAudioMixer, gst_element_request_pad_simple(mAudioMixer, "sink_%u"));
    } else {
        mAudioTee = chain.add("tee");
        chain.add("queue");
        if (GstElement* const sink = chain.add("fakesink"))
            g_object_set(sink, "sync", FALSE, "async", FALSE, nullptr);
    }
    entry.audioElements = chain.elements();
    if (!chain.isComplete() || (hasAudioMixer() && !entry.audioMixerPad)) return CREATE_FAILED;
    chain.play();
    return SUCCESS;
}

int GraphImpl::runSource(int sourceId, SourceEntry& entry)
{
    entry.source->followClock(*this);
    const int result = entry.source->runPipeline();
    if (result != SUCCESS)
        QVX_LOG(WARNING, "Failed to run source pipeline.");
    else
        publishSource(sourceId, *entry.source);
    return result;
}

// Others may use the graph while a device is being opened, but not end it, and nobody knows the source yet.
int GraphImpl::runSourceUnlocked(int sourceId, SourceEntry& entry)
{
    ++mBusySources;
    entry.source->followClock(*this);
    mLock.unlock();
    const int result = entry.source->runPipeline();
    mLock.lock();
    --mBusySources;
    mSourceDone.notify_all();
    if (result != SUCCESS)
        QVX_LOG(WARNING, "Failed to run source pipeline.");
    else
        publishSource(sourceId, *entry.source);
    return result;
}

void GraphImpl::waitForBusySources()
{
    std::unique_lock lock(mLock, std::adopt_lock); // the caller's
    mSourceDone.wait(lock, [this] { return !mBusySources; });
    lock.release();
}

// A device may take its time to close. The source is gone from the mix at once, and the graph stays usable.
void GraphImpl::closeSourceUnlocked(SourceEntry& entry)
{
    if (entry.mixerPad) g_object_set(entry.mixerPad, "alpha", 0.0, nullptr);
    if (entry.audioMixerPad) g_object_set(entry.audioMixerPad, "mute", TRUE, nullptr);
    ++mBusySources;
    mLock.unlock();
    entry.source->destroyPipeline();
    mLock.lock();
    --mBusySources;
    mSourceDone.notify_all();
}

// Back to a source that is only registered. Its pipeline ends first; it never waits for the main one, which
// takes all that comes.
void GraphImpl::disconnectSource(int sourceId, SourceEntry& entry)
{
    withdrawSource(sourceId);
    entry.source->destroyPipeline();
    releaseMixerPad(mVideoMixer, entry.mixerPad);
    releaseMixerPad(mAudioMixer, entry.audioMixerPad);
    const auto drop = [](std::vector<GstElement*>& elements) {
        for (GstElement* element : elements) GstHelper::dropElement(element);
        elements.clear();
    };
    if (!entry.videoElements.empty() && !hasVideoMixer()) {
        mFPSMonitor.detach();
        mVideoMixer = mVideoTee = mVideoOutput = nullptr;
    }
    if (!entry.audioElements.empty() && !hasAudioMixer()) mAudioTee = nullptr;
    drop(entry.videoElements);
    drop(entry.audioElements);
}

int GraphImpl::removeSource(int sourceId)
{
    const auto found = mSources.find(sourceId);
    if (found == mSources.end()) {
        QVX_LOG(WARNING, "Unknown source ID %d.", sourceId);
        return UNKNOWN_SOURCE_ID;
    }
    // Without a mixer the source's own chain is what the outputs hang on.
    const char* refusal = nullptr;
    if (isRunning() && !found->second.audioElements.empty() && !hasAudioMixer())
        refusal = "Can not remove source if audio mixer is not enabled.";
    if (isRunning() && !found->second.videoElements.empty() && !hasVideoMixer())
        refusal = "Can not remove source if video mixer is not enabled.";
    if (refusal) {
        QVX_LOG(WARNING, "%s", refusal);
        return WRONG_STATE;
    }
    auto source = mSources.extract(found);
    mControllers.erase(sourceId);
    withdrawSource(sourceId);
    if (isRunning()) closeSourceUnlocked(source.mapped());
    releaseSource(sourceId, source.mapped());
    return SUCCESS;
}

// What the graph, and others, still know of a source that is no longer registered.
void GraphImpl::releaseSource(int sourceId, SourceEntry& entry)
{
    disconnectSource(sourceId, entry);
    if (entry.shownGraph) GraphLinks::removeReader(this, entry.shownGraph);
    GraphLinks::removeNotToUseAudioSource(this, sourceId);
    mCallbacks.cancel({CallbackQueue::SourceCall, sourceId});
}

BaseSource* GraphImpl::findSource(int sourceId)
{
    const auto found = mSources.find(sourceId);
    return found == mSources.end() ? nullptr : found->second.source.get();
}

BaseSource* GraphImpl::findFirstSource(QvxSourceType type) const
{
    for (const auto& [id, entry] : mSources)
        if (entry.source->getSourceType() == type) return entry.source.get();
    return nullptr;
}

BaseSource* GraphImpl::findPictureSource() const
{
    for (const auto& [id, entry] : mSources) {
        const QvxSourceType type = entry.source->getSourceType();
        if ((type == SOURCE_TYPE_VIDEO || type == SOURCE_TYPE_GRAPH) && entry.source->hasVideo())
            return entry.source.get();
    }
    return nullptr;
}

int GraphImpl::getSourceController(int sourceId, const Controller::QvxSourceController*& controller) const
{
    const auto found = mControllers.find(sourceId);
    if (found == mControllers.end()) {
        QVX_LOG(WARNING, "Unknown source ID %d.", sourceId);
        return UNKNOWN_SOURCE_ID;
    }
    controller = found->second.get();
    return SUCCESS;
}

// Only sources that play files could tell something, and this SDK has none.
int GraphImpl::getMediaInfo(int sourceId, QvxMediaInfo&) const
{
    if (!mSources.contains(sourceId)) {
        QVX_LOG(WARNING, "Unknown source ID %d.", sourceId);
        return UNKNOWN_SOURCE_ID;
    }
    QVX_LOG(WARNING, "Not supported.");
    return NOT_SUPPORTED;
}

} // namespace QVXSDK::Graph
