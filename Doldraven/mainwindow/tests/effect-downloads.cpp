// An effect whose files are not installed yet, in the real effect dialog of a camera, against a local server.
#include "Doldraven/UiController/Models/PluginModels.h"
#include "Doldraven/mainwindow/tests/CameraWindow.h"
#include "Doldraven/mainwindow/tests/FakePlugin.h"
#include "tests/harness/web.h"
#include "web/UnzipController.h"
#include <QCryptographicHash>

using namespace journey;
using namespace uitest;

namespace {

// Needs "net/model.bin" in its folder.
class DownloadedPlugin : public FakePlugin {
public:
    DownloadedPlugin() : FakePlugin("{downloaded}", Video) {}

    QString getName() const override { return "AI Relighting"; }
    QString getDescription() const override { return "Moves the light in the room."; }
    int getPluginType() const override { return isSupported ? Video : BackgroundRemoval; }
    bool isFunctionEnabled() const override { return isSupported; }
    QString getHelpLink() const override { return "https://example.org/cards"; }
    bool isNeedDownload() const override { return true; }
    bool isDownloaded() const override { return QFileInfo::exists(folder.filePath("new/net/model.bin")); }
    QMap<QString, DownloadDetail> getDownloadInfoMap() const override { return {{"model", package}}; }
    bool removeModel() override { return isRemovable; }
    bool cancelRemoveModel() override { return true; }

    // What lies in the target folder, which does not exist at first.
    QStringList files() const
    {
        return QDir(folder.filePath("new")).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
    }

    const QTemporaryDir folder;
    DownloadDetail package{.strDownloadFileName = "model.zip",
                           .strTargetFullPath = folder.filePath("new/"),
                           .strUnzipFolderName = "net",
                           .bIsNeedDeleteZipAfterUnzip = true};
    bool isSupported = true;
    bool isRemovable = false;
};

class EffectDownloads : public CameraWindow {
protected:
    void SetUp() override
    {
        CameraWindow::SetUp();
        QDir().mkpath(archive.filePath("in"));
        QFile model(archive.filePath("in/model.bin"));
        ASSERT_TRUE(model.open(QIODevice::WriteOnly));
        model.write(QByteArray(100'000, 'x'));
        model.close();
        const QString zip = archive.filePath("model.zip");
        ASSERT_TRUE(UnzipController::compressDir(archive.filePath("in"), zip));
        service.on("/model.zip", {.file = zip.toStdString()});
        service.on("/slow.zip", {.body = std::string(100'000, 'x'), .stallAfter = 37'000});
        QFile file(zip);
        ASSERT_TRUE(file.open(QIODevice::ReadOnly));
        checksum = QCryptographicHash::hash(file.readAll(), QCryptographicHash::Sha256).toHex();
        add(cameraId);
    }

    void offer(const char* path) { plugin.package.urlSource = QString::fromStdString(service.url(path)); }

    const QTemporaryDir archive;
    vc::harness::WebService service;
    DownloadedPlugin plugin;
    QString checksum;
};

TEST_F(EffectDownloads, AnEffectIsInstalledAndRemovedInItsDialog)
{
    QWidget& dialog = open("AI Relighting");
    const auto fails = [&](const char* expected) {
        click(dialog, "btnInstall");
        require(
            [&] {
                const QString text = visibleText(dialog);
                return text.contains(expected) && text.contains("Install");
            },
            expected);
        EXPECT_EQ(plugin.files(), QStringList()) << expected;
    };
    screenshot(dialog, "effect-download-missing");
    fails("No service is set up");
    offer("/none.zip");
    fails("error 404");
    screenshot(dialog, "effect-download-failed");
    offer("/model.zip");
    plugin.package.strDownloadFileChecksum = QString(64, '0');
    fails("damaged");
    plugin.package.strDownloadFileChecksum = checksum;
    plugin.package.nNeedDiskSize = qint64(1) << 60;
    fails("not enough space");
    plugin.package.nNeedDiskSize = 100'000;
    plugin.package.bIsNeedDeleteZipAfterUnzip = false;
    plugin.package.strDownloadFileName = "net"; // cannot replace the folder of this name
    fails("damaged");
    plugin.package.bIsNeedDeleteZipAfterUnzip = true;
    EXPECT_FALSE(plugin.page);

    click(dialog, "btnInstall");
    require([&] { return plugin.page && plugin.page->isVisible(); }, "the page of the effect");
    EXPECT_EQ(plugin.files(), QStringList("net"));
    EXPECT_TRUE(plugin.applied.endsWith(cameraId));
    screenshot(dialog, "effect-download-installed");

    const auto remove = [&] {
        ModalAnswer answer("btnRed");
        click(dialog, "btnDelete");
        EXPECT_TRUE(answer.wait());
    };
    remove();
    EXPECT_TRUE(visibleText(dialog).contains("cannot be removed"));
    plugin.isRemovable = true;
    remove();
    EXPECT_TRUE(visibleText(dialog).contains("when Vireocast closes"));
    letRun(300ms);
    screenshot(dialog, "effect-download-removal");
    click(dialog, "btnCancelRemove");
    EXPECT_TRUE(find(dialog, "btnDelete").isVisible());
    click(dialog, "btnOk");
}

TEST_F(EffectDownloads, ADownloadOutlivesItsDialogUntilItIsCancelled)
{
    offer("/slow.zip");
    const QPointer<QWidget> first = &open("AI Relighting");
    click(*first, "btnInstall");
    require([&] { return visibleText(*first).contains("37%"); }, "the progress");
    screenshot(*first, "effect-download-running");
    click(*first, "btnOk");
    require([&] { return !first; }, "the end of the dialog");
    {
        const ModalAnswer stay([](QWidget& question) {
            letRun(300ms);
            screenshot(question, "effect-download-closing");
            click(question, "btnCancel");
        });
        EXPECT_FALSE(app.window().close()) << "the program quits without asking";
        EXPECT_TRUE(stay.text().contains("still being downloaded"));
    }

    QWidget& dialog = open("AI Relighting");
    EXPECT_TRUE(visibleText(dialog).contains("37%"));
    ModalAnswer answer([](QWidget& question) {
        letRun(300ms);
        screenshot(question, "effect-download-cancel");
        click(question, "btnRed");
    });
    click(dialog, "btnCancel");
    EXPECT_TRUE(answer.wait());
    require([&] { return visibleText(dialog).contains("Install"); }, "the end of the download");
    EXPECT_EQ(plugin.files(), QStringList());
    EXPECT_FALSE(PluginModels::isAnyDownloading());
    click(dialog, "btnOk");
}

TEST_F(EffectDownloads, ADialogWithoutAnotherEffectSaysThatTheComputerIsTooWeak)
{
    plugin.isSupported = false;
    VideoPluginCoordinator::singleton()->updatePlugin({&plugin});
    QWidget& dialog = open(backgroundRemoval);
    EXPECT_TRUE(visibleText(dialog).contains("cannot run the effect"));
    EXPECT_TRUE(find(dialog, "labelState").isEnabled()) << "the link cannot be clicked";
    EXPECT_FALSE(visibleText(dialog).contains("Install"));
    screenshot(dialog, "effect-download-unsupported");
    click(dialog, "btnOk");
}

} // namespace
