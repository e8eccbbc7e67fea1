#include "service/Halvorin/Startup/MessageHandler.h"
#include "service/Halvorin/Core/BlackBox.h"
#include "service/Halvorin/Core/LogLines.h"
#include <cstdio>

static const char* colorOf(QtMsgType type)
{
    switch (type) {
    case QtInfoMsg:
        return "1;32";
    case QtWarningMsg:
        return "1;33";
    case QtCriticalMsg:
        return "1;31";
    case QtFatalMsg:
        return "1;35";
    default:
        return "0;37";
    }
}

// Never destroyed: other threads may log while the process exits.
static LineBatcher& console()
{
    static LineBatcher& lines = []() -> LineBatcher& {
        std::atexit([] { console().flush(); });
        return *new LineBatcher(
            [](const QByteArray& lines) { std::fwrite(lines.data(), 1, lines.size(), stderr); });
    }();
    return lines;
}

void serviceMessageHandler(QtMsgType type, const QMessageLogContext& context, const QString& message)
{
    QByteArray text = message.toLocal8Bit();
    if (type == QtFatalMsg)
        text += QByteArray(" (") + context.file + ':' + QByteArray::number(context.line) + ", " +
                context.function + ')';
    else
        BlackBox::instance().write(type, message);

    console().append(
        {"\033[", colorOf(type), "m[", logTime(' '), "] ", levelLetter(type), ": ", text, "\033[0m\n"});
    // The process may be about to end.
    if (type == QtCriticalMsg || type == QtFatalMsg) console().flush();
}
