#include "helpers/RtxCapabilityChecker/Reporter.h"

namespace vc::rtx {

Q_LOGGING_CATEGORY(category, "quorvane.rtx.checker")

void Reporter::debug(const QString& text) const
{
    if (m_checker && m_checker->verboseLogging()) qCDebug(category).noquote() << text;
}

void Reporter::info(const QString& text) const
{
    qCInfo(category).noquote() << text;
}

void Reporter::warning(const QString& text) const
{
    qCWarning(category).noquote() << text;
    if (m_checker) emit m_checker->warningOccurred(text);
}

void Reporter::error(const QString& text) const
{
    qCCritical(category).noquote() << text;
    if (m_checker) emit m_checker->errorOccurred(text);
}

void Reporter::progress(Kind kind, const QString& text, int percentage) const
{
    if (m_checker && kind == Kind::Audio) emit m_checker->audioProgressUpdated(text, percentage);
    if (m_checker && kind == Kind::Video) emit m_checker->videoProgressUpdated(text, percentage);
    debug(QString("Progress: %1% - %2").arg(percentage).arg(text));
}

} // namespace vc::rtx
