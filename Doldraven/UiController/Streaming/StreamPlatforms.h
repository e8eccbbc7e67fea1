// The table of what each streaming platform allows, and the rule for a target that may be saved. No widgets.
#pragma once
#include "Doldraven/Util/Settings/StreamTargetStore.h"
#include <QList>

struct StreamPlatform {
    struct Privacy {
        const char* textId;
        const char* value;
    };

    CDN_TYPE type;
    // Landscape sizes, largest first.
    QList<QSize> resolutions;
    // Lengths in characters; 0 means that the platform has no such field.
    int titleMax = 0;
    int descriptionMax = 0;
    // The last entry is the default.
    QList<Privacy> privacies;
    const char* bitrateHintId = "";
    // Whether formats other than H.264 may be chosen.
    bool choosesFormat = false;
    // In kbit/s. The defaults are what the encoders accept.
    int minBitrate = 100;
    int maxBitrate = 500000;
};

// In the order in which the editor offers them.
const QList<StreamPlatform>& streamPlatforms();
// An unknown type is a custom RTMP server.
const StreamPlatform& streamPlatform(CDN_TYPE type);

// "rtmp://" or "rtmps://", followed by text with a dot.
bool isRtmpUrl(const QString& url);

// Whether the platform and the encoders accept the target's bit rate.
bool hasValidBitrate(const StreamProfileInfo2& target);

// `ready` means that the account is linked or, for a custom server, that the target was saved before.
bool canSaveStreamTarget(const StreamProfileInfo2& target, bool ready);

// Whether the target streams portrait video in the current profile.
bool isPortraitTarget(const StreamProfileInfo2& target);
// For example "1920x1080".
QString resolutionText(QSize size);
