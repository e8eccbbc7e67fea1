#include "qvxsdk/Pipeline/BasePipeline.h"
#include "platform/gst/ptr.h"
#include "qvxsdk/Log/Logger.h"
#include <chrono>
#include <qvxsdk/QvxResult.h>
#include <utility>

using namespace std::chrono_literals;

namespace QVXSDK {
namespace {

const char logTag[] = "BasePipeline";
constexpr auto playingLimit = 5s;
constexpr auto endOfStreamLimit = 5s;
// After an error (a full disk) EOS may never arrive, but the muxer still gets time to finish.
constexpr auto endAfterErrorLimit = 1s;

void forEach(GstIterator* elements, GstIteratorForeachFunction work, gpointer data = nullptr)
{
    while (gst_iterator_foreach(elements, work, data) == GST_ITERATOR_RESYNC) gst_iterator_resync(elements);
    gst_iterator_free(elements);
}

// Sends EOS to every source of a bin, each on its own thread, so that a stalled stream does not block the
// others.
bool endSources(GstBin* bin)
{
    const auto end = [](const GValue* item, gpointer any) {
        *static_cast<bool*>(any) = true;
        GstElement* const source = GST_ELEMENT(g_value_get_object(item));
        if (GST_IS_BIN(source) && endSources(GST_BIN(source))) return;
        gst_element_call_async(
            source,
            [](GstElement* element, gpointer) { gst_element_send_event(element, gst_event_new_eos()); },
            nullptr, nullptr);
    };
    bool any = false;
    forEach(gst_bin_iterate_sources(bin), end, &any);
    return any;
}

// A source that is stuck sending EOS holds its state lock, which would block stopping the pipeline. Stopping
// the elements one by one from the sinks upstream unblocks each in turn.
void stopFromTheEnd(GstBin* bin)
{
    forEach(gst_bin_iterate_sorted(bin), [](const GValue* item, gpointer) {
        GstElement* const element = GST_ELEMENT(g_value_get_object(item));
        if (GST_IS_BIN(element)) stopFromTheEnd(GST_BIN(element));
        gst_element_set_locked_state(element, TRUE); // or its bin would restart it on the way to NULL
        gst_element_set_state(element, GST_STATE_NULL);
    });
}

} // namespace

BasePipeline::BasePipeline(std::string name, bool waitForRunning, bool eosOnDestroy)
    : mName(std::move(name)), mWaitForRunning(waitForRunning), mEosOnDestroy(eosOnDestroy)
{
}

// If a subclass forgot endPipeline, its hooks are skipped, but no thread is left running on freed memory.
BasePipeline::~BasePipeline()
{
    release();
}

QvxResult BasePipeline::createPipeline()
{
    if (getState() != NotCreated) return SUCCESS;
    {
        std::lock_guard guard(mLock);
        mStarting = mFailed = mStreamStarted = mEosReceived = false;
    }
    mPipeline = GST_ELEMENT(gst_object_ref_sink(gst_pipeline_new(mName.c_str())));
    QVX_LOG(DEBUG, "Going to create the pipeline.");
    if (const QvxResult result = implementPipeline(); result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to implement pipeline.");
        release();
        return result;
    }
    const GstPtr<GstBus> bus(gst_element_get_bus(mPipeline));
    mWatch.add(bus.get(), [this](GstMessage* message) { handleMessage(message); });
    QVX_LOG(DEBUG, "The pipeline has created.");
    std::lock_guard guard(mLock);
    mState = Created;
    return SUCCESS;
}

QvxResult BasePipeline::runPipeline()
{
    if (getState() == Running) return SUCCESS;
    if (getState() == NotCreated) {
        QVX_LOG(WARNING, "Pipeline does not be created yet.");
        return NOT_RUNNING;
    }
    {
        std::lock_guard guard(mLock);
        mStarting = true;
        mFailed = mStreamStarted = mEosReceived = false;
    }
    if (const QvxResult result = prerunPipeline(); result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to pre-run pipeline procedure.");
        return abortRun(result);
    }
    QVX_LOG(DEBUG, "Going to run the pipeline.");
    if (gst_element_set_state(mPipeline, GST_STATE_PLAYING) == GST_STATE_CHANGE_FAILURE ||
        (mWaitForRunning && !waitUntilRunning())) {
        QVX_LOG(WARNING, "Failed to run the pipeline.");
        return abortRun(OPERATION_FAILED);
    }
    setRunning();
    QVX_LOG(DEBUG, "The pipeline is running.");
    QVX_LOG(DEBUG, "Going to end pipeline running procedure.");
    if (const QvxResult result = postrunPipeline(); result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to end pipeline running procedure.");
        return abortRun(result);
    }
    QVX_LOG(DEBUG, "End pipeline running procedure successfully.");
    return SUCCESS;
}

QvxResult BasePipeline::destroyPipeline()
{
    if (const QvxResult result = predestroyPipeline(); result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to pre-destroy pipeline procedure.");
        return result;
    }
    if (getState() == Running) {
        if (mEosOnDestroy) finishStream();
        QVX_LOG(DEBUG, "Going to stop the pipeline.");
        stop();
        QVX_LOG(DEBUG, "The pipeline has stopped.");
    }
    QVX_LOG(DEBUG, "Going to destroy the pipeline.");
    release();
    QVX_LOG(DEBUG, "The pipeline has destroyed.");
    QVX_LOG(DEBUG, "Going to end pipeline destroying procedure.");
    if (const QvxResult result = postdestroyPipeline(); result != SUCCESS) {
        QVX_LOG(WARNING, "Failed to end pipeline destroying procedure.");
        return result;
    }
    QVX_LOG(DEBUG, "End pipeline destroying procedure successfully.");
    return SUCCESS;
}

void BasePipeline::endPipeline()
{
    std::ignore = destroyPipeline();
}

int BasePipeline::getState() const
{
    std::lock_guard guard(mLock);
    return mState;
}

void BasePipeline::addElement(GstElement* element)
{
    gst_bin_add(GST_BIN(mPipeline), element);
}
GstClock* BasePipeline::getClock() const
{
    return gst_pipeline_get_clock(GST_PIPELINE(mPipeline));
}
void BasePipeline::useClock(GstClock* clock)
{
    gst_pipeline_use_clock(GST_PIPELINE(mPipeline), clock);
}
GstClockTime BasePipeline::getBaseTime() const
{
    return gst_element_get_base_time(mPipeline);
}
void BasePipeline::setBaseTime(GstClockTime time)
{
    gst_element_set_base_time(mPipeline, time);
}
void BasePipeline::setStartTime(GstClockTime time)
{
    gst_element_set_start_time(mPipeline, time);
}

void BasePipeline::followClock(const BasePipeline& main)
{
    const GstPtr<GstClock> clock(main.getClock());
    useClock(clock.get());
    setBaseTime(main.getBaseTime());
    setStartTime(GST_CLOCK_TIME_NONE); // or PLAYING would choose a base time of its own
}

void BasePipeline::setContext(GstContext* context)
{
    if (context) gst_element_set_context(mPipeline, context);
}

void BasePipeline::setRunning()
{
    std::lock_guard guard(mLock);
    if (!mStarting) return;
    mState = Running;
    mChanged.notify_all();
}

std::string BasePipeline::describeError(GstMessage* message) const
{
    GError* error = nullptr;
    gst_message_parse_error(message, &error, nullptr);
    const GstPtr<char> path(gst_object_get_path_string(GST_MESSAGE_SRC(message)));
    std::string text = std::string(path.get()) + ": " + error->message;
    g_error_free(error);
    for (std::size_t at = 0; !mSecret.empty() && (at = text.find(mSecret, at)) != std::string::npos; at += 3)
        text.replace(at, mSecret.size(), "***");
    return text;
}

void BasePipeline::handleMessage(GstMessage* message)
{
    switch (GST_MESSAGE_TYPE(message)) {
    case GST_MESSAGE_ERROR: {
        QVX_LOG_AS("pipelineBusMsgCB", DEBUG, "Error: %s", describeError(message).c_str());
        std::lock_guard guard(mLock);
        mFailed = true;
        mChanged.notify_all();
        break;
    }
    case GST_MESSAGE_EOS: {
        std::lock_guard guard(mLock);
        mEosReceived = true;
        mChanged.notify_all();
        break;
    }
    case GST_MESSAGE_STREAM_START: {
        std::lock_guard guard(mLock);
        mStreamStarted = true;
        break;
    }
    case GST_MESSAGE_STATE_CHANGED: {
        GstState before{}, after{}, pending{};
        gst_message_parse_state_changed(message, &before, &after, &pending);
        if (GST_MESSAGE_SRC(message) == GST_OBJECT(mPipeline) && before == GST_STATE_PAUSED &&
            after == GST_STATE_PLAYING && pending == GST_STATE_VOID_PENDING)
            setRunning();
        break;
    }
    default:
        break;
    }
    onBusMessage(message);
}

bool BasePipeline::waitUntilRunning()
{
    QVX_LOG(DEBUG, "Going to wait the running procedure done.");
    std::unique_lock lock(mLock);
    const bool ended = mChanged.wait_for(lock, playingLimit, [this] { return mState == Running || mFailed; });
    const bool running = mState == Running;
    lock.unlock();
    QVX_LOG(DEBUG, "Result of waiting the running procedure done is %d.", ended ? 0 : 1);
    return running;
}

QvxResult BasePipeline::abortRun(QvxResult result)
{
    stop();
    return result;
}

void BasePipeline::finishStream()
{
    {
        std::lock_guard guard(mLock);
        if (!mStreamStarted) return;
    }
    endSources(GST_BIN(mPipeline));
    std::unique_lock lock(mLock);
    mChanged.wait_for(lock, endOfStreamLimit, [this] { return mEosReceived || mFailed; });
    if (!mEosReceived && mFailed)
        mChanged.wait_for(lock, endAfterErrorLimit, [this] { return mEosReceived; });
    const bool ended = mEosReceived;
    lock.unlock();
    if (ended) return;
    QVX_LOG_AS("destroyPipeline", WARNING, "Wait eos timeout");
    stopFromTheEnd(GST_BIN(mPipeline));
}

void BasePipeline::stop()
{
    {
        std::lock_guard guard(mLock);
        mStarting = false;
    }
    gst_element_set_state(mPipeline, GST_STATE_NULL); // also empties the bus
    mWatch.waitForHandler();
    std::lock_guard guard(mLock);
    mState = Created;
}

void BasePipeline::release()
{
    mWatch.remove();
    if (mPipeline) {
        gst_element_set_state(mPipeline, GST_STATE_NULL);
        gst_object_unref(std::exchange(mPipeline, nullptr));
    }
    std::lock_guard guard(mLock);
    mStarting = false;
    mState = NotCreated;
}

} // namespace QVXSDK
