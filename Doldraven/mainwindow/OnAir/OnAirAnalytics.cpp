#include "Doldraven/mainwindow/OnAir/OnAirAnalytics.h"
#include "Doldraven/Manager/DeviceManager.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/Settings/StreamTargetStore.h"
#include "Doldraven/mainwindow/OnAir/StoredOutputSettings.h"
#include <algorithm>

namespace {

constexpr unsigned longestUnreportedSeconds = 3;

QString modeText(QSize size, int fps)
{
    return QStringLiteral("%1x%2 %3fps").arg(size.width()).arg(size.height()).arg(fps);
}

unsigned takeSeconds(QElapsedTimer& timer)
{
    const unsigned seconds = timer.isValid() ? unsigned(timer.elapsed() / 1000) : 0;
    timer.invalidate();
    return seconds;
}

QString platformText(const QList<StreamTargetInfo>& targets)
{
    QStringList names;
    for (const int type : {CDN_TWITCH, CDN_YOUTUBE, CDN_FACEBOOK, CDN_SOOP, CDN_KICK, CDN_RTMP})
        if (std::ranges::any_of(targets,
                                [&](const auto& target) { return cdnName(target.nType) == cdnName(type); }))
            names.append(cdnName(type));
    return names.join(" / ");
}

} // namespace

void OnAirAnalytics::recordStarted(bool withCard)
{
    m_recordTime.start();
    Ga4Library* analytics = Ga4Library::getInstance();
    if (DeviceManager::singleton()->hasDeviceOfModel("TK208"))
        analytics->sendDevicePropertyIsOn("TK208", "SyncApRecord", withCard);
    reportUse("Record");
    const RecordSettings settings = storedRecordSettings(false);
    if (settings.hdr) analytics->sendRecordType(true);
    analytics->sendRecordResolutionFps(modeText(settings.mode.size, settings.mode.fps));
    analytics->sendRecordVideoBitrate(QString::number(settings.videoBitrate));
    analytics->sendRecordAudioBitrate(QString::number(settings.audioBitrate));
    analytics->sendRecordAudioCh(settings.audioChannels);
}

void OnAirAnalytics::recordStopped()
{
    if (const unsigned seconds = takeSeconds(m_recordTime); seconds > longestUnreportedSeconds)
        Ga4Library::getInstance()->sendApRecordTime(seconds);
}

void OnAirAnalytics::streamStarted(const QList<StreamTargetInfo>& targets)
{
    m_streamTime.start();
    Ga4Library* analytics = Ga4Library::getInstance();
    for (const StreamTargetInfo& target : targets)
        analytics->sendPlatformStreamSetting(
            cdnName(target.nType), target.nBitrate,
            modeText({target.nWidth, target.nHeight}, target.nFps == 30 ? 30 : 60));
    analytics->sendMultiCdn(int(targets.size()), platformText(targets));
    reportUse("Stream");
}

void OnAirAnalytics::streamStopped()
{
    if (const unsigned seconds = takeSeconds(m_streamTime); seconds > longestUnreportedSeconds)
        Ga4Library::getInstance()->sendApStreamTime(seconds);
}

void OnAirAnalytics::reportUse(const char* alone) const
{
    const bool both = m_recordTime.isValid() && m_streamTime.isValid();
    Ga4Library::getInstance()->sendDevicePropertyIsOn({}, both ? "RecordAndStream" : alone, true);
}
