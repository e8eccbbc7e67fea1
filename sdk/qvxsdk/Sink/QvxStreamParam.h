// The parameters and the status of a stream.
#pragma once
#include <cstdint>
#include <qvxsdk/QvxString.h>

namespace QVXSDK::Sink {

enum QvxStreamType : int {
    STREAM_TYPE_RTMP = 0,
    STREAM_TYPE_WEBRTC = 1, // not part of this build
    STREAM_TYPE_RTSP = 2,   // not part of this build
};

class QVXSDK_API QvxStreamParam {
public:
    virtual ~QvxStreamParam();

    QvxStreamType mType; // identifies the subclass; assignment never changes it

protected:
    explicit QvxStreamParam(const QvxStreamType& type) : mType(type) {}
    QvxStreamParam(const QvxStreamParam&) = default;
    QvxStreamParam& operator=(const QvxStreamParam&) { return *this; }
};

class QVXSDK_API QvxRTMPStreamParam : public QvxStreamParam {
public:
    QvxRTMPStreamParam() : QvxStreamParam(STREAM_TYPE_RTMP) {}

    QvxString mServer; // the URL of the server application: rtmp:// or rtmps://
    QvxString mPath;   // the stream key: a secret
};

class QVXSDK_API QvxWebRTCStreamParam : public QvxStreamParam {
public:
    QvxWebRTCStreamParam() : QvxStreamParam(STREAM_TYPE_WEBRTC) {}

    QvxString mServer;
    QvxString mPath;
};

class QVXSDK_API QvxRTSPStreamParam : public QvxStreamParam {
public:
    QvxRTSPStreamParam() : QvxStreamParam(STREAM_TYPE_RTSP) {}

    int mPort = 0;
    QvxString mPath;
};

enum QvxStreamState : int {
    STREAM_STATE_PUBLISHING = 3,
    STREAM_STATE_OTHER = 5,    // connecting or reconnecting, or nothing was sent for 3 s
    STREAM_STATE_DROPPING = 6, // publishing, but dropping frames because the network is too slow
    // The server accepts each connection and closes it at the first frames or some seconds later, as with an
    // unwanted codec or key. Attempts go on.
    STREAM_STATE_REFUSED = 7,
    // The encoder has failed, and the stream has ended. Remove it and add it again: that restarts the
    // encoder.
    STREAM_STATE_ENCODER_FAILED = 8,
};

struct QVXSDK_API QvxStreamStatus {
    int mState = STREAM_STATE_OTHER;
    std::int64_t mSentBitrate = 0; // kbit/s over the last 2 s: video, audio and protocol
};

} // namespace QVXSDK::Sink
