#include "ui/Look.h"
#include "ui/Texts.h"
#include <QApplication>
#include <gtest/gtest.h>

int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    // Only a display of the harness is used, never the developer's desktop.
    qputenv("QT_QPA_PLATFORM", qEnvironmentVariableIsSet("VC_TEST_DISPLAY") ? "xcb" : "offscreen");
    QApplication application(argc, argv);
    QApplication::setQuitOnLastWindowClosed(false);
    Look::apply();
    Texts::setLanguage("en_US");
    return RUN_ALL_TESTS();
}
