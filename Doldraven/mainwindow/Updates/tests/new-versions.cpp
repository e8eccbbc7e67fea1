// New versions of Vireocast and Trevikon: the real window, the real update tool and signed installers, with a
// scripted software catalogue.
#include "Doldraven/Manager/Updates/VersionCheck.h"
#include "Doldraven/Util/Updates/ShareMemoryComunication.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/tests/Journey.h"
#include "platform/paths/paths.h"
#include "platform/process/process.h"
#include "platform/settings/settings.h"
#include "tests/harness/catalogue.h"
#include "tests/harness/publisher.h"
#include "ui/Texts.h"
#include "web/QorvServerController.h"
#include "web/UnzipController.h"
#include <QPushButton>
#include <fstream>

using namespace journey;
using namespace uitest;
using vc::harness::contents;
using vc::harness::outputOf;

namespace {

constexpr char tool[] = "QuorvaneUpdateSoftwareProgram";

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

class NewVersions : public testing::Test {
protected:
    NewVersions()
    {
        QFile::remove(versionFile); // a run that was killed may have left it
        std::ofstream(vc::paths::config() / "endpoints.ini")
            << "[WebApi]\nAddress=" << service.url() << "\n[Installer]\nPublisher=" << publisher.certificate()
            << "\nLauncher=env\n";
        vc::harness::serveCatalogue(service, "[]");
    }
    ~NewVersions() override
    {
        QFile::remove(versionFile);
        std::filesystem::remove(vc::paths::config() / "endpoints.ini");
    }

    // Offers a package with an installer that runs these commands.
    void publish(const std::string& subCategory, const std::string& name, const std::string& commands,
                 bool isIntact = true, const std::string& oldestVersion = "1.0")
    {
        const std::filesystem::path package = folder / name;
        std::filesystem::create_directories(package);
        std::ofstream(package / "setup.run") << "#!/bin/sh\n" << commands << "\n";
        publisher.sign(package / "setup.run");
        if (!isIntact) std::ofstream(package / "setup.run", std::ios::app) << " ";
        const std::string path = "/" + name + ".zip", archive = package.string() + ".zip";
        EXPECT_TRUE(
            UnzipController::compressDir(QString::fromStdString(package), QString::fromStdString(archive)));
        service.on(path, {.file = archive});
        const std::string release = R"({"version": "99.2.0", "show_date": "2026-12-01", "p_category_s": ")" +
                                    subCategory + R"(", "download_global": ")" + service.url(path) +
                                    R"(", "force_version": ")" + oldestVersion +
                                    R"(", "description": "Record and stream at the same time."})";
        vc::harness::serveCatalogue(service, [=, this](const auto& request) {
            const bool isAsked = request.field("p_category_s") == subCategory;
            // The neighbours are other products.
            return vc::harness::WebService::Reply{
                .body = isAsked ? R"([{"version": "100.0", "p_category_s": "181"},)" + release + "]" : "[]",
                .delay = isSlow ? 1000ms : 0ms};
        });
    }

    static void check()
    {
        QSignalSpy found(VersionCheck::singleton(), &VersionCheck::onApHasNewVersion);
        VersionCheck::singleton()->detectNewSwVersion();
        require([&] { return !found.isEmpty(); }, "the new version");
    }

    // Returns nothing when there is no such window.
    static std::string findWindow(std::vector<std::string> search)
    {
        search.insert(search.begin(), "xdotool");
        try {
            return outputOf(search);
        } catch (const std::runtime_error&) {
            return {};
        }
    }

    static bool hasToolWindow(const std::string& title)
    {
        return !findWindow({"search", "--onlyvisible", "--name", "^" + title + "$"}).empty();
    }

    // Waits for a page of the update tool and presses a key there.
    static void passPage(const std::string& title, const std::string& key = "Return")
    {
        require([&] { return hasToolWindow(title); }, title.c_str());
        letRun(500ms); // until it is painted
        outputOf({"import", "-window", "root", screenshotPath("new " + title)});
        activate(title);
        outputOf({"xdotool", "key", key});
    }

    static void activate(const std::string& title)
    {
        outputOf(
            {"xdotool", "search", "--onlyvisible", "--name", "^" + title + "$", "windowactivate", "--sync"});
    }

    // Until the application has noticed the end, it takes a click as one for the tool that is ending.
    void waitForToolToEnd()
    {
        require([this] { return !toolEnds.isEmpty(); }, "the end of the update tool");
        toolEnds.clear();
    }

    static QString markOf(const RunningApp& app, const char* button)
    {
        return app.find(button).property("cssClass").toString();
    }

    QSignalSpy toolEnds{ShareMemoryComunication::getInstance(), &ShareMemoryComunication::toolEnded};
    const vc::harness::Folder folder;
    const std::string ran = folder / "ran";
    const QString versionFile = QCoreApplication::applicationDirPath() + "/ApInfo.ini";
    const vc::harness::Publisher publisher;
    std::atomic<bool> isSlow = false;
    vc::harness::WebService service;
};

