// The service's own update against the scripted web service.
#include "Companion.h"
#include "service/Halvorin/Ui/AppDownloadWindow.h"
#include "service/Halvorin/Ui/UpdateDialogs.h"
#include "service/Halvorin/Ui/UpdateFlow.h"
#include "tests/harness/publisher.h"
#include "tests/harness/web.h"
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QPlainTextEdit>

using namespace uitest;
using namespace vc::harness;
using testing::HasSubstr;

namespace {

const std::string api = "/software/software_api.php";

struct Update : Companion {
    Update()
    {
        // A preloaded sanitizer would crash the shell that runs the installers.
        qunsetenv("LD_PRELOAD");
        QLocale::setDefault(QLocale("en_US"));
        setEndpoint("WebApi/Address", web.url());
        setEndpoint("Installer/Publisher", publisher.certificate());
        setLauncher("exec \"$@\"");
        publish("/" + name, installer);
    }

    // Stands in for pkexec, which needs a desktop session.
    void setLauncher(const std::string& commands)
    {
        writeScript(scratch / "elevate", commands);
        setEndpoint("Installer/Launcher", scratch / "elevate");
    }

    // Commands that wait until the test creates this file in the folder of the installer.
    static std::string waitingFor(const std::string& file)
    {
        return "for i in $(seq 600); do [ -e " + file + " ] && break; sleep 0.05; done";
    }

    void publish(const std::string& path, const std::string& content)
    {
        web.on(path, {.body = content});
        web.on(path + ".p7s", {.body = publisher.signature(content)});
    }

    QUrl url(const std::string& path) const { return QUrl(QString::fromStdString(web.url(path))); }

    // Each release is a country and a version.
    void announce(const std::vector<std::pair<QString, QString>>& releases)
    {
        QJsonArray list;
        for (const auto& [country, version] : releases)
            list << QJsonObject{
                {"country", country},
                {"version", version},
                {"download_global", url("/" + name).toString()},
                {"description", "<p>Pairs <b>faster</b> &amp; in < 5 s.</p><ul><li>Two fixes.</li></ul>"}};
        web.on(api, {.body = QJsonDocument(list).toJson().toStdString()});
    }

    bool installerRan() const { return std::filesystem::exists(scratch / "ran"); }
    bool nothingDownloaded() const { return std::filesystem::is_empty(downloads.path()); }

