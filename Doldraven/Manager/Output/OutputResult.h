// The outcome of starting a recording or a stream. The window chooses its message by text and code.
#pragma once
#include <QString>

struct OutputResult {
    // Other codes are the SDK's QvxResult.
    enum Code {
        Ok = 0,
        NoGraph = -1000,
        AlreadyRunning = -1001,
        NoVideoEncoders = -1002,
        NoHdrEncoder = -1003,
        NoEncoderForFormat = -1004,
        NoAudioEncoders = -1005,
        NoSuitableAudioEncoder = -1006,
        SoftwareLimit = -1007,
    };
    static constexpr char unknownError[] = "Unknown";
    static constexpr char videoEncoderError[] = "Video Encoder Error";
    static constexpr char audioEncoderError[] = "Audio Encoder Error";
    static constexpr char createEncoderError[] = "Create Encoder Fail";
    static constexpr char createRecordError[] = "Create Record Fail";
    static constexpr char createStreamError[] = "Create Stream Fail";

    int code = Ok;
    QString text;
    QString target = {}; // the streaming platform that failed: "Twitch(channel)"

    bool ok() const { return code == Ok; }
};
