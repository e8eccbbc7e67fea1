// The dialogs of a firmware update, from the choice of a folder to the download history.
#include "Doldraven/UiController/Downloads/DialogDownloadHistory.h"
#include "Doldraven/UiController/Downloads/FirmwareUpdate.h"
#include "Doldraven/UiController/Downloads/MessageBoxCustomPath.h"
#include "Doldraven/UiController/Downloads/tests/Package.h"
#include "Doldraven/Util/Settings/Constants.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "tests/harness/slowdisk.h"
#include "tests/ui/UiTest.h"
#include "ui/Background.h"
#include "ui/SettingsGroup.h"
#include <QFileDialog>
#include <QLabel>
#include <QTemporaryDir>

using namespace std::chrono_literals;
using namespace uitest;

namespace {

QDialog& waitForBox(const char* name)
{
    QDialog* box = nullptr;
    require(
        [&] {
            box = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            return box && box->inherits(name);
        },
        name);
    QTest::qWait(50); // for the layout
    return *box;
}

class FirmwareDialogs : public testing::Test {
protected:
    FirmwareDialogs()
    {
        SettingsGroup().clear();
        window.resize(900, 700);
        show(window);
    }

    // Accepts the folder and returns the dialog that follows the download.
    QDialog& update(const QString& url, const char* next = "MessageDialog")
    {
        FirmwareUpdate::start(&window, {.devicePath = devicePath,
                                        .deviceName = "TK/1",
                                        .productName = "Capturo",
                                        .iconType = "CaptureCard",
                                        .version = "../2.0",
                                        .url = url});
        QDialog& box = waitForBox("MessageBoxCustomPath");
        require([&] { return find(box, "btnRed").isEnabled(); }, "the folder");
        click(box, "btnRed");
        return waitForBox(next);
    }

    GlobalSettingController& settings = *GlobalSettingController::getInstance();
    const QTemporaryDir folder;
    QString devicePath;
    QWidget window;
};

TEST_F(FirmwareDialogs, TheFolderIsRememberedAndUsable)
{
    MessageBoxCustomPath box(&window);
    const auto waitForPath = [&](const QString& path) {
        require([&] { return find(box, "btnRed").isEnabled(); }, "the folder");
        EXPECT_EQ(box.getPath(), path);
    };
    box.setPath({});
    EXPECT_FALSE(find(box, "btnRed").isEnabled());
    waitForPath(videosFolder());
    EXPECT_TRUE(QFileInfo(box.getPath()).isDir());

    settings.setFwPath(folder.filePath("gone"));
    settings.setSnapshotPath(folder.path());
    box.setPath("/no/such/folder");
    waitForPath(folder.path());
    box.open();
    screenshot(box, "firmware-folder");

    const auto choose = [&](const QString& chosen) {
        click(box, "btnCustomPath");
        auto& chooser = static_cast<QFileDialog&>(waitForBox("QFileDialog"));
        emit chooser.fileSelected(chosen);
        chooser.reject();
    };
    const QString longName = folder.filePath(QString(100, 'x'));
    QDir().mkpath(longName);
    choose(longName);
    waitForPath(longName);
    EXPECT_TRUE(find(box, "lineEditPath").toolTip().contains(longName));
    EXPECT_FALSE(find(box, "labelErrorPath").isVisible());
    click(box, "btnCancel");
    EXPECT_EQ(settings.getFwPath(), longName) << "not remembered after Cancel";

    const QTemporaryDir dead;
    const vc::harness::SlowDisk drive(dead.path().toStdString());
    drive.setOpenDelay(20s);
    box.open();
    box.setPath(dead.path());
    choose(folder.path());
    waitForPath(folder.path());
    drive.setOpenDelay(0s);
    Background::threads().waitForDone();
    QCoreApplication::processEvents();
    EXPECT_EQ(box.getPath(), folder.path()) << "the late reply is about an earlier choice";

    choose("/proc");
    waitForPath(videosFolder());
    EXPECT_TRUE(find(box, "labelErrorPath").isVisible());
}

TEST_F(FirmwareDialogs, TheHistoryShowsTheFiveLatest)
{
    DialogDownloadHistory history(&window);
    history.refreshHistory();
    history.open();
    EXPECT_TRUE(find(history, "labNoHistory").isVisible());
    EXPECT_FALSE(find(history, "history1").isVisible());
    screenshot(history, "firmware-history-empty");

    for (const int day : {3, 1, 7, 2, 6, 4, 5})
        settings.setDownloadHistory(QString("TK%1").arg(day), "Capturo", QString::number(day * 86'400'000LL),
                                    "CaptureCard", "https://example.org/a.zip", "/bin/sh");
    SettingsGroup("History").child("TK0").set("url", "https://example.org");
    click(history, "btnRefresh");
    QStringList names;
    for (int row = 1; row <= 5; ++row)
        names << find<QLabel>(find(history, QString("history%1").arg(row)), "labDeviceName").text();
    EXPECT_EQ(names.join(' '), "TK7 TK6 TK5 TK4 TK3");
    EXPECT_FALSE(find(history, "labNoHistory").isVisible());
}

class Download : public FirmwareDialogs {
protected:
    // Downloads /file and returns the outcome. `during` may act on the open dialog.
    DownloadFileDialog::Outcome download(const std::function<void(QDialog&)>& during = {})
    {
        std::optional<DownloadFileDialog::Outcome> outcome;
        DownloadFileDialog::start(
            &window, {{.url = QString::fromStdString(web.url("/file")), .folder = folder.path()}},
            [&](const auto& result) {
                EXPECT_FALSE(outcome);
                outcome = result;
            });
        if (during) during(waitForBox("DownloadFileDialog"));
        require([&] { return outcome.has_value(); }, "the outcome");
        QTest::qWait(50); // a second outcome would be a fault
        return *outcome;
    }

