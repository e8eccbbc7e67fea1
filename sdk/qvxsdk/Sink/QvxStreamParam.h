// A stream to a server, and how it goes.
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

    QvxStreamType mType; // of the kind; assignment never changes it

protected:
    explicit QvxStreamParam(const QvxStreamType& type) : mType(type) {}
    QvxStreamParam(const QvxStreamParam&) = default;
    QvxStreamParam& operator=(const QvxStreamParam&) { return *this; }
};

class QVXSDK_API QvxRTMPStreamParam : public QvxStreamParam {
public:
    QvxRTMPStreamParam() : QvxStreamParam(STREAM_TYPE_RTMP) {}

    QvxString mServer; // URL of the server application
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
    STREAM_STATE_OTHER = 5,
    STREAM_STATE_DROPPING = 6, // it publishes, but loses packets
};

struct QVXSDK_API QvxStreamStatus {
    int mState = STREAM_STATE_OTHER;
    std::int64_t mSentBitrate = 0;
};

} // namespace QVXSDK::Sink
