#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include "Doldraven/Util/Settings/StreamTargetStore.h"
#include <limits>

namespace {

constexpr qint64 minimumFreeMb = 200;
constexpr qint64 lowSpaceSeconds = 15 * 60;
constexpr qint64 kilobitsPerMb = 8 * 1024;

} // namespace

StorageState judgeStorage(double freeMb, int bitrate)
{
    if (freeMb < 0) return {StorageState::Missing};
    if (freeMb < minimumFreeMb) return {StorageState::Full};
    if (bitrate <= 0) return {StorageState::Enough};
    const qint64 seconds = qint64(freeMb) * kilobitsPerMb / bitrate;
    return {seconds <= lowSpaceSeconds ? StorageState::Low : StorageState::Enough,
            int(qMin<qint64>(seconds, std::numeric_limits<int>::max()))};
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