    vc::harness::WebService web;
};

TEST_F(Download, ReportsHowItEnded)
{
    web.on("/file", {.body = "firmware"});
    const auto done = download();
    EXPECT_EQ(done.code, DownloadFileDialog::Success);
    ASSERT_EQ(done.files.size(), 1);
    EXPECT_TRUE(QFile::remove(done.files[0].path));

    for (const auto& [status, code] : {std::pair(404, DownloadFileDialog::NoConnection),
                                       std::pair(503, DownloadFileDialog::ServerFailure)}) {
        web.on("/file", {.status = status});
        const auto failed = download();
        EXPECT_EQ(failed.code, code);
        EXPECT_TRUE(failed.failure.contains(QString::number(status)));
    }

    web.on("/file", {.body = std::string(1'000'000, 'x'), .stallAfter = 420'000});
    const std::function<void(QDialog&)> waysToCancel[] = {
        [](QDialog& dialog) {
            require([&] { return visibleText(dialog).contains("42"); }, "the progress");
            screenshot(dialog, "firmware-download");
            click(dialog, "btnCancel");
        },
        [](QDialog& dialog) { QTest::keyClick(&dialog, Qt::Key_Escape); },
        [](QDialog& dialog) { click(dialog, "btnQuit"); },
    };
    for (const auto& cancel : waysToCancel) EXPECT_EQ(download(cancel).code, DownloadFileDialog::Cancelled);
    EXPECT_TRUE(QDir(folder.path()).isEmpty());
}

class FirmwarePackage : public FirmwareDialogs {
protected:
    FirmwarePackage()
    {
        settings.setFwPath(folder.path());
        QFile mine(folder.filePath("mine.txt"));
        EXPECT_TRUE(mine.open(QIODevice::WriteOnly));
    }

    QStringList folders() const { return QDir(folder.path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot); }

    PackageServer server;
};

TEST_F(FirmwarePackage, ForAnotherSystemIsOfferedByItsFolder)
{
    const QString url = server.offer("Updater.exe", "", false);
    for (const char* name : {"TK_1 firmware .._2.0", "TK_1 firmware .._2.0 (2)"}) {
        QDialog& offer = update(url);
        EXPECT_TRUE(visibleText(offer).contains("Windows"));
        EXPECT_TRUE(visibleText(offer).contains("Updater.exe"));
        screenshot(offer, "firmware-other-system");
        EXPECT_TRUE(folders().contains(name)) << folders().join(" | ").toStdString();
        click(offer, "btnRed");
        const QString opened = QUrl::fromLocalFile(folder.filePath(name) + "/firmware/tool").toEncoded();
        EXPECT_TRUE(waitFor([&] { return QString::fromStdString(server.opened()).trimmed() == opened; }))
            << server.opened();
        EXPECT_TRUE(window.isVisible());
    }
    QString product, date, type, address, target;
    ASSERT_EQ(settings.getAllDeviceNameInHistory().size(), 1);
    settings.getDownloadHistory("TK/1", product, date, type, address, target);
    EXPECT_EQ(target, folder.filePath("TK_1 firmware .._2.0 (2)/firmware/tool/Updater.exe"));
    EXPECT_EQ(product + type + address, "CapturoCaptureCard" + url);
}

TEST_F(FirmwarePackage, LeavesNothingUnlessItIsAccepted)
{
    const auto expectNothing = [&] {
        EXPECT_TRUE(waitFor([&] { return folders().isEmpty(); })) << folders().join(" | ").toStdString();
        EXPECT_TRUE(QFileInfo::exists(folder.filePath("mine.txt")));
        EXPECT_TRUE(settings.getAllDeviceNameInHistory().isEmpty());
    };
    const auto expectRefusal = [&](const QString& url, const char* reason) {
        QDialog& refusal = update(url);
        EXPECT_TRUE(visibleText(refusal).contains(reason)) << visibleText(refusal).toStdString();
        screenshot(refusal, QString("firmware %1").arg(reason));
        click(refusal, "btnCancel");
        expectNothing();
    };
    expectRefusal(server.offer("setup.run", "", false), "has no signature");
    server.offer("setup.run", "");
    expectRefusal(server.tamper("setup.run"), "has been changed");
    server.offer("Updater.exe", "");
    expectRefusal(server.tamper("Updater.exe"), "has been changed");
    // Without a file name in its path.
    expectRefusal(QString::fromStdString(server.web.url("/")), "error 404");

    server.web.on("/firmware.zip", {.silent = true});
    click(update(QString::fromStdString(server.web.url("/firmware.zip")), "DownloadFileDialog"), "btnCancel");
    expectNothing();
    EXPECT_FALSE(QApplication::activeModalWidget());
}

TEST_F(FirmwarePackage, IsKeptWhileAnotherProgramUsesTheDevice)
{
    const QString node = folder.filePath("mine.txt");
    const vc::harness::Process user({"sleep", "100"}, {.output = node.toStdString()});
    devicePath = "usb#1#" + node;
    EXPECT_TRUE(visibleText(update(server.offer("setup.run", ""))).contains("occupied"));
    EXPECT_EQ(folders().size(), 1);
}

// The updater may run only when Vireocast has ended, so this test watches another process of itself.
TEST_F(FirmwareDialogs, TheUpdateRunsWhenVireocastHasEnded)
{
    const QString log = folder.filePath("log");
    if (const QString url = qEnvironmentVariable("FIRMWARE_URL"); !url.isEmpty()) {
        std::ofstream(vc::paths::config() / "endpoints.ini")
            << "[Installer]\nPublisher=" << qgetenv("FIRMWARE_PUBLISHER").toStdString() << "\nLauncher=env\n";
        settings.setFwPath(qEnvironmentVariable("FIRMWARE_FOLDER"));
        QDialog& question = update(url);
        screenshot(question, "firmware-question");
        click(question, "btnRed");
        EXPECT_TRUE(waitFor([this] { return !window.isVisible(); }));
        QTest::qWait(300);
        std::ofstream(qEnvironmentVariable("FIRMWARE_LOG").toStdString()) << "closed\n";
        return;
    }
    PackageServer server;
    const QString url = server.offer("setup.run", "echo updated >>'" + log.toStdString() + "'\n");
    vc::harness::Process vireocast({QCoreApplication::applicationFilePath().toStdString(),
                                    "--gtest_filter=FirmwareDialogs.TheUpdateRunsWhenVireocastHasEnded"},
                                   {.environment = {{"FIRMWARE_URL", url.toStdString()},
                                                    {"FIRMWARE_PUBLISHER", server.publisher.certificate()},
                                                    {"FIRMWARE_FOLDER", folder.path().toStdString()},
                                                    {"FIRMWARE_LOG", log.toStdString()}}});
    EXPECT_EQ(vireocast.wait(), 0);
    EXPECT_TRUE(waitFor([&] { return vc::harness::contents(log.toStdString()) == "closed\nupdated\n"; }))
        << vc::harness::contents(log.toStdString());
}

} // namespace
