#include "tests/harness/process.h"
#include "tests/harness/web.h"
#include "tests/ui/UiTest.h"
#include "web/DownloadImmediatelyFunc.h"
#include "web/downloadFunction.h"
#include <QDir>
#include <csignal>
#include <quazip/quazipfile.h>
#include <sys/resource.h>

namespace {

constexpr char checksumOfText[] = "982D9E3EB996F559E633F4D194DEF3761D909F5A3B647D1A851FEAD67C32C9D1";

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

    // Offers a zip file with a small and a large entry.
    void serve(const QString& name, const QString& largeEntry = "deep/model", int megabytes = 1)
    {
        QuaZip archive(at(name));
        ASSERT_TRUE(archive.open(QuaZip::mdCreate));
        const QByteArray block(1 << 20, 'x');
        for (const auto& [path, blocks] :
             {std::pair(QString("readme"), 0), std::pair(largeEntry, megabytes)}) {
            QuaZipFile entry(&archive);
            ASSERT_TRUE(entry.open(QIODevice::WriteOnly, QuaZipNewInfo(path)));
            for (int i = 0; i < blocks; ++i) entry.write(block);
        }
        archive.close();
        service.on('/' + name.toStdString(), {.file = at(name).toStdString()});
    }

    const vc::harness::Folder folder;
    vc::harness::WebService service;
    downloadFunction downloader;
};

TEST_F(Downloads, ArriveAndAreUnpackedBesideOlderOnes)
{
    serve("package.zip");
    service.on("/my%20n%C3%B6tes", {.status = 302, .headers = {{"Location", "/notes.txt"}}});
    service.on("/notes.txt", {.body = "text"});
    const QList<DownloadFile> files = {
        {.url = url("/package.zip"), .folder = at("out"), .fileSize = QFileInfo(at("package.zip")).size()},
        {.url = url("/my nötes"), .folder = at("out"), .fileSize = 4, .sha256 = checksumOfText}};
    QSignalSpy progress(&downloader, &downloadFunction::downloadPersent);
    for (const char* suffix : {"", "-1"}) {
        ASSERT_EQ(download(files), downloadFunction::Success) << downloader.failure().toStdString();
        EXPECT_EQ(downloader.files()[0].unpackedFolder, at("out/package") + suffix);
        EXPECT_EQ(QFileInfo(at("out/package") + suffix + "/deep/model").size(), 1 << 20);
        EXPECT_EQ(downloader.files()[1].path, at("out/my nötes") + suffix);
        EXPECT_EQ(progress.last().value(0), 100);
        // The second file is tiny.
        EXPECT_TRUE(std::ranges::any_of(progress, [](const auto& values) { return values[0] == 99; }));
    }
}

TEST_F(Downloads, FailWithoutLeavingAnythingBehind)
{
    serve("package.zip");
    serve("evil.zip", "../x");
    serve("cut.zip");
    QFile archive(at("cut.zip"));
    ASSERT_TRUE(archive.resize(archive.size() / 2));
    const std::string large(200'000, 'x');
    service.on("/busy", {.status = 503, .body = "later"});
    service.on("/broken", {.body = large, .cutAfter = 50'000});
    service.on("/stalled", {.body = large, .stallAfter = 50'000});
    service.on("/large", {.body = large});
    service.on("/text", {.body = "text"});
    service.on("/loop", {.status = 302, .headers = {{"Location", "/loop"}}});

    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, SIG_IGN);
    const rlim_t fullDisk = 100'000;
    const struct {
        DownloadFile file;
        int result = downloadFunction::Failed;
        rlim_t room = RLIM_INFINITY;
    } cases[] = {
        {{.url = url("/none")}},
        {{.url = url("/busy")}, downloadFunction::ServerFailure},
        {{.url = url("/broken")}},
        {{.url = url("/stalled")}},
        {{.url = url("/text"), .fileSize = 5}},
        {{.url = url("/text"), .sha256 = QString(checksumOfText).replace('9', '8')}},
        {{.url = url("/loop")}},
        {{.url = url("/cut.zip")}},
        {{.url = url("/evil.zip")}},
        {{.url = url("/package.zip"), .sha256 = checksumOfText}},
        {{.url = url("/large")}, downloadFunction::Failed, fullDisk},
        {{.url = url("/package.zip")}, downloadFunction::Failed, fullDisk},
        {{.url = "file:///etc/passwd"}},
    };
    for (auto [file, result, room] : cases) {
        file.folder = at("out");
        const rlimit limit{std::min(room, before.rlim_max), before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
        EXPECT_EQ(download({file}), result) << file.url.toStdString();
        setrlimit(RLIMIT_FSIZE, &before);
        EXPECT_FALSE(downloader.failure().isEmpty()) << file.url.toStdString();
        EXPECT_EQ(saved(), QStringList()) << file.url.toStdString();
    }
}

TEST_F(Downloads, CanBeCancelledAtAnyTime)
{
    service.on("/slow", {.body = std::string(100'000, 'x'), .stallAfter = 50'000});
    serve("large.zip", "model", 100);
    QSignalSpy finished(&downloader, &downloadFunction::allDownloadFinished);
    const struct {
        const char *path, *appearing;
    } cases[] = {{"/slow", "out/slow.part"}, {"/large.zip", "out/large"}};
    for (const auto& [path, appearing] : cases) {
        downloader.startDownload({{.url = url(path), .folder = at("out")}});
        uitest::require([&] { return QFileInfo::exists(at(appearing)); }, appearing);
        downloader.cancelDownload().waitForFinished();
        EXPECT_EQ(saved(), QStringList()) << path;
    }
    EXPECT_EQ(download({}), downloadFunction::Success);
    EXPECT_EQ(finished.size(), 1);
}

TEST_F(Downloads, CanBlockAThreadOfTheCaller)
{
    service.on("/first", {.body = "text"});
    service.on("/slow", {.body = std::string(100'000, 'x'), .stallAfter = 60'000});
    QString checksum = checksumOfText;
    const auto run = [&](const QStringList& paths) {
        QList<DownloadFile> files;
        for (const QString& path : paths)
            files << DownloadFile{.url = url(path.toUtf8()), .folder = at("out"), .sha256 = checksum};
        DownloadImmediatelyFunc blocking(files);
        QStringList reports;
        QObject::connect(&blocking, &DownloadImmediatelyFunc::downloadProgress, [&](double percent) {
            if (percent > 50 && percent < 100) blocking.stop(); // at 50, the second file begins
            if (percent == 100) reports << "100%";
        });
        QObject::connect(&blocking, &DownloadImmediatelyFunc::downloadFinished, [&] { reports << "end"; });
        QObject::connect(&blocking, &DownloadImmediatelyFunc::downloadError,
                         [&](const QString& error) { reports << error; });
        blocking.onDownload();
        return reports.join(", ");
    };
    EXPECT_EQ(run({"/first", "/first"}), "100%, 100%, end");
    EXPECT_EQ(saved(), QStringList{"first"});
    EXPECT_EQ(run({"/none"}), "HTTP status 404");
    EXPECT_EQ(run({"/slow"}), "Download cancelled");
    EXPECT_EQ(saved(), QStringList{"first"});
    checksum.replace('9', '8');
    EXPECT_EQ(run({"/first"}), "100%, The file is damaged");
    EXPECT_EQ(saved(), QStringList());
}

} // namespace
