// Where the steps of a check send their messages: to the log and, if there is a checker, to its signals.
#pragma once
#include "helpers/RtxCapabilityChecker/RtxCapabilityChecker.h"
#include <QLoggingCategory>

namespace vc::rtx {

Q_DECLARE_LOGGING_CATEGORY(category)

using Checker = RtxCapabilityChecker;

enum class Kind { Audio, Video };

inline QString nameOf(Kind kind)
{
    return kind == Kind::Audio ? "Audio" : "Video";
}

class Reporter {
public:
    explicit Reporter(Checker* checker = nullptr) : m_checker(checker) {}

    // Only with verbose logging.
    void debug(const QString& text) const;
    void info(const QString& text) const;
    void warning(const QString& text) const;
    void error(const QString& text) const;
    void progress(Kind kind, const QString& text, int percentage) const;

private:
    Checker* const m_checker;
};

} // namespace vc::rtx
