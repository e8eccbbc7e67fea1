#include "Doldraven/Util/Updates/ShareMemoryComunication.h"
#include "platform/paths/paths.h"
#include "tests/harness/catalogue.h"
#include "tests/harness/display.h"
#include "tests/harness/publisher.h"
#include "tests/ui/UiTest.h"
#include "web/UnzipController.h"
#include <fstream>

namespace {

using vc::harness::contents;

// Runs the installed tool on a display of its own, as the application starts it.
class UpdateTool : public testing::Test {
protected:
    UpdateTool()
    {
        qunsetenv("QT_QPA_PLATFORM"); // the tool shows real windows
        QCoreApplication::setApplicationVersion("v1.1.9");
        std::ofstream(vc::paths::config() / "endpoints.ini")
            << "[WebApi]\nAddress=" << service.url() << "\n[Installer]\nPublisher=" << publisher.certificate()
            << "\nLauncher=env\n";
        vc::harness::serveCatalogue(service, "[]");
        std::filesystem::create_directory(folder / "package");
    }
    ~UpdateTool() override { std::filesystem::remove(vc::paths::config() / "endpoints.ini"); }

    // Writes a script and signs it.
    std::filesystem::path makeInstaller(const std::string& script) const
    {
        const std::filesystem::path installer = folder / "package/setup.run";
        std::ofstream(installer) << "#!/bin/sh\n" << script;
        publisher.sign(installer);
        return installer;
    }

    std::filesystem::path pack() const
    {
        const std::filesystem::path package = folder / "vireocast.zip";
        EXPECT_TRUE(UnzipController::compressDir(QString::fromStdString(folder / "package"),
                                                 QString::fromStdString(package)));
        return package;
    }

    void publish(const std::filesystem::path& package)
    {
        const std::string path = "/" + package.filename().string();
        service.on(path, [this, package](const auto&) {
            EXPECT_TRUE(vc::harness::eventually([this] { return isPackageReady.load(); }, 60));
            return vc::harness::WebService::Reply{.file = package};
        });
        // The neighbouring sub-category is another product.
        vc::harness::serveCatalogue(service, R"([
            {"version": "9.0", "p_category_s": "181", "download_global": "http://127.0.0.1/other.zip"},
            {"version": "1.1.8", "p_category_s": "180", "download_global": "http://127.0.0.1/old.zip"},
            {"version": "1.2.0", "p_category_s": "180", "show_date": "2026-12-01", "url": "https://example.org",
             "description": "<p>Record &amp; stream at the same time.</p><p>Faster start.</p>",
             "download_global": ")" + service.url(path) +
                                                 "\"}]");
    }

    void start()
    {
        ShareMemoryComunication::getInstance()->startUpdateToolAndWait(
            &owner, [this](const QString& reported) { result = reported; });
    }

    QString waitForEnd()
    {
        uitest::require([this] { return result.has_value(); }, "the end of the update tool");
        return *std::exchange(result, std::nullopt);
    }

    // Waits for a page and presses its primary button, if it has one.
    void passPage(const std::string& title, const std::string& key = "Return")
    {
        uitest::require([&] { return display.waitForWindow(title, 0.1); }, title.c_str());
        QTest::qWait(title == "Installing" ? 1200 : 300); // until it is painted
        display.screenshot(uitest::screenshotPath("update " + title));
        if (!key.empty()) display.key(key);
    }

    std::string newFolders() const
    {
        return vc::harness::outputOf({"find", vc::paths::cache(), "-name", "update-*"});
    }

    const std::string tool = vc::paths::program() / "QuorvaneUpdateSoftwareProgram";
    const vc::harness::Folder folder;
    const vc::harness::Publisher publisher;
    std::atomic<bool> isPackageReady = false; // until then the download waits
    vc::harness::WebService service;
    const vc::harness::Display display{1000, 700};
    QObject owner;
    std::optional<QString> result;
};

TEST_F(UpdateTool, InstallsANewerVersion)
{
    const std::string log = folder / "log", go = folder / "go";
    // Fails at first, and then works until the test lets it finish.
    makeInstaller("echo \"$@\" >>" + log + "\n[ $(wc -l <" + log + ") = 1 ] && exit 1\n" +
                  "echo 50 >VireocastInstallerUpdateProgress\n" + "while [ ! -e " + go +
                  " ]; do sleep 0.1; done\n" + "echo Ok >VireocastInstallerUpdateState\n");
    publish(pack());
    start();
    uitest::require([&] { return display.waitForWindow("New Version", 0.1); }, "the window");
    // Only one runs at a time.
    EXPECT_EQ(vc::harness::Process({tool, "46", "180", "1.0", "en", "Vireocast", "", "Vireocast"}).wait(),
              255);
    passPage("New Version");
    passPage("Downloading", "");
    isPackageReady = true;
    passPage("Installation Failed");
    passPage("Installing", "Escape"); // does nothing
    std::ofstream{go};
    passPage("Update Completed");
    EXPECT_EQ(waitForEnd(), "1|1|0");
    EXPECT_EQ(contents(log), "--silent\n--silent\n");
    EXPECT_EQ(newFolders(), "");
    EXPECT_EQ(service.requests("/software/software_api.php").back().field("p_id"), "46");
}

TEST_F(UpdateTool, RunsNoInstallerThatWasChanged)
{
    const auto installer =
        makeInstaller("echo Ok >VireocastInstallerUpdateState; touch " + (folder / "ran").string());
    std::ofstream(installer, std::ios::app) << "\n";
    publish(pack());
    isPackageReady = true;
    start();
    passPage("New Version");
    passPage("Download Failed", "Escape");
    passPage("Cancel Update", "Escape");
    EXPECT_EQ(waitForEnd(), "1|1|0");
    EXPECT_FALSE(std::filesystem::exists(folder / "ran"));
    EXPECT_EQ(newFolders(), "");
}

TEST_F(UpdateTool, DoesNotInstallWhileItAsksWhetherToCancel)
{
    // This package is the installer itself.
    const auto installer =
        makeInstaller("echo Ok >VireocastInstallerUpdateState; touch " + (folder / "ran").string());
    publish(installer);
    service.on("/setup.run.p7s", {.file = installer.string() + ".p7s"});
    start();
    passPage("New Version");
    passPage("Downloading", "Escape");
    passPage("Cancel Update", "");
    isPackageReady = true;
    uitest::require([&] { return !service.requests("/setup.run.p7s").empty(); }, "the signature");
    QTest::qWait(500);
    EXPECT_FALSE(std::filesystem::exists(folder / "ran"));
    passPage("Cancel Update");
    passPage("Update Completed");
    EXPECT_EQ(waitForEnd(), "1|1|0");
    EXPECT_TRUE(std::filesystem::exists(folder / "ran"));
}

TEST_F(UpdateTool, EndsAtOnceWithoutANewerVersion)
{
    start();
    EXPECT_EQ(waitForEnd(), "1|0|0");

    service.on("/software/software_api.php", {.status = 503});
    start();
    EXPECT_EQ(waitForEnd(), "1|0|-1");
}

TEST_F(UpdateTool, LooksForTheInstalledVireocastInTheSystemsLanguageWithoutArguments)
{
    publish(makeInstaller("exit"));
    const vc::harness::Process process(
        {tool}, {.environment = {{"LC_ALL", "de_DE.UTF-8"}}, .output = {}, .folder = {}});
    uitest::require([&] { return display.waitForWindow("Neue Version", 0.1); }, "the German window");
    EXPECT_EQ(service.requests("/software/software_api.php").back().field("p_category_s"), "180");
}

} // namespace