TEST_F(NewVersions, TheStartFindsOneAndTheToolInstallsIt)
{
    publish("180", "vireocast", "echo Ok >VireocastInstallerUpdateState; touch " + ran);
    QSignalSpy devices(QorvServerController::getInstance(), &QorvServerController::initFinished);
    service.on("/software/p_info_api.php", {.body = "[]"});
    const RunningApp app;
    require([&] { return markOf(app, "btnSettings") == "iconSettingNew"; }, "the mark");
    require([&] { return devices.size() == 1; }, "the list of devices");

    passPage("New Version");
    passPage("Update Completed");
    waitForToolToEnd();
    EXPECT_TRUE(std::filesystem::exists(ran));

    screenshot(app.window(), "new-version-mark");
    click(app.window(), "btnSettings");
    QWidget& dialog = waitForDialog("Vireocast 99.2.0 is available.");
    screenshot(dialog, "new-version-row");
    EXPECT_TRUE(settings().getClickSettingWhenNewAp());

    // A package with one byte more is refused.
    std::filesystem::remove(ran);
    publish("180", "changed", "echo Ok >VireocastInstallerUpdateState; touch " + ran, false);
    click(dialog, "updateApBtn");
    require([] { return hasToolWindow("New Version"); }, "the update tool");
    // Only one runs at a time.
    EXPECT_EQ(vc::harness::Process({tool, "46", "180", "1.0", "en", "Vireocast", "", "Vireocast"}).wait(),
              255);
    // The dialog covers the tool, and a second click brings it back.
    activate("Settings");
    click(dialog, "updateApBtn");
    require(
        [] {
            return findWindow({"getactivewindow", "getwindowname"}) == "New Version\n";
        },
        "the tool in front");
    passPage("New Version");
    passPage("Download Failed", "Escape");
    passPage("Cancel Update", "Escape");
    waitForToolToEnd();
    EXPECT_FALSE(std::filesystem::exists(ran));

    // Meanwhile the release was withdrawn.
    vc::harness::serveCatalogue(service, "[]");
    click(dialog, "updateApBtn");
    QWidget& message = waitForDialog("MessageDialog");
    EXPECT_TRUE(visibleText(message).contains("You have the latest version"));
    screenshot(message, "no-new-version");
    click(message, "btnCancel");
    waitForToolToEnd();

    // What is installed is no longer offered, although this program goes on as the old version.
    publish("180", "installed",
            "printf '[Ver]\\nversion=v99.2.0\\n' >" + versionFile.toStdString() +
                "; echo Ok >VireocastInstallerUpdateState");
    click(dialog, "updateApBtn");
    passPage("New Version");
    passPage("Update Completed");
    waitForToolToEnd();
    EXPECT_TRUE(waitFor([&] { return !find(dialog, "updateApBtn").isVisible(); }));
    EXPECT_EQ(markOf(app, "btnSettings"), "iconSetting");
    letRun(4s);
    EXPECT_TRUE(vc::process::running(tool).empty()) << "it is offered again";
    click(dialog, "btnClose");
}

