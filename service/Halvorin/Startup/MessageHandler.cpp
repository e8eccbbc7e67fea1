#include "service/Halvorin/Startup/MessageHandler.h"
#include "service/Halvorin/Core/BlackBox.h"
#include <QTime>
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

void serviceMessageHandler(QtMsgType type, const QMessageLogContext& context, const QString& message)
{
    QByteArray text = message.toLocal8Bit();
    if (type == QtFatalMsg)
        text += QByteArray(" (") + context.file + ':' + QByteArray::number(context.line) + ", " +
                context.function + ')';
    else
        BlackBox::instance().write(type, message);

    // One call for the whole line, so that the lines of two threads do not mix.
    const QTime now = QTime::currentTime();
    std::fprintf(stderr, "\033[%sm[%02d:%02d:%02d %03d] %c: %s\033[0m\n", colorOf(type), now.hour(),
                 now.minute(), now.second(), now.msec(), BlackBox::levelLetter(type), text.constData());
}
