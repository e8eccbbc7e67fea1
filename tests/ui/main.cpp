#include "ui/Look.h"
#include "ui/Texts.h"
#include <QApplication>
#include <QTemporaryDir>
#include <cstdio>
#include <gtest/gtest.h>

// The offscreen platform warns about every window feature that it lacks.
static void printMessage(QtMsgType type, const QMessageLogContext& context, const QString& message)
{
    if (!message.startsWith("This plugin does not support"))
        std::fprintf(stderr, "%s\n", qUtf8Printable(qFormatLogMessage(type, context, message)));
}

// Tests change and clear settings. Started without `build/env --fresh`, they must not use the developer's
// own.
static void useTemporaryUserFolders()
{
    if (qEnvironmentVariable("XDG_CONFIG_HOME").startsWith(QDir::tempPath() + '/')) return;
    static const QTemporaryDir home;
    for (const char* name : {"XDG_CONFIG_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME", "XDG_DATA_HOME"})
        qputenv(name, home.filePath(name).toUtf8());
}

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    useTemporaryUserFolders();
    // Only a display of the harness is used, never the developer's desktop.
    qputenv("QT_QPA_PLATFORM", qEnvironmentVariableIsSet("VC_TEST_DISPLAY") ? "xcb" : "offscreen");
    qInstallMessageHandler(printMessage);
    QApplication application(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);
    Look::apply();
    Texts::setLanguage("en_US");
    return RUN_ALL_TESTS();
}
