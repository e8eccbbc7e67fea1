#include "qvxsdk/Source/Video/SourceRecord.h"
#include "platform/products/products.h"
#include "qvxsdk/Device/DeviceId.h"
#include "qvxsdk/Encoder/EncoderTable.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/FrameAllocator.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include "qvxsdk/Pipeline/TeeBranch.h"
#include "qvxsdk/Sink/DiskWork.h"
#include <qvxsdk/Device/Controller/QvxQVXDeviceController.h>
#include <utility>

namespace QVXSDK::Source {
namespace {

const char logTag[] = "VideoSource";

bool takesTenBits(Encoder::QvxVideoEncoder encoder)
{
    const auto* const row = Encoder::EncoderTable::find(encoder);
    return row && row->tenBitFormat;
}

// This PCI card delivers its HDMI audio at the rate of the signal, whatever it is asked for. Returns 0 for
// other devices, and when the rate is unknown.
int signalSampleRate(const Device::QvxDevice& device)
{
    if (Device::SupportedDeviceTable::getModelId(device) != vc::products::TK439) return 0;
    Device::Controller::QvxQVXDeviceController controller(device);
    Device::Controller::QvxDeviceStateInfo state;
    if (controller.open() != SUCCESS || controller.getDeviceState(state) != SUCCESS) return 0;
    return Device::sampleRateFromCode(state.audioSampleRate);
}

} // namespace

SourceRecord::SourceRecord(Graph::GraphAccess& graph, const BasePipeline& camera,
                           const QvxVideoSourceProperty& property, GstElement* tee, bool hdr,
                           const SourceRecordParam& param)
    : mGraph(graph), mCamera(camera), mProperty(property), mTee(tee), mHDR(hdr), mParam(param),
      mTenBit(hdr && takesTenBits(param.encoder.mVideoProfile.mEncoder)),
      mEncoder(camera.getName(), param.encoder, mTenBit)
{
    if (const auto* const nvenc = dynamic_cast<const Encoder::QvxAdvancedNVENCParam*>(param.advanced))
        mEncoder.setAdvancedParam(*nvenc);
}

QvxResult SourceRecord::start()
{
    const std::lock_guard lock(mLock);
    if (mOver) return NOT_RUNNING; // the camera was removed in the meantime
    const QvxResult result = assemble();
    if (result != SUCCESS) {
        QVX_LOG_AS("startSourceRecord", WARNING, "Failed to start the record: error %d.", result);
        dismantle();
    }
    mRunning = result == SUCCESS;
    return result;
}

QvxResult SourceRecord::assemble()
{
    const auto& [video, audio] = mParam.encoder;
    const auto* const row = Encoder::EncoderTable::find(video.mEncoder);
    if (!row) return NOT_SUPPORTED;
    if (!Encoder::EncoderTable::isParamValid(mParam.encoder)) return INVALID_PARAMETER;
    if (const QvxResult result = Sink::RecordSink::check(mParam.record, mParam.encoder); result != SUCCESS)
        return result;
    mBranch = GstHelper::createElement(mCamera.getPipeline(), "proxysink");
    if (!mBranch) return CREATE_FAILED;

    const bool wantsAudio = mParam.withAudio && audio.mEncoder != Encoder::AUDIO_ENCODER_NONE;
    const RecordFeed::Format format{.api = mGraph.getVideoFeature().mGraphicsAPI,
                                    .video = mTenBit ? row->tenBitFormat : row->format,
                                    .colorimetry = mTenBit ? "2:6:14:7"
                                                           : GstHelper::getColorimetry(mProperty.mResolution),
                                    .toneMap = mHDR && !mTenBit,
                                    .hdr = mTenBit,
                                    .sampleRate = audio.mSampleRate,
                                    .channels = audio.mChannel,
                                    .inputSampleRate = wantsAudio ? signalSampleRate(mProperty.mDevice) : 0};
    mFeed = std::make_unique<RecordFeed>(mGraph, mCamera, mBranch, format,
                                         wantsAudio ? mProperty.mDevice.mContainerId.getString() : "");
    if (const QvxResult result = mFeed->createPipeline(); result != SUCCESS) return result;
    const bool hasAudio = mFeed->getAudioOutput() != nullptr;

    // A card delivers no more frames than its input brings, which says nothing about the encoder.
    mEncoder.setInput(
        {true, hasAudio, format.video, mProperty.mResolution, mProperty.mFrameRate, format.channels, false});
    if (const QvxResult result = mEncoder.createPipeline(); result != SUCCESS) return result;
    mEncoder.setInputProxySinks(mFeed->getVideoOutput(), mFeed->getAudioOutput());
    mSink = std::make_shared<Sink::RecordSink>(
        mCamera.getName(), mParam.record, true, hasAudio, [faults = mFaults](Graph::QvxRecordEvent event) {
            if (event == Graph::RECORD_DISK_FULL || event == Graph::RECORD_FAILED) faults->endedEarly = true;
            if (event == Graph::RECORD_DATA_LOST) faults->gap = true;
        });
    if (const QvxResult result = mSink->start(); result != SUCCESS) return result;

    for (BasePipeline* pipeline : std::initializer_list<BasePipeline*>{&mEncoder, mFeed.get()}) {
        pipeline->followClock(mCamera);
        if (const QvxResult result = pipeline->runPipeline(); result != SUCCESS) return result;
    }
    mEncoder.addOutput(mSink->getOutput());
    gst_element_sync_state_with_parent(mBranch);
    return Graph::linkToTee(mTee, mBranch) ? SUCCESS : CREATE_FAILED;
}

std::future<QvxResult> SourceRecord::stop()
{
    const auto result = std::make_shared<std::promise<QvxResult>>();
    const std::lock_guard lock(mLock);
    if (mRunning.exchange(false)) {
        const auto output = mSink->getOutput();
        mEncoder.endOutput(*output, mEncoder.catchUp({output}), false);
        Graph::unlinkFromTee(mBranch);
        mFeed->endOutputs();
        mSink->drain();
        Sink::runInBackground([sink = mSink, faults = mFaults, result]() mutable {
            const bool complete = sink->finish() && !faults->endedEarly && !faults->gap;
            if (!complete) QVX_LOG(WARNING, "%s is incomplete.", sink->getPath().c_str());
            sink.reset(); // closes the file
            result->set_value(complete ? SUCCESS : OPERATION_FAILED);
        });
    } else {
        result->set_value(SUCCESS);
    }
    dismantle();
    return result->get_future();
}

void SourceRecord::dismantle()
{
    if (mBranch) {
        Graph::unlinkFromTee(mBranch);
        GstHelper::dropElement(std::exchange(mBranch, nullptr));
    }
    mFeed.reset();
    if (mSink) mEncoder.removeOutput(mSink->getOutput());
    mEncoder.endPipeline();
    mSink.reset();
    releaseFreeFrames();
    mOver = true;
}

QvxResult SourceRecord::getStats(Encoder::QvxEncoderStats& stats) const
{
    if (mRunning) mEncoder.getStats(stats);
    return mFaults->endedEarly ? OPERATION_FAILED : SUCCESS;
}

} // namespace QVXSDK::Source
