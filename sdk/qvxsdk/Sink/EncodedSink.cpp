#include "qvxsdk/Sink/EncodedSink.h"
#include "qvxsdk/Log/Logger.h"
#include "qvxsdk/Pipeline/GstHelper.h"
#include <qvxsdk/QvxResult.h>
#include <utility>

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "EncodedSink";

} // namespace

int EncodedSink::implementPipeline()
{
    if (!mHasVideo && !mHasAudio) {
        QVX_LOG(WARNING, "No video or audio input");
        return INVALID_PARAMETER;
    }
    mOutput = std::make_shared<Output>(mMaxWaiting);
    mOutput->setListener([this](Output::Event event) { onEncoderEvent(event); });
    GstElement* sources[2]{};
    for (const auto stream : {Encoder::Video, Encoder::Audio}) {
        if (!(stream == Encoder::Video ? mHasVideo : mHasAudio)) continue;
        sources[stream] = GstHelper::createElement(getPipeline(), "appsrc");
        if (!sources[stream]) return CREATE_FAILED;
        g_object_set(sources[stream], "format", GST_FORMAT_TIME, "max-bytes", guint64{0}, nullptr);
        mOutput->attach(stream, sources[stream]);
    }
    return addElements(sources[Encoder::Video], sources[Encoder::Audio]) ? SUCCESS : CREATE_FAILED;
}

int EncodedSink::predestroyPipeline()
{
    if (mOutput) mOutput->setListener(nullptr);
    return SUCCESS;
}

void EncodedSink::onBusMessage(GstMessage* message)
{
    const GstMessageType type = GST_MESSAGE_TYPE(message);
    if (type != GST_MESSAGE_EOS && type != GST_MESSAGE_ERROR) return;
    bool failed = false;
    {
        std::lock_guard lock(mLock);
        if (type == GST_MESSAGE_EOS)
            mEnded = true;
        else
            failed = !std::exchange(mFailed, true);
    }
    if (failed) {
        GError* error = nullptr;
        gst_message_parse_error(message, &error, nullptr);
        QVX_LOG(ERROR, "%s", describeError(message).c_str());
        mOutput->close();
        onFailed(error);
        g_error_free(error);
    }
    mChanged.notify_all();
}

bool EncodedSink::waitForEnd(std::chrono::milliseconds limit)
{
    std::unique_lock lock(mLock);
    mChanged.wait_for(lock, limit, [this] { return mEnded || mFailed; });
    return mEnded && !mFailed;
}

bool EncodedSink::linkToMuxer(GstElement* source, GstElement* muxer, const char* pad)
{
    return !source || gst_element_link_pads(source, "src", muxer, pad);
}

} // namespace QVXSDK::Sink
