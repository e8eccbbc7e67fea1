#include "tests/harness/process.h"
#include "tests/harness/web.h"
#include "tests/ui/UiTest.h"
#include "web/UnzipController.h"
#include "web/downloadFunction.h"
#include <QDir>

namespace {

class Downloads : public testing::Test {
protected:
    QString at(const QString& path) const
    {
        return QString::fromStdString(folder.path().string()) + '/' + path;
    }
    QString url(const char* path) const { return QString::fromStdString(service.url(path)); }
    QStringList saved() const { return QDir(at("out")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot); }

    int download(const QList<DownloadFile>& files)
    {
        QSignalSpy finished(&downloader, &downloadFunction::allDownloadFinished);
        downloader.startDownload(files);
        EXPECT_TRUE(finished.isEmpty());
        uitest::require([&] { return !finished.isEmpty(); }, "the end of the download");
        EXPECT_EQ(finished.size(), 1);
        return finished.value(0).value(0).toInt();
    }

    void pack(const QString& archive)
    {
        QDir().mkpath(at("in/deep"));
        QFile file(at("in/deep/setup"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write("program");
        file.close();
        ASSERT_TRUE(UnzipController::compressDir(at("in"), at(archive)));
    }

    const vc::harness::Folder folder;
    vc::harness::WebService service;
    downloadFunction downloader;
};

TEST_F(Downloads, ArriveAndAreUnpackedBesideOlderOnes)
{
    pack("package.zip");
    service.on("/package.zip", {.file = at("package.zip").toStdString()});
    service.on("/notes", {.status = 302, .headers = {{"Location", "/notes.txt"}}});
    service.on("/notes.txt", {.body = "text"});
    const QList<DownloadFile> files = {{.url = url("/package.zip"), .folder = at("out")},
                                       {.url = url("/notes"), .folder = at("out"), .fileSize = 4}};
    QSignalSpy progress(&downloader, &downloadFunction::downloadPersent);
    for (const char* suffix : {"", "-1"}) {
        ASSERT_EQ(download(files), downloadFunction::Success) << downloader.failure().toStdString();
        EXPECT_EQ(downloader.files()[0].unpackedFolder, at("out/package") + suffix);
        EXPECT_TRUE(QFileInfo::exists(at("out/package") + suffix + "/deep/setup"));
        EXPECT_EQ(downloader.files()[1].path, at("out/notes") + suffix);
        EXPECT_EQ(progress.last().value(0), 100);
    }
}

TEST_F(Downloads, FailWithoutLeavingAnythingBehind)
{
    pack("cut.zip");
    QFile archive(at("cut.zip"));
    ASSERT_TRUE(archive.resize(archive.size() / 2));
    service.on("/cut.zip", {.file = at("cut.zip").toStdString()});
    service.on("/busy", {.status = 503, .body = "later"});
    service.on("/broken", {.body = std::string(100'000, 'x'), .cutAfter = 50'000});
    service.on("/short", {.body = "text"});
    service.on("/loop", {.status = 302, .headers = {{"Location", "/loop"}}});
    const struct {
        DownloadFile file;
        int result;
    } cases[] = {
        {{.url = url("/none")}, downloadFunction::Failed},
        {{.url = url("/busy")}, downloadFunction::ServerFailure},
        {{.url = url("/broken")}, downloadFunction::Failed},
        {{.url = url("/short"), .fileSize = 5}, downloadFunction::Failed},
        {{.url = url("/loop")}, downloadFunction::Failed},
        {{.url = url("/cut.zip")}, downloadFunction::Failed},
        {{.url = "file:///etc/passwd"}, downloadFunction::Failed},
    };
    for (auto [file, result] : cases) {
        file.folder = at("out");
        EXPECT_EQ(download({file}), result) << file.url.toStdString();
        EXPECT_FALSE(downloader.failure().isEmpty()) << file.url.toStdString();
        EXPECT_EQ(saved(), QStringList()) << file.url.toStdString();
    }

    // A cancelled download reports nothing more.
    service.on("/slow", {.body = std::string(100'000, 'x'), .stallAfter = 50'000});
    QSignalSpy finished(&downloader, &downloadFunction::allDownloadFinished);
    downloader.startDownload({{.url = url("/slow"), .folder = at("out")}});
    uitest::require([&] { return !saved().isEmpty(); }, "the partial file");
    downloader.cancelDownload();
    EXPECT_EQ(saved(), QStringList());
    EXPECT_EQ(download({}), downloadFunction::Success);
    EXPECT_EQ(finished.size(), 1);
}

} // namespace
