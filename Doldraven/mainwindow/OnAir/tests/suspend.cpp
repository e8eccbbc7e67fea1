// The computer goes to sleep while the real window records.
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "tests/harness/desktopservices.h"
#include "ui/Texts.h"

using namespace journey;
using namespace uitest;

TEST(Suspend, WaitsForTheFileAndTheResumeSaysWhereItIs)
{
    vc::harness::DesktopServices power; // before the application connects
    const RunningApp app(chooseFormat);
    require([&] { return power.inhibited("sleep"); }, "the application's lock");
    startRecording(app);
    letRun(1s);

    power.announce(true);
    require([&] { return !power.inhibited("sleep"); }, "the consent");
    const vc::harness::Media file(app.recordings().value(0).toStdString());
    EXPECT_GT(file.video().duration, 0.4);

    power.announce(false);
    waitUntilUsable(app, "recordFuncBtn");
    QWidget& notice = waitForDialog(uiText("LAB_TXT_SAVE_PATH"));
    EXPECT_TRUE(visibleText(notice).contains(app.folder()));
    screenshot(app.window(), "resumed");
}
