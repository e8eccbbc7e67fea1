#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include "Doldraven/Util/Settings/StreamTargetStore.h"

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
