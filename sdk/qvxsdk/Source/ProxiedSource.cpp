#include "qvxsdk/Source/ProxiedSource.h"
#include "qvxsdk/DataFlow/Snapshot.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"
#include <memory>

namespace QVXSDK::Source {
namespace {

const char logTag[] = "BaseSource";
constexpr float sdrExposure = 0.6f; // of an SDR source in an HDR mix

} // namespace

ProxiedSource::ProxiedSource(const SourceArguments& arguments, bool waitForRunning)
    : BaseSource(arguments.pipelineName, waitForRunning, false), mGraph(*arguments.graph),
      mSourceId(arguments.sourceId), mApi(arguments.api), mHDRGraph(arguments.hdr)
{
}

void ProxiedSource::attachProxySrc(GstElement* proxysrc)
{
    g_object_set(proxysrc, "proxysink", mOutputSink, nullptr);
}

QvxResult ProxiedSource::finishOutput(Chain& chain)
{
    mErrorPosted = false;
    mOutputSink = chain.add("proxysink");
    return chain.isComplete() ? SUCCESS : CREATE_FAILED;
}

void ProxiedSource::offerReferences(GstElement* tee)
{
    mReferenceTee = tee;
    mReferences.clear();
}

// No queue is needed: the one inside "proxysrc" never blocks this pipeline.
void ProxiedSource::addReferenceProxyBranch(const void* reference, GstElement* proxysrc)
{
    if (getState() == NotCreated || !mReferenceTee || mReferences.contains(reference)) return;
    Chain branch(getPipeline());
    GstElement* const sink = branch.add("proxysink");
    if (!sink) return;
    g_object_set(proxysrc, "proxysink", sink, nullptr);
    branch.play();
    Graph::linkToTee(mReferenceTee, sink);
    mReferences.emplace(reference, sink);
}

void ProxiedSource::removeReference(const void* reference)
{
    const auto found = mReferences.find(reference);
    if (found == mReferences.end()) return;
    if (getState() != NotCreated) {
        Graph::unlinkFromTee(found->second);
        GstHelper::dropElement(found->second);
    }
    mReferences.erase(found);
}

void ProxiedSource::endReferences()
{
    for (const auto& [reference, branch] : mReferences) Graph::endTeeBranch(branch);
    mReferences.clear();
}

void ProxiedSource::postEvent(QvxSourceEvent event, const Event::QvxSourceEventMessage* message)
{
    const QvxSourceProperty& property = getProperty();
    if (!property.mEventCallback) return;
    // A queued event is delivered even if the source is destroyed meanwhile, so it must not refer to this
    // object.
    const std::shared_ptr<const Event::QvxSourceEventMessage> copy(message ? message->clone() : nullptr);
    callbacks().post(callbackOwner(),
                     [callback = property.mEventCallback, user = property.mUserData, id = mSourceId, event,
                      copy] { callback(id, event, copy.get(), user); });
}

void ProxiedSource::postFirstError(GstMessage* message)
{
    if (GST_MESSAGE_TYPE(message) != GST_MESSAGE_ERROR || mErrorPosted) return;
    mErrorPosted = true;
    postEvent(Event::SOURCE_EVENT_ERROR);
}

// --- Pictures ------------------------------------------------------------------------------------------

VideoOnlySource::VideoOnlySource(const SourceArguments& arguments, bool waitForRunning)
    : ProxiedSource(arguments, waitForRunning), mFPSMonitor(callbacks(), callbackOwner())
{
}

QvxResult VideoOnlySource::setFPSInfo(const QvxFeature<QvxSourceFPS>& info)
{
    mFPS = info;
    mFPSMonitor.setCallback(info, mSourceId);
    return SUCCESS;
}

void VideoOnlySource::addTexture(Chain& chain, bool tenBit)
{
    chain.add(GstHelper::getUploadName(mApi));
    addGraphFormat(chain, tenBit);
}

void VideoOnlySource::addGraphFormat(Chain& chain, bool tenBit)
{
    chain.add(GstHelper::getConvertName(mApi));
    chain.addCaps(parseCaps("video/x-raw" + GstHelper::getMemoryName(mApi) +
                            ", format=" + GstHelper::getFormatName(mApi, tenBit)));
}

QvxResult VideoOnlySource::finishVideo(Chain& chain, bool isHDR)
{
    if (mHDRGraph && !isHDR)
        if (GstElement* const curve = chain.add("qvxd3d11sdr2hdr"))
            g_object_set(curve, "exposure", sdrExposure, nullptr);
    const QvxResult result = finishOutput(chain);
    if (result == SUCCESS) watch(mOutputSink, "sink");
    return result;
}

void VideoOnlySource::watch(GstElement* element, const char* pad)
{
    mWatched.reset(gst_element_get_static_pad(element, pad));
    mFPSMonitor.attach(mWatched.get());
}

QvxResult VideoOnlySource::postdestroyPipeline()
{
    mFPSMonitor.detach();
    mWatched.reset();
    return SUCCESS;
}

Unlocked VideoOnlySource::takeSnapshot(const QvxImageFormat& format, const wchar_t* path)
{
    if (getState() != Running) {
        QVX_LOG(WARNING, "Source is not running.");
        return [] { return NOT_RUNNING; };
    }
    if (!mWatched) {
        QVX_LOG(WARNING, "Snapshot pad or appsink is not set.");
        return [] { return OPERATION_FAILED; };
    }
    const std::shared_ptr<GstPad> pad = vc::addRef(mWatched.get());
    const int maxLuminance = mGraph.getVideoFeature().mHDR.mValue.mToneMapping.mMaxLuminance;
    return [pad, name = getName(), format, maxLuminance, file = std::wstring(path ? path : L""),
            demand = mGraph.getVideoFeed().demand] {
        const DataFlow::Demand::Claim claim(demand); // the sources of an idle graph hold their frames back
        return DataFlow::Snapshot::fromPad(name, pad.get(), format, file.c_str(), maxLuminance);
    };
}

} // namespace QVXSDK::Source
