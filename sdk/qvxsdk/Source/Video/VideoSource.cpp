#include "qvxsdk/Source/Video/VideoSource.h"
#include "platform/devices/capture.h"
#include "platform/devices/describe.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/DataFlow/FrameGate.h"
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Source/Video/SourceRecord.h"
#include "qvxsdk/Source/Video/VirtualCameraCapture.h"
#include <qvxsdk/Device/Manager/QvxDeviceManager.h>

namespace QVXSDK::Source {
namespace {

const char logTag[] = "VideoSource";
constexpr unsigned waitingFrames = 2;
constexpr guint frameThreads = 1;       // "thread-type" of FFmpeg's decoders
constexpr int fullRangeJpegCamera = 24; // a model that isFullRangeJpegModel does not list

bool isCoded(QvxVideoFormat format)
{
    return format == VIDEO_FORMAT_H264 || format == VIDEO_FORMAT_H265;
}

// 4K30 at 80 Mbit/s takes a whole core.
bool isTooMuchForOneCore(const QvxResolution& size, const QvxFrameRate& rate)
{
    return double(size.mWidth) * size.mHeight * rate.mNumerator / rate.mDenominator > 1920. * 1080 * 60;
}

} // namespace

VideoSource::VideoSource(const SourceArguments& arguments)
    : SourceOf(arguments), mModel(Device::SupportedDeviceTable::getModelId(mProperty.mDevice)),
      mPreviewLuminance(arguments.maxLuminance),
      mEffects(mProperty.mProcessorParam, mProperty.mResolution, arguments.api),
      mFaceDetection(callbacks(), callbackOwner(), mEffects, mDemand),
      mFrameReader(callbacks(), callbackOwner())
{
    mFaceDetection.setParam(mProperty.mFaceDetection);
}

VideoSource::~VideoSource()
{
    endPipeline();
}

QvxResult VideoSource::implementPipeline()
{
    Chain chain(getPipeline());
    if (const QvxResult result = addCapture(chain); result != SUCCESS) return result;
    if (mProperty.mBufferingTimeMS > 0) addOption(chain, mStabilizer);
    applyBuffering();
    if (mProperty.mFreeze) addOption(chain, mFreeze);

    mQueue = chain.addQueue(waitingFrames);
    if (mProperty.mFaceDetection.mEnabled) addOption(chain, mFaces);
    if (mFaces.element) mFaceDetection.configure(mFaces.element, mFlip);
    // 10 bits are kept up to the tone mapper's position, because it can be switched on at any time.
    addTexture(chain, isHDRSignal() || mProperty.mFormat == VIDEO_FORMAT_P010);
    mUploaded = chain.last();
    if (mProperty.mHDR2SDR.mEnabled) {
        addOption(chain, mTenBits);
        addOption(chain, mHDRToSDR);
    }
    applyToneMapping();
    addGraphFormat(chain, mProperty.mHDRGraph);
    mRecordTee = chain.add("tee");
    chain.addQueue(waitingFrames); // slow effects must not hold up the source recording
    if (!chain.isComplete()) return CREATE_FAILED;
    mEffects.build(chain);
    mOutputTee = chain.add("tee");
    offerReferences(mOutputTee);
    const QvxResult result = finishVideo(chain, mProperty.mHDRGraph);
    if (result != SUCCESS) return result;
    watch(mColours, "src");
    followDemand();
    return SUCCESS;
}

void VideoSource::followDemand()
{
    mDemand.claimForBranchesOf(mRecordTee);
    mDemand.claimForBranchesOf(mOutputTee);
    mGate = DataFlow::gateFrames(mQueue, mDemand);
    mGraphObserver = mGraph.getVideoFeed().demand.observe([this](DataFlow::Demand::Level level) {
        mGraphClaim.set(level);
        if (level == DataFlow::Demand::Thumbnail) mDemand.requestFrame();
    });
}

QvxResult VideoSource::openDevice()
{
    // Look the device up by id: the host's stored path may be stale.
    Device::QvxVideoSourceDevice device;
    static_cast<Device::QvxDevice&>(device) = mProperty.mDevice;
    const bool isListed = Device::Manager::QvxDeviceManager::getVideoSourceDevice(
                              mProperty.mDevice.mId.getString(), device) == SUCCESS;
    // PipeWire would connect a source to any other camera in place of one that is absent.
    mVirtualNode = isListed ? vc::devices::virtualCameraNode(device.mPath.getString()) : std::nullopt;
    if (mVirtualNode) return SUCCESS;
    if (Device::findCaptureFilter(device.mPath.getString(), mNode) != SUCCESS) {
        QVX_LOG(WARNING, "Failed to create video source.");
        return PORT_OPEN_FAILED;
    }
    // The pipeline would only report a busy device after it has started.
    mReservation = vc::devices::reserve(mNode);
    if (mReservation) return SUCCESS;
    QVX_LOG(WARNING, "%s is in use.", mNode.c_str());
    return DEVICE_NOT_OPENED;
}

QvxResult VideoSource::addCapture(Chain& chain)
{
    if (!mReservation)
        if (const QvxResult result = openDevice(); result != SUCCESS) return result;
    if (mVirtualNode)
        addVirtualCamera(chain, *mVirtualNode);
    else if ((mCamera = chain.add(mProperty.mFormat == VIDEO_FORMAT_P010 ? "qvxp010src" : "v4l2src")))
        g_object_set(mCamera, "device", mNode.c_str(), nullptr);
    return addCaptureFormat(chain);
}

QvxResult VideoSource::addCaptureFormat(Chain& chain)
{
    GstPtr<GstCaps> caps(createCaptureCaps());
    if (!chain.isComplete() || !caps) {
        QVX_LOG(WARNING, "Failed to create video source%s", chain.isComplete() ? " caps information." : ".");
        return CREATE_FAILED;
    }
    chain.addCaps(caps.release());
    addDecoder(chain);
    mColours = chain.add("capssetter");
    if (!mColours) {
        QVX_LOG(WARNING, "Failed to create decoder.");
        return CREATE_FAILED;
    }
    applyColours();
    return SUCCESS;
}

GstCaps* VideoSource::createCaptureCaps() const
{
    GstCaps* const caps =
        GstHelper::getVideoCaps(mProperty.mFormat, mProperty.mResolution, mProperty.mFrameRate);
    if (caps && isCoded(mProperty.mFormat))
        gst_caps_set_simple(caps, "stream-format", G_TYPE_STRING, "byte-stream", nullptr);
    return caps;
}

void VideoSource::addDecoder(Chain& chain)
{
    if (mProperty.mFormat == VIDEO_FORMAT_JPEG) {
        if (GstElement* const decoder = chain.add("jpegdec"))
            g_object_set(decoder, "qos", FALSE, "max-errors", -1, nullptr);
    } else if (isCoded(mProperty.mFormat)) {
        const bool h264 = mProperty.mFormat == VIDEO_FORMAT_H264;
        // Frames depend on earlier ones, so this queue must not drop any.
        chain.add("queue");
        chain.add(h264 ? "h264parse" : "h265parse");
        GstElement* const decoder = chain.add(h264 ? "avdec_h264" : "avdec_h265");
        if (!decoder) return;
        g_object_set(decoder, "qos", FALSE, "max-errors", -1, nullptr);
        // Each further thread delays the video by a frame. The decoder reports that latency to the mixers.
        if (isTooMuchForOneCore(mProperty.mResolution, mProperty.mFrameRate))
            g_object_set(decoder, "thread-type", frameThreads, "max-threads", 3, nullptr);
    }
}

// Drivers often report the wrong colorimetry, so raw formats use the default for their size. The host can
// declare a signal full-range when it is labelled as limited.
void VideoSource::applyColours()
{
    constexpr char full = '1';
    const QvxVideoFormat format = mProperty.mFormat;
    std::string colours = GstHelper::getColorimetry(mProperty.mResolution);
    bool isKnown = !GstHelper::isRGBVideoFormat(format) && !isCoded(format);
    if (isHDRSignal()) {
        colours = "bt2100-pq";
    } else if (format == VIDEO_FORMAT_JPEG) {
        colours = "2:4:7:1"; // the decoder's colorimetry, but limited range
        isKnown = mModel != 0 && mModel != fullRangeJpegCamera && !Device::isFullRangeJpegModel(mModel);
    }
    if (mProperty.mYuvFullToLimited && !isHDRSignal()) {
        colours[0] = full;
        isKnown = !GstHelper::isRGBVideoFormat(format);
    }
    const GstPtr<GstCaps> caps(parseCaps(isKnown ? "video/x-raw, colorimetry=" + colours : "video/x-raw"));
    g_object_set(mColours, "caps", caps.get(), nullptr);
}

GstCaps* VideoSource::getReferenceCaps() const
{
    return GstHelper::getVideoCaps(
        GstHelper::parseVideoFormat(GstHelper::getFormatName(mApi, mProperty.mHDRGraph)),
        mProperty.mResolution, mProperty.mFrameRate);
}

Unlocked VideoSource::startSourceRecord(const SourceRecordParam& param)
{
    const auto refuse = [](QvxResult result, const char* why) -> Unlocked {
        QVX_LOG_AS("startSourceRecord", WARNING, "%s", why);
        return [result] { return result; };
    };
    if (getSourceRecordState()) return refuse(WRONG_STATE, "Record is already started");
    if (getState() != Running) return refuse(NOT_RUNNING, "Can not start record if not running");
    if (param.encoder.mVideoProfile.mEncoder <= Encoder::VIDEO_ENCODER_BYPASS)
        return refuse(INVALID_PARAMETER, "Invalid video encoder");
    mRecord = std::make_shared<SourceRecord>(mGraph, *this, mProperty, mRecordTee, isHDROutput(), param);
    return [record = mRecord] { return record->start(); };
}

Unlocked VideoSource::stopSourceRecord(std::future<QvxResult>& saved)
{
    if (getSourceRecordState())
        return [record = mRecord, &saved] {
            saved = record->stop();
            return SUCCESS;
        };
    QVX_LOG(WARNING, "Record is not started");
    return [] { return WRONG_STATE; };
}

bool VideoSource::getSourceRecordState() const
{
    return mRecord && !mRecord->isOver();
}

bool VideoSource::getSourceRecordGapState() const
{
    return getSourceRecordState() && mRecord->hasGap();
}

QvxResult VideoSource::getSourceRecordEncoderStats(Encoder::QvxEncoderStats& stats) const
{
    stats = {};
    return getSourceRecordState() ? mRecord->getStats(stats) : SUCCESS;
}

QvxResult VideoSource::prerunPipeline()
{
    // Once the pipeline runs, several threads query the camera's caps. GStreamer 1.26 crashes if two of them
    // are the first. A camera that does not open is reported when the pipeline starts.
    if (mCamera && gst_element_set_state(getPipeline(), GST_STATE_READY) != GST_STATE_CHANGE_FAILURE) {
        const GstPtr<GstPad> pad(gst_element_get_static_pad(mCamera, "src"));
        const GstPtr<GstCaps> caps(gst_pad_query_caps(pad.get(), nullptr));
    }
    return SUCCESS;
}

QvxResult VideoSource::predestroyPipeline()
{
    if (mRecord) mRecord->stop();
    mFrameReader.stop();
    mFrameReaderClaim.set(DataFlow::Demand::Idle);
    mGraphObserver.reset();
    mGate.reset();
    return SUCCESS;
}

QvxResult VideoSource::postdestroyPipeline()
{
    mCamera = mColours = mQueue = mUploaded = mRecordTee = mOutputTee = mPreview = mPreviewQueue =
        mPreviewHDRToSDR.element = nullptr;
    mStabilizer.element = mFreeze.element = mFaces.element = mTenBits.element = mHDRToSDR.element = nullptr;
    mEffects.release();
    mReservation.reset();
    return VideoOnlySource::postdestroyPipeline();
}

void VideoSource::onBusMessage(GstMessage* message)
{
    postFirstError(message);
}

BaseSource* makeVideoSource(const SourceArguments& arguments)
{
    return new VideoSource(arguments);
}

} // namespace QVXSDK::Source