    WebService web;
    Publisher publisher;
    // A shell would trip over this name.
    const std::string name = "Halvorin%20$(setup);1.1.run";
    const std::string installer =
        "#!/bin/sh\npwd >" + (scratch / "ran").string() + "\nexit\n" + std::string(400'000, '#');
    UpdateFlow flow{[] { return nullptr; }};
    QSignalSpy checked{&flow, &UpdateFlow::checked};
};

TEST_F(Update, ChoosesTheNewestReleaseForTheCountry)
{
    const struct {
        const char* locale;
        std::vector<std::pair<QString, QString>> releases;
        QString expected;
    } cases[] = {
        {"en_US", {{"us", "1.1"}}, "1.1"},
        {"en_US", {{"de,us", "1.0.7"}, {"us", "1.0.10"}, {"us", "1.0.9"}, {"de", "2.0"}}, "1.0.10"},
        {"en_US", {{"us", "1.0.6"}, {"us", "1.0.6.0"}, {"us", "0.9.9.9"}, {"us", "next"}}, ""},
        {"zh_HK", {{"cn", "1.2"}, {"others", "1.3"}}, "1.2"},
        {"it_IT", {{"cn", "1.3"}, {"others", "1.2"}}, "1.2"},
    };
    for (const auto& [locale, releases, expected] : cases) {
        QLocale::setDefault(QLocale(locale));
        announce(releases);
        SoftwareInfoApi query;
        QSignalSpy result(&query, &SoftwareInfoApi::requestLatestAppResult);
        query.requestLatestApp("1.0.6");
        ASSERT_TRUE(result.wait(20'000));
        EXPECT_EQ(result[0][0].toBool(), !expected.isEmpty());
        EXPECT_EQ(result[0][1].toStringList().value(0), expected);
    }
    EXPECT_EQ(web.requests(api).at(0).body, "os=6&p_id=61&quorvane_api=tapewell_express");
}

TEST_F(Update, TheUsersCheckAlwaysGetsAnAnswer)
{
    const auto answerTo = [&](const QString& screenshot, const QString& button) {
        ModalAnswer answer = lookAndClick(screenshot, button);
        flow.checkForUser();
        EXPECT_TRUE(answer.wait());
        return answer.text().toStdString();
    };
    announce({});
    EXPECT_THAT(answerTo("latest", "btnOk"), HasSubstr("You already have the latest version."));
    web.on(api, {.body = "<html>Please sign in</html>"});
    EXPECT_THAT(answerTo("check-failed", "btnRed"), HasSubstr("cannot be read"));
    web.on(api, {.status = 503});
    EXPECT_THAT(answerTo("check-failed", "btnRed"), HasSubstr("error 503"));
    setEndpoint("WebApi/Address", "");
    EXPECT_THAT(answerTo("no-service", "btnRed"), HasSubstr("No service is set up"));
    EXPECT_EQ(checked.size(), 1);
    EXPECT_EQ(web.requests().size(), 3u);
}

TEST_F(Update, EnterPressesTheButtonThatHasTheFocus)
{
    AppUpgradeWindow question(nullptr);
    show(question);
    auto& cancel = find(question, "btnCancle");
    cancel.setFocus();
    QTest::keyClick(&cancel, Qt::Key_Return);
    EXPECT_FALSE(question.isVisible());
    EXPECT_EQ(question.result(), QDialog::Rejected);
}

TEST_F(Update, ASignedInstallerIsOfferedDownloadedAndStarted)
{
    announce({{"us", "1.1"}});
    ModalAnswer question([&](QWidget& dialog) {
        look(dialog, "update-question");
        EXPECT_EQ(find<QPlainTextEdit>(dialog, "txtDescription").toPlainText(),
                  "Pairs faster & in < 5 s.\n• Two fixes.");
        click(dialog, "btnOk");
    });
    ModalAnswer download([&](QWidget& dialog) {
        EXPECT_TRUE(comesToSay(dialog, "Download Complete"));
        look(dialog, "download-complete");
        EXPECT_FALSE(installerRan());
        click(dialog, "btnCancel");
        if (!waitFor([&] { return !dialog.isVisible(); })) dialog.close();
    });
    flow.checkSilently();
    ASSERT_TRUE(checked.wait(20'000));
    EXPECT_TRUE(checked[0][0].toBool());
    EXPECT_FALSE(question.answered());

    QSignalSpy started(&flow, &UpdateFlow::installerStarted);
    flow.checkForUser();
    ASSERT_TRUE(waitFor([&] { return started.size() == 1 && installerRan(); }));
    EXPECT_THAT(question.text().toStdString(), HasSubstr("\n\nVersion: 1.1"));
    EXPECT_EQ(contents(scratch / "ran"), downloads.path().string() + "\n");
}

TEST_F(Update, ABadDownloadIsNotStartedAndTheWindowSaysWhy)
{
    std::string altered = installer;
    altered.back() = '!';
    const struct {
        const char* screenshot;
        std::string suffix;
        WebService::Reply reply;
        bool downloads;
        const char* reason;
    } cases[] = {
        {"404", "", {.status = 404, .body = installer}, false, "error 404"},
        {"cut", "", {.body = installer, .cutAfter = 150'000}, false, "connection was lost"},
        {"unsigned", ".p7s", {.status = 404}, false, "signature could not be downloaded"},
        {"altered", "", {.body = altered}, true, "damaged or has been changed"},
        {"foreign",
         ".p7s",
         {.body = Publisher().signature(installer)},
         true,
         "valid signature of the publisher"},
    };
    for (const auto& [screenshot, suffix, reply, downloads, reason] : cases) {
        SCOPED_TRACE(screenshot);
        publish("/setup.run", installer);
        web.on("/setup.run" + suffix, reply);
        AppDownloadWindow window(nullptr, {}, url("/setup.run"), {});
        show(window);
        if (downloads) {
            ASSERT_TRUE(comesToSay(window, "Download Complete"));
            click(window, "btnCancel");
        }
        ASSERT_TRUE(comesToSay(window, reason));
        look(window, QString("download-") + screenshot);
        EXPECT_TRUE(find(window, "btnRefresh").isVisible());
        EXPECT_TRUE(nothingDownloaded());
        click(window, "btnCancel");
        EXPECT_EQ(window.result(), QDialog::Rejected);
    }
    EXPECT_FALSE(installerRan());
}

TEST_F(Update, ARetryInstallsTheMirrorsFileAndCancelLeavesNothing)
{
    web.on("/stalled.run", {.body = installer, .stallAfter = installer.size() / 2 + 1});
    AppDownloadWindow stalled(nullptr, {}, url("/stalled.run"), {});
    show(stalled);
    ASSERT_TRUE(comesToSay(stalled, "50 %\nRemaining: "));
    look(stalled, "download-running");
    click(stalled, "btnCancel");
    EXPECT_TRUE(nothingDownloaded());

    publish("/mirror/other.run", installer);
    AppDownloadWindow window(nullptr, {}, url("/.profile"), url("/mirror/other.run?key=1"));
    show(window);
    ASSERT_TRUE(comesToSay(window, "The address is not valid."));
    click(window, "btnRefresh");
    ASSERT_TRUE(comesToSay(window, "other.run\nDownload Complete"));
    click(window, "btnCancel");
    EXPECT_TRUE(waitFor([&] { return installerRan(); }));
    EXPECT_EQ(web.requests("/mirror/other.run.p7s").at(0).query, "key=1");
}

TEST_F(Update, AnUnsignedCopyOfTheInstallerIsLeftAlone)
{
    std::ofstream(downloads / "setup-1.2.run") << "from the browser";
    publish("/setup-1.2.run", installer);
    AppDownloadWindow window(nullptr, {}, url("/setup-1.2.run"), {});
    show(window);
    ASSERT_TRUE(comesToSay(window, "setup-1.2-1.run\nDownload Complete"));
    click(window, "btnCancel");
    EXPECT_TRUE(waitFor([&] { return installerRan(); }));
    EXPECT_EQ(contents(downloads / "setup-1.2.run"), "from the browser");
}

TEST_F(Update, AnOlderInstallerOfTheSameNameDoesNotCount)
{
    const std::string old = "#!/bin/sh\n";
    std::ofstream(downloads / "setup.run") << old;
    publisher.sign(downloads / "setup.run");
    publish("/setup.run", installer);
    for (const char* version : {"1.2", "1.2"}) { // the second time without another download
        AppDownloadWindow window(nullptr, version, url("/setup.run"), {});
        show(window);
        ASSERT_TRUE(comesToSay(window, "setup-1.2.run\nDownload Complete"));
    }
    EXPECT_EQ(web.requests("/setup.run").size(), 1u);
    EXPECT_EQ(contents(downloads / "setup-1.2.run"), installer);
    EXPECT_EQ(contents(downloads / "setup.run"), old);
    EXPECT_TRUE(
        DownloadController::targetPath(url("/setup-1.20.run"), "1.2").endsWith("/setup-1.20-1.2.run"));
    EXPECT_TRUE(DownloadController::targetPath(url("/setup.run"), "2/../../x").endsWith("/setup-2.run"));
}

TEST_F(Update, AnArchiveIsOpenedAndNeverRun)
{
    web.on("/setup.zip", {.body = installer});
    writeScript(scratch / "xdg-open", "echo \"$1\" >" + (scratch / "opened").string());
    const QByteArray path = qgetenv("PATH");
    qputenv("PATH", scratch.path().c_str() + (':' + path));
    AppDownloadWindow window(nullptr, {}, url("/setup.zip"), {});
    show(window);
    EXPECT_TRUE(comesToSay(window, "Download Complete"));
    click(window, "btnCancel");
    qputenv("PATH", path);
    EXPECT_TRUE(waitFor([&] { return contents(scratch / "opened").ends_with("/setup.zip\n"); }));
    EXPECT_FALSE(installerRan());
}

TEST_F(Update, TheWindowStaysOpenUntilTheInstallerRuns)
{
    std::ofstream(downloads / "setup.run") << installer;
    publisher.sign(downloads / "setup.run");
    AppDownloadWindow window(nullptr, {}, url("/setup.run"), {});
    show(window);
    const auto installSays = [&](const QString& reason) {
        click(window, "btnCancel");
        return comesToSay(window, reason) && window.isVisible() && !installerRan();
    };
    setLauncher("exit 126");
    EXPECT_TRUE(installSays("rights were not granted"));
    look(window, "download-no-rights");
    setLauncher(waitingFor("closed") + "; exit 126");
    click(window, "btnCancel");
    window.close();
    QTest::keyClick(&window, Qt::Key_Escape);
    EXPECT_TRUE(window.isVisible()) << "nobody would report the failure";
    std::ofstream(downloads / "closed").put('\n');
    EXPECT_TRUE(comesToSay(window, "rights were not granted"));
    setLauncher("exit 3");
    EXPECT_TRUE(installSays("ended with error 3"));
    setEndpoint("Installer/Publisher", "");
    EXPECT_TRUE(installSays("No publisher is set up"));
    EXPECT_TRUE(web.requests().empty());
}

TEST_F(Update, AnInstallerCountsAsStartedOnlyOnceTheRightsAreGranted)
{
    setLauncher("touch asking; " + waitingFor("granted") + "; exec \"$@\"");
    writeScript(downloads / "setup.run", waitingFor("finished") + "; exit $1");
    publisher.sign(downloads / "setup.run");
    Installer launcher;
    QSignalSpy started(&launcher, &Installer::started), exited(&launcher, &Installer::exited);
    launcher.start(QString::fromStdString(downloads / "setup.run"), {"7"});
    ASSERT_TRUE(waitFor([&] { return std::filesystem::exists(downloads / "asking"); }));
    EXPECT_FALSE(started.wait(300));
    std::ofstream(downloads / "granted").put('\n');
    ASSERT_TRUE(started.wait(20'000));
    std::ofstream(downloads / "finished").put('\n');
    ASSERT_TRUE(exited.wait(20'000));
    EXPECT_EQ(exited[0][0].toInt(), 7);
}

TEST(DownloadTexts, UseTheLargestUnitAndSkipEmptyParts)
{
    EXPECT_EQ(DownloadController::formatSize(1023), "1023.0 bytes");
    EXPECT_EQ(DownloadController::formatSize(1024), "1.0 Kb");
    EXPECT_EQ(DownloadController::formatSize(3LL << 40), "3072.0 Gb");
    EXPECT_EQ(DownloadController::formatSpeed(262144), "256.0 KB / s");
    EXPECT_EQ(DownloadController::formatLeftTime(0), "Completed");
    EXPECT_EQ(DownloadController::formatLeftTime(3600), "Remaining: 1 h");
    EXPECT_EQ(DownloadController::formatLeftTime(3725), "Remaining: 1 h 2 min 5 s");
}

} // namespace
