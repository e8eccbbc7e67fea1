#include "Doldraven/mainwindow/OnAir/StoredOutputSettings.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Output/StoredQuality.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/mainwindow/OnAir/OutputRules.h"

namespace {

const GlobalSettingController& store()
{
    return *GlobalSettingController::getInstance();
}

bool isPortrait(bool portraitTwin)
{
    return portraitTwin || store().getIsPortraitMode(store().getCurrentProfile());
}

void readAccount(const StreamProfileInfo2& stored, StreamTargetInfo& target)
{
    QString unused;
    store().getStreamProfileInfo2TokenAndExpireOn(stored.id, target.strToken, target.strRefreshToken,
                                                  target.nExpire);
    store().getStreamProfileInfo2AccoutIdAndName(stored.id, target.strAccountId, target.strChannel, unused);
    if (stored.type == CDN_SOOP) {
        QString platformToken;
        store().getStreamProfileInfo2SoopPlatformToken(stored.id, platformToken, unused);
        target.bUseCloudUrl = platformToken.isEmpty();
        if (!target.bUseCloudUrl) target.strToken = platformToken;
        return;
    }
    target.strTitle = stored.title;
    target.strDescription = stored.desc;
    target.strPrivacy = stored.privacy;
    if (stored.type != CDN_FACEBOOK) return;

    QString pageId;
    int pageType = 0;
    store().getStreamProfileInfo2FbPageIdAndName(stored.id, pageId, unused, pageType);
    if (pageType == 0) return;
    target.strFbPageId = pageId;
    target.strPrivacy = QStringLiteral("PUBLIC");
}

StreamTargetInfo toTarget(const StreamProfileInfo2& stored)
{
    StreamTargetInfo target{.strId = stored.id,
                            .strServerUrl = normalizedServerUrl(stored.serverUrl),
                            .strKey = stored.key,
                            .strChannel = stored.channel,
                            .nWidth = stored.size().width(),
                            .nHeight = stored.size().height(),
                            .nFps = stored.fps,
                            .nBitrate = stored.bitRate,
                            .nType = stored.type,
                            .strEncoder = stored.encoder};
    if (stored.type != CDN_RTMP) readAccount(stored, target);
    return target;
}

} // namespace

RecordSettings storedRecordSettings(bool portraitTwin)
{
    RecordSettings settings = storedRecordQuality();
    settings.audioOnly = store().getIsVoiceMode(store().getCurrentProfile());
    settings.hdr = CSceneManager::singleton()->isMainGraphHdr();
    settings.mode = recordVideoMode(store().getRecordResolutionFpsIndex(), isPortrait(portraitTwin));
    settings.audioChannels = store().getRecordAudioChannel();
    return settings;
}

StreamSettings storedStreamSettings(bool portraitTwin)
{
    return {.portrait = isPortrait(portraitTwin),
            .hdr = CSceneManager::singleton()->isMainGraphHdr(),
            .gopSeconds = store().getStreamGop(),
            .h264Profile = store().getStreamH264Config()};
}

QList<StreamTargetInfo> buildStreamTargetList()
{
    QStringList ids = store().getVerticalProfileList(false);
    if (store().getIsDualStreamMode(store().getCurrentProfile())) ids += store().getVerticalProfileList(true);

    QList<StreamTargetInfo> targets;
    for (const QString& id : std::as_const(ids)) {
        const StreamProfileInfo2 stored = store().getStreamProfileInfo2(id);
        // If the program is killed between linking an account and saving its target, only the account is
        // stored.
        const bool unfinished = stored.type == CDN_RTMP && stored.serverUrl.isEmpty();
        if (stored.enable && !unfinished) targets.append(toTarget(stored));
    }
    return targets;
}

StreamTargetInfo singleStreamTarget(const QString& url, const QString& key)
{
    const VideoMode mode =
        singleStreamVideoMode(store().getStreamResolutionFpsIndex(), store().getRecordResolutionFpsIndex());
    return {.strServerUrl = normalizedServerUrl(url),
            .strKey = key,
            .nWidth = mode.size.width(),
            .nHeight = mode.size.height(),
            .nFps = mode.fps,
            .nBitrate = store().getStreamVideoBitrate(),
            .strEncoder = store().getRecordVideoFormat()};
}

StreamSettings singleStreamSettings()
{
    StreamSettings settings = storedStreamSettings(false);
    settings.limitSoftwareEncoders = false;
    settings.nvidiaPreset = store().getStreamNvPreset();
    settings.audioBitrate = store().getStreamAudioBitrate();
    return settings;
}
