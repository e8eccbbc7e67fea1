// Entry and exit tracing, and log lines built from Qt values. Thread-safe; never waits for the disk.
//
//   AutoLogger trace("MainWindow::init");                   one line now, one when the scope ends
//   UI_LOG(Error) << "addRecord fail, result =" << result;  levels: Debug, Info, Warning, Error
//
// Types 0 to 3 are written at the levels Debug to Error. Debug is off, so use type 0 for functions that run
// many times a second. A trace that is off costs one integer test.
#pragma once
#include "platform/log/log.h"
#include <QDebug>
#include <QString>

class VC_API AutoLogger {
public:
    // `function` must outlive the tracer; pass a string literal.
    explicit AutoLogger(const char* function, bool silent = false, int type = 1)
        : m_function(function), m_silent(silent), m_type(type)
    {
        if (!m_silent && vc::log::traced(m_type)) writeLog(true, m_function, m_type);
    }
    ~AutoLogger()
    {
        if (!m_silent && vc::log::traced(m_type)) writeLog(false, m_function, m_type);
    }
    Q_DISABLE_COPY_MOVE(AutoLogger)

    // Writes a single entry or leave line, to bracket a stretch of code by hand.
    static void writeLog(bool entry, const char* function, int type = 1);
    static void writeLog(bool entry, const QString& function, int type = 1);
    static void writeLogSimple(const QString& text, int type = 1);
    // Traces of a lower type are not written. The default is 1.
    static void setMinimumLevel(int level);

private:
    const char* m_function;
    bool m_silent;
    int m_type;
};

// Collects one line for UI_LOG and writes it when it is destroyed.
class VC_API LogLine {
public:
    LogLine(vc::log::Level level, const char* file, int line, const char* function)
        : m_level(level), m_file(file), m_line(line), m_function(function)
    {
    }
    ~LogLine();
    QDebug stream() { return QDebug(&m_text).noquote(); }

private:
    vc::log::Level m_level;
    const char* m_file;
    int m_line;
    const char* m_function;
    QString m_text;
};

#define UI_LOG(level)                                                                                        \
    for (bool uiLogOn = ::vc::log::enabled(::vc::log::Level::level); uiLogOn; uiLogOn = false)               \
    LogLine(::vc::log::Level::level, __FILE__, __LINE__, __func__).stream()
