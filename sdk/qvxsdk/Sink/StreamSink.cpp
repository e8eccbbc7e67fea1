#include "qvxsdk/Sink/StreamSink.h"
#include "qvxsdk/Log/Logger.h"
#include <algorithm>
#include <deque>
#include <qvxsdk/QvxResult.h>
#include <utility>

using namespace std::chrono_literals;

namespace QVXSDK::Sink {
namespace {

const char logTag[] = "StreamSink";
constexpr GstClockTime maxQueued = 2 * GST_SECOND;
constexpr auto pollInterval = 50ms;
constexpr auto rateWindow = 2s;
constexpr auto silentAfter = 3s; // without sent data, the state is STREAM_STATE_OTHER
// A connection that takes no data is given up after this time.
constexpr auto stallTimeout = 5s;
// One that does not get established is given up later: the first name server may be silent, or the line go
// over a satellite. After a success, twice its time is enough, so that an outage does not last longer than it
// must.
constexpr auto firstConnectionTimeout = 20s;
// A server that does not want the stream often says so by closing the connection: at once, or some seconds
// later if it examines the stream first.
constexpr auto refusalTime = 3s, lateRefusalTime = 15s;
// When the network fails, no data is sent for at least this long before the connection breaks. A server that
// refuses the stream late takes data until then.
constexpr auto stallBeforeFailure = 1s;
constexpr int refusals = 2; // in a row, before it is called one
// From the start of one attempt to the next; the interval grows by the minimum while attempts fail.
constexpr auto minRetryInterval = 1s, maxRetryInterval = 3s;

// The bit rate over a sliding window.
class RateMeter {
public:
    using Time = std::chrono::steady_clock::time_point;

