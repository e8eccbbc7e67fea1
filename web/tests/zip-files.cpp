#include "tests/harness/process.h"
#include "tests/ui/UiTest.h"
#include "web/UnzipController.h"
#include <QDir>
#include <quazip/quazipfile.h>

namespace {

class ZipFiles : public testing::Test {
protected:
    QString at(const QString& path) const
    {
        return QString::fromStdString(folder.path().string()) + '/' + path;
    }

    void write(const QString& path, const QByteArray& text) const
    {
        QDir().mkpath(QFileInfo(at(path)).path());
        QFile file(at(path));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text);
    }

    QByteArray read(const QString& path) const
    {
        QFile file(at(path));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : "missing";
    }

    const vc::harness::Folder folder;
};

TEST_F(ZipFiles, HoldAWholeFolder)
{
    QByteArray large;
    for (int i = 0; i < 300'000; ++i) large += QByteArray::number(i * i);
    write("in/deep/er/large", large);
    write("in/ü.txt", "text");
    ASSERT_TRUE(UnzipController::compressDir(at("in"), at("pack.tar.zip")));
    write("out//pack/ü.txt", "an older and longer text");
    ASSERT_TRUE(UnzipController::extractArchive(at("pack.tar.zip"), at("out//"), true));
    EXPECT_TRUE(read("out/pack/deep/er/large") == large);
    EXPECT_EQ(read("out/pack/ü.txt"), "text");

    EXPECT_FALSE(UnzipController::extractArchive(at("none.zip"), at("none"), false));
    EXPECT_FALSE(UnzipController::extractArchive(at("in/ü.txt"), at("none"), false));
    EXPECT_FALSE(UnzipController::compressDir(at("none"), at("none.zip")));

    // One changed byte is noticed, and the file that it belongs to is not written.
    QFile archive(at("pack.tar.zip"));
    ASSERT_TRUE(archive.open(QIODevice::ReadWrite));
    archive.seek(archive.size() / 2);
    archive.putChar('!');
    archive.close();
    EXPECT_FALSE(UnzipController::extractArchive(at("pack.tar.zip"), at("bad"), false));
    EXPECT_EQ(read("bad/deep/er/large"), "missing");
}

TEST_F(ZipFiles, CannotWriteOutsideTheirFolder)
{
    QuaZip archive(at("evil.zip"));
    ASSERT_TRUE(archive.open(QuaZip::mdCreate));
    for (const char* name : {"../x", "a/../../x", "..\\x", "good", "sub/../fine", "by\\Windows"}) {
        QuaZipFile entry(&archive);
        ASSERT_TRUE(entry.open(QIODevice::WriteOnly, QuaZipNewInfo(name)));
        entry.write("evil");
    }
    archive.close();
    EXPECT_FALSE(UnzipController::extractArchive(at("evil.zip"), at("out"), false));
    EXPECT_EQ(read("x"), "missing");
    for (const char* name : {"out/good", "out/fine", "out/by/Windows"}) EXPECT_EQ(read(name), "evil") << name;
}

} // namespace
