#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include "Doldraven/Manager/Camera/DeviceLights.h"
#include "Doldraven/Util/Settings/StreamTargetStore.h"

CardState judgeCards(const DeviceRecordStatus& status, const QList<int>& remainingSeconds)
{
    if (!status.bHasSdCard) return CardState::Missing;
    if (!status.bIsSdFormatMatch) return CardState::WrongFormat;
    if (!status.bIsSdCardSpaceEnough) return CardState::Full;
    if (status.bIsSdCardFail) return CardState::Slow;
    const auto isLow = [](int seconds) { return seconds <= StorageState::LowSeconds; };
    return std::ranges::any_of(remainingSeconds, isLow) ? CardState::Low : CardState::Fine;
}

Lights lightsFor(bool recording, StreamLink stream, StorageState::Level disk, CardState card)
{
    if (disk == StorageState::Full || disk == StorageState::Missing || stream == StreamLink::Interrupted)
        return {Led::Error, LedPattern::Error};
    Lights lights{Led::Idle, LedPattern::Idle};
    if (disk == StorageState::Low || card == CardState::Low)
        lights = {Led::Warning, LedPattern::Warning};
    else if (stream == StreamLink::Up)
        lights = {Led::Streaming, recording ? LedPattern::RecordingAndStreaming : LedPattern::Streaming};
    else if (recording)
        lights = {Led::Recording, LedPattern::Recording};
    if (card > CardState::Low && card != CardState::Missing) lights.pattern = LedPattern::Error;
    return lights;
}

QString timestampedPath(const QString& folder, const QDateTime& time, const QString& extension)
{
    return folder + '/' + time.toString(QStringLiteral("yyyyMMdd_hhmmss_zzz")) + '.' + extension;
}

QString makeVerticalFilePath(const QString& path)
{
    const qsizetype dot = path.lastIndexOf('.');
    return QString(path).insert(dot > 0 ? dot : path.size(), QLatin1String("_vertical"));
}

StreamQuality streamQuality(const StreamTargetInfo& target)
{
    if (target.dCurrentRate < 0.5 * target.nBitrate) return StreamQuality::Failing;
    return target.dCurrentRate < 0.8 * target.nBitrate ? StreamQuality::Weak : StreamQuality::Good;
}

QString normalizedServerUrl(const QString& url)
{
    const bool hasPath = url.section(QLatin1String("://"), -1).contains('/');
    return url.isEmpty() || hasPath ? url : url + '/';
}

bool isPortraitTarget(const StreamTargetInfo& target)
{
    return target.strId.startsWith(VERTICAL_TARGET_PREFIX);
}