    void reset() { mReadings.clear(); }
    // Takes the total of bytes sent so far and returns kbit/s.
    std::int64_t update(Time now, std::uint64_t bytes)
    {
        mReadings.push_back({now, bytes});
        while (mReadings.size() > 2 && now - mReadings[1].time >= rateWindow) mReadings.pop_front();
        const std::int64_t milliseconds = (now - mReadings.front().time) / 1ms;
        return milliseconds ? std::int64_t(bytes - mReadings.front().bytes) * 8 / milliseconds : 0;
    }

private:
    struct Reading {
        Time time;
        std::uint64_t bytes;
    };
    std::deque<Reading> mReadings;
};

} // namespace

StreamSink::StreamSink(std::string name, RtmpConnection::Target target, bool video, bool audio)
    : EncodedSink(video, audio, maxQueued), mName(std::move(name)), mTarget(std::move(target)),
      mConnectionTimeout(firstConnectionTimeout)
{
    getOutput()->setListener([this](Output::Event event) {
        if (event != Output::InputStalled) mEncoderEnded = true;
    });
}

StreamSink::~StreamSink()
{
    getOutput()->setListener(nullptr);
    mSupervisor.stop();
}

// Loading the plug-ins takes too long for the caller's thread, so this only looks them up.
QvxResult StreamSink::start()
{
    if (!RtmpConnection::isAvailable()) {
        QVX_LOG(WARNING, "The RTMP elements are not installed.");
        return CREATE_FAILED;
    }
    mSupervisor.post([this] { supervise(); });
    return SUCCESS;
}

void StreamSink::supervise()
{
    auto retryInterval = 0s;
    Clock::time_point attempt;
    do {
        attempt = Clock::now();
        if (connect()) {
            QVX_LOG(INFO, "The server has accepted the stream.");
            mFailureLogged = false;
            retryInterval = 0s;
            mShortConnections = publish() ? mShortConnections + 1 : 0;
        } else {
            mShortConnections = 0;
        }
        setStatus({isRefused() ? STREAM_STATE_REFUSED : STREAM_STATE_OTHER});
        mConnection.reset();
        retryInterval = std::min(retryInterval + minRetryInterval, maxRetryInterval);
    } while (!mEncoderEnded && mSupervisor.sleepUntil(attempt + retryInterval));
    if (!mEncoderEnded) return;
    QVX_LOG(ERROR, "The stream has ended because its encoder has failed.");
    setStatus({STREAM_STATE_ENCODER_FAILED});
}

bool StreamSink::connect()
{
    const auto start = Clock::now();
    mConnection = std::make_unique<RtmpConnection>(mName, mTarget, *getOutput());
    if (mConnection->createPipeline() != SUCCESS || mConnection->runPipeline() != SUCCESS) {
        logFailure("The pipeline does not start.");
        return false;
    }
    while (waitForNextPoll()) {
        const auto elapsed = Clock::now() - start;
        if (mConnection->getSentBytes()) {
            mConnectionTimeout =
                std::clamp<Clock::duration>(2 * elapsed, stallTimeout, firstConnectionTimeout);
            return true;
        }
        if (elapsed < mConnectionTimeout) continue;
        // The name server may have become silent since the last success.
        mConnectionTimeout = std::min<Clock::duration>(2 * mConnectionTimeout, firstConnectionTimeout);
        logFailure("The server does not respond.");
        break;
    }
    return false;
}

// The output is attached only now, so failed attempts queue no stale data and cost the shared encoder no
// key frames.
bool StreamSink::publish()
{
    Output& output = *getOutput();
    output.attach(mConnection->getSources());
    RateMeter meter;
    std::uint64_t sent = 0;
    const auto accepted = Clock::now();
    auto lastProgress = accepted, lastStall = accepted;
    // After refusals, the stream counts as accepted once it has clearly outlasted the last of them.
    const auto acceptedAfter = std::min<Clock::duration>(2 * mLastConnection + refusalTime, lateRefusalTime);
    do {
        const auto now = Clock::now();
        if (const std::uint64_t bytes = mConnection->getSentBytes(); bytes > sent) {
            sent = bytes;
            lastProgress = now;
        }
        if (now - lastProgress >= stallBeforeFailure) lastStall = now;
        if (!output.hasStarted()) meter.reset();
        const bool dropping = output.isDropping();
        // A paused encoder sends nothing either, but drops nothing.
        if (dropping && now - lastProgress >= stallTimeout) {
            logFailure("The server takes no more data.");
            break;
        }
        const int state = isRefused() && now - accepted < acceptedAfter ? STREAM_STATE_REFUSED
                          : now - lastProgress >= silentAfter           ? STREAM_STATE_OTHER
                          : dropping                                    ? STREAM_STATE_DROPPING
                                                                        : STREAM_STATE_PUBLISHING;
        setStatus({state, meter.update(now, sent)});
    } while (waitForNextPoll());
    output.detach();
    const auto end = Clock::now();
    mLastConnection = end - accepted;
    return mLastConnection < refusalTime ||
           (mLastConnection < lateRefusalTime && end - lastStall >= stallBeforeFailure);
}

bool StreamSink::isRefused() const
{
    return mShortConnections >= refusals;
}

bool StreamSink::waitForNextPoll()
{
    if (!mSupervisor.sleepUntil(Clock::now() + pollInterval) || mEncoderEnded) return false;
    const std::string error = mConnection->getError();
    if (!error.empty()) logFailure(error);
    return error.empty();
}

// Logs once per outage, not once per attempt.
void StreamSink::logFailure(const std::string& reason)
{
    if (!std::exchange(mFailureLogged, true)) QVX_LOG(ERROR, "Reconnecting: %s", reason.c_str());
}

void StreamSink::setStatus(const QvxStreamStatus& status)
{
    std::lock_guard lock(mStatusLock);
    mStatus = status;
}

QvxStreamStatus StreamSink::getStatus() const
{
    std::lock_guard lock(mStatusLock);
    return mStatus;
}

} // namespace QVXSDK::Sink