TEST_F(NewVersions, TheToolWaitsForTheEndOfARecording)
{
    const RunningApp app;
    publish("180", "vireocast", "touch " + ran);
    check();
    isSlow = true;
    require([] { return !vc::process::running(tool).empty(); }, "the update tool");
    startRecording(app);
    waitForToolToEnd();
    isSlow = false;
    letRun(4s);
    EXPECT_TRUE(vc::process::running(tool).empty());
    stopRecording(app);
    passPage("New Version", "Escape");
    passPage("Cancel Update", "Escape");
    waitForToolToEnd();

    settings().setAutoUpdate(false);
    check();
    QWidget& balloon = waitForDialog("Vireocast 99.2.0 is available.");
    screenshot(balloon, "new-version-balloon");
    click(balloon, "btnPreset");
    passPage("New Version", "Escape");
    passPage("Cancel Update", "Escape");
    waitForToolToEnd();
}

TEST_F(NewVersions, AMandatoryOneNeverEndsARecordingUnasked)
{
    const RunningApp app;
    publish("180", "vireocast", "touch " + ran, true, "99.0");
    VersionCheck::singleton()->detectNewSwVersion();
    QWidget& question = waitForDialog("Please update to the latest version");
    screenshot(question, "mandatory-version");
    EXPECT_FALSE(app.window().isVisible());

    OnAir& onAir = app.window().onAir();
    onAir.toggleRecording();
    require([&] { return onAir.isRecording(); }, "the recording");
    ModalAnswer stay("btnCancel");
    click(question, "btnCancel");
    EXPECT_TRUE(stay.wait());
    EXPECT_TRUE(waitFor([&] { return app.window().isVisible(); }));
    EXPECT_TRUE(onAir.isRecording());
    stopRecording(app);
}

TEST_F(NewVersions, TrevikonIsInstalledAndThenStarted)
{
    const RunningApp app([] { settings().setAutoUpdate(false); });
    VersionCheck::singleton()->detectNewTrevikonVersion();
    require([&] { return app.find("btnTrevikon").isEnabled(); }, "the button");

    const auto closeMessage = [](const QString& text, const QString& name) {
        QWidget& message = waitForDialog(text);
        screenshot(message, name);
        click(message, "btnCancel");
    };
    click(app.window(), "btnTrevikon");
    closeMessage("(-4)", "trevikon-no-address");

    const std::string program = folder / "trevikon", started = folder / "started",
                      registration = vc::paths::config() / "Tesslymark.conf";
    const std::string install =
        "cat >" + program + " <<'END'\n#!/bin/sh\necho $GST_PLUGIN_PATH >" + started + "\nEND\nchmod +x " +
        program + "\ncat >" + registration +
        " <<'END'\n[General]\nApplicationName=trevikon\nApplicationPath=" + folder.path().string() +
        "\nVersion=v99.2.0\nEND";
    publish("45", "changed-Tesslymark", install, false);
    click(app.window(), "btnTrevikon");
    closeMessage("damaged or has been changed", "trevikon-changed");
    EXPECT_EQ(markOf(app, "btnTrevikon"), "iconTrevikonNew");
    screenshot(app.window(), "trevikon-mark");

    publish("45", "Tesslymark", install);
    click(app.window(), "btnTrevikon");
    require([&] { return markOf(app, "btnTrevikon") == "iconTrevikon"; }, "the installation");
    EXPECT_EQ(outputOf({"find", vc::paths::cache(), "-name", "update-*"}), "");
    click(app.window(), "btnTrevikon");
    EXPECT_TRUE(waitFor([&] { return contents(started) == (folder / "gstreamer-1.0\n").string(); }));

    // A program that is gone counts as not installed.
    std::filesystem::remove(program);
    std::filesystem::remove(vc::paths::config() / "endpoints.ini");
    click(app.window(), "btnTrevikon");
    closeMessage("No service is set up", "trevikon-no-service");
    std::filesystem::remove(registration);
}

} // namespace
