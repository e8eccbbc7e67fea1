#include "ui/Look.h"
#include "ui/Texts.h"
#include <QApplication>
#include <cstdio>
#include <gtest/gtest.h>

// The offscreen platform warns about every window feature that it lacks.
static void printMessage(QtMsgType type, const QMessageLogContext& context, const QString& message)
{
    if (!message.startsWith("This plugin does not support"))
        std::fprintf(stderr, "%s\n", qUtf8Printable(qFormatLogMessage(type, context, message)));
}

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    // Only a display of the harness is used, never the developer's desktop.
    qputenv("QT_QPA_PLATFORM", qEnvironmentVariableIsSet("VC_TEST_DISPLAY") ? "xcb" : "offscreen");
    qInstallMessageHandler(printMessage);
    QApplication application(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);
    Look::apply();
    Texts::setLanguage("en_US");
    return RUN_ALL_TESTS();
}
