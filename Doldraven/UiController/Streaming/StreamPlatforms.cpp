#include "Doldraven/UiController/Streaming/StreamPlatforms.h"

#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include <QRegularExpression>

const QList<StreamPlatform>& streamPlatforms()
{
    static const QList<QSize> upTo1080p = {{1920, 1080}, {1600, 900}, {1280, 720}};
    static const QList<QSize> upTo2160p = QList<QSize>{{3840, 2160}, {2560, 1440}} + upTo1080p;
    static const QList<StreamPlatform> platforms = {
        {.type = CDN_TWITCH,
         .resolutions = upTo2160p,
         .titleMax = 140,
         .bitrateHintId = "LAB_STREAM_TWITCH_MAX"},
        {.type = CDN_YOUTUBE,
         .resolutions = upTo2160p,
         .titleMax = 100,
         .descriptionMax = 1600,
         .privacies = {{"LAB_PRIVATE", "PRIVATE"}, {"LAB_UNLISTED", "UNLISTED"}, {"LAB_PUBLIC", "PUBLIC"}},
         .bitrateHintId = "LAB_STREAM_YT_MAX",
         .choosesFormat = true},
        {.type = CDN_FACEBOOK,
         .resolutions = {{1920, 1080}, {1280, 720}},
         .titleMax = 80,
         .descriptionMax = 1600,
         .privacies = {{"LAB_ONLY_ME", "PRIVATE"},
                       {"LAB_FRIENDS", "FRIENDS"},
                       {"LAB_FRIENDS_OF_FRIENDS", "UNLISTED"},
                       {"LAB_PUBLIC", "PUBLIC"}},
         .bitrateHintId = "LAB_STREAM_FB_MAX"},
        {.type = CDN_SOOP, .resolutions = upTo1080p, .bitrateHintId = "LAB_STREAM_SOOP_MAX"},
        {.type = CDN_KICK,
         .resolutions = upTo1080p,
         .titleMax = 140,
         .bitrateHintId = "LAB_STREAM_SOOP_MAX",
         .minBitrate = 1000,
         .maxBitrate = 8000},
        {.type = CDN_RTMP, .resolutions = upTo2160p, .choosesFormat = true},
    };
    return platforms;
}

const StreamPlatform& streamPlatform(CDN_TYPE type)
{
    for (const StreamPlatform& platform : streamPlatforms())
        if (platform.type == type) return platform;
    return streamPlatform(CDN_RTMP);
}

bool isRtmpUrl(const QString& url)
{
    static const QRegularExpression RTMP_URL_PATTERN(R"(^rtmp(s?)://.+\.)",
                                                     QRegularExpression::CaseInsensitiveOption);
    return RTMP_URL_PATTERN.match(url).hasMatch();
}

bool hasValidBitrate(const StreamProfileInfo2& target)
{
    const StreamPlatform& platform = streamPlatform(target.type);
    return target.bitRate >= platform.minBitrate && target.bitRate <= platform.maxBitrate;
}

bool canSaveStreamTarget(const StreamProfileInfo2& target, bool ready)
{
    const StreamPlatform& platform = streamPlatform(target.type);
    if (!hasValidBitrate(target)) return false;
    if (platform.type == CDN_RTMP)
        return !target.channel.isEmpty() && (ready || (isRtmpUrl(target.serverUrl) && !target.key.isEmpty()));
    if (platform.titleMax > 0 && target.title.isEmpty()) return false;
    if (platform.descriptionMax > 0 && target.desc.isEmpty()) return false;
    return ready;
}

bool isPortraitTarget(const StreamProfileInfo2& target)
{
    const auto* settings = GlobalSettingController::getInstance();
    const QString profile = settings->getCurrentProfile();
    return settings->getIsDualStreamMode(profile) ? target.isVertical()
                                                  : settings->getIsPortraitMode(profile);
}

QString resolutionText(QSize size)
{
    return QStringLiteral("%1x%2").arg(size.width()).arg(size.height());
}
