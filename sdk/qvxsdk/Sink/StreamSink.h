// Publishes a stream to an RTMP server and keeps it alive.
//
// A thread of its own watches the connection and replaces it when it fails or stalls, for as long as the
// object exists. Each connection starts with a key frame. A slow server costs this stream whole groups of
// pictures and affects no other output. When the encoder fails, the stream ends. The destructor joins the
// thread: do not run it on a GUI thread.
#pragma once
#include "platform/tasks/queue.h"
#include "qvxsdk/Sink/EncodedSink.h"
#include "qvxsdk/Sink/RtmpConnection.h"
#include <qvxsdk/QvxResult.h>
#include <qvxsdk/Sink/QvxStreamParam.h>

namespace QVXSDK::Sink {

class StreamSink final : public EncodedSink {
public:
    StreamSink(std::string name, RtmpConnection::Target target, bool video, bool audio);
    ~StreamSink() override;

    QvxResult start() override;
    QvxStreamStatus getStatus() const; // from any thread; does not touch the connection

private:
    using Clock = vc::tasks::Queue::Clock;

    void supervise();
    bool connect(); // returns whether the server has accepted the stream
    // Returns when the connection is of no further use, and whether it ended like a refusal by the server.
    bool publish();
    bool isRefused() const;
    bool waitForNextPoll(); // returns false after a connection error, and when the stream ends
    void logFailure(const std::string& reason);
    void setStatus(const QvxStreamStatus& status);

    const std::string mName;
    const RtmpConnection::Target mTarget;
    std::atomic<bool> mEncoderEnded = false;

    // Only the supervisor uses these.
    std::unique_ptr<RtmpConnection> mConnection;
    Clock::duration mConnectionTimeout;
    bool mFailureLogged = false;
    Clock::duration mLastConnection{}; // how long it lasted
    int mShortConnections = 0;         // in a row, each closed soon after the server had accepted it

    mutable std::mutex mStatusLock;
    QvxStreamStatus mStatus;

    vc::tasks::Queue mSupervisor;
};

} // namespace QVXSDK::Sink
