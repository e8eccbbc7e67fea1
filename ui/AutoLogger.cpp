#include "ui/AutoLogger.h"
#include <QThread>
#include <QTime>

void AutoLogger::writeLog(bool entry, const char* function, int type)
{
    if (vc::log::traced(type))
        vc::log::detail::trace(entry ? "EntryFunction" : "LeaveFunction", function, type);
}

void AutoLogger::writeLog(bool entry, const QString& function, int type)
{
    if (vc::log::traced(type)) writeLog(entry, qUtf8Printable(function), type);
}

void AutoLogger::writeLogSimple(const QString& text, int type)
{
    const vc::log::Level level = vc::log::levelOfTrace(type);
    if (!vc::log::traced(type) || !vc::log::enabled(level)) return;
    vc::log::print(level, __FILE__, __LINE__, __func__, "\nAutoLoggerTime => %s%s, ThreadId => %p",
                   qPrintable(QTime::currentTime().toString("hh:mm:ss:zzz")), qUtf8Printable(text),
                   QThread::currentThreadId());
}

void AutoLogger::setMinimumLevel(int level)
{
    vc::log::setLeastTrace(level);
}

LogLine::~LogLine()
{
    vc::log::write(m_level, m_file, m_line, m_function, m_text.toStdString());
}
