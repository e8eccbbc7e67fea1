#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "Doldraven/Util/CCdcLogManager.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "Doldraven/Util/Tool.h"
#include "Doldraven/Util/ValueChangeByIntervalThread.h"
#include "platform/paths/paths.h"
#include "tests/harness/web.h"
#include "tests/ui/UiTest.h"
#include "ui/AutoLogger.h"
#include "ui/LogManager.h"
#include "ui/Texts.h"
#include <QBuffer>
#include <QJsonDocument>
#include <QProcess>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace testing;

namespace {

void writeFile(const QString& path, const QByteArray& content = {})
{
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(content);
}

std::string readFile(const QString& path)
{
    QFile file(path);
    EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << path.toStdString();
    return file.readAll().toStdString();
}

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

} // namespace

TEST(LogManager, WritesTracesAndQtMessagesAcrossARollOver)
{
    QTemporaryDir folder;
    {
        LogManager log(nullptr, {.root = folder.path().toStdString()});
        AutoLogger written("Class::written"), silent("Class::silent", true), debug("Class::debug", false, 0);
        log.onUpdateLogFile();
        UI_LOG(Error) << "result =" << QString("five");
        qInfo("from Qt");
    }
    std::string text;
    for (const QFileInfo& file : Tool::allInfoInDir(folder.path())) text += readFile(file.filePath());
    for (const char* line :
         {"EntryFunction => Class::written", "LeaveFunction => Class::written", "result = five", "from Qt"})
        EXPECT_THAT(text, HasSubstr(line));
    EXPECT_THAT(text, Not(AnyOf(HasSubstr("Class::silent"), HasSubstr("Class::debug"))));

    const QString ini = folder.filePath("DebugLevel.ini");
    EXPECT_EQ(LogManager::minimumLevelOf(ini), 1);
    writeFile(ini, "[Debug]\nlevel=2\n");
    EXPECT_EQ(LogManager::minimumLevelOf(ini), 2);
}

TEST(Tool, NormalisesTheStoredLanguageBeforeLoadingIt)
{
    settings().setAppLanguage("ja-JP");
    Tool::initLanguage();
    EXPECT_EQ(Texts::language(), "ja_JP");
    EXPECT_EQ(Tool::getLastLanguage(), "ja_JP");
    EXPECT_EQ(uiText("LAB_BTN_CANCEL"), "キャンセル");
}

TEST(Tool, KeepsALanguageThatHasNoTranslationsYet)
{
    settings().setAppLanguage("it_IT");
    Tool::initLanguage();
    EXPECT_EQ(Tool::getLastLanguage(), "it_IT");
    EXPECT_EQ(uiText("LAB_BTN_CANCEL"), "Cancel");
}

TEST(Tool, EmptiesAFolderButNeverTheUsersOwn)
{
    QTemporaryDir root;
    const QString save = root.filePath("save");
    settings().setSnapshotPath(save);
    for (const char* name : {"Vireocast/take.mp4", "update/b", "update/A", "update/0/c"})
        writeFile(save + '/' + name);
    ASSERT_TRUE(QFile::link(save, root.filePath("link")));
    ASSERT_TRUE(QFile::link(save + "/Vireocast", save + "/update/link"));

    QStringList names;
    for (const QFileInfo& file : Tool::allInfoInDir(save + "/update")) names << file.fileName();
    EXPECT_EQ(names.join(' '), "A b c");
    for (const QString& kept :
         {save, save + '/', save + "/update/..", save + "/Vireocast", root.path(), root.filePath("link")})
        Tool::removeAllFileInList(kept);
    EXPECT_EQ(Tool::allInfoInDir(save).size(), 4);
    Tool::removeAllFileInList(save + "/update");
    EXPECT_EQ(Tool::allInfoInDir(save).size(), 1);
    EXPECT_TRUE(QFileInfo(save + "/update/0").isDir());
}

TEST(Tool, TheOutputFolderMustBeUsable)
{
    QTemporaryDir root;
    QString path = root.filePath("new/folder");
    EXPECT_EQ(Tool::getFreeSpaceMb(path), -1);
    EXPECT_TRUE(Tool::ensureVireocastPath(path));
    EXPECT_EQ(path, root.filePath("new/folder/Vireocast"));
    EXPECT_TRUE(Tool::ensureVireocastPath(path));
    EXPECT_EQ(path, root.filePath("new/folder/Vireocast")) << "the user may choose the folder itself";
    EXPECT_GT(Tool::getFreeSpaceMb(path), 0);
    writeFile(root.filePath("Vireocast"));
    for (QString unusable : {root.path(), QString("/proc")})
        EXPECT_FALSE(Tool::ensureVireocastPath(unusable));
}

TEST(Tool, DecryptsWhatOpensslEncrypted)
{
    QTemporaryDir root;
    const QString plain = root.filePath("plain"), encrypted = root.filePath("encrypted"),
                  output = root.filePath("output");
    for (const QByteArray key : {"short", "abcdefghijklmnopqrstuvwxyz"}) {
        for (const int size : {10, 16, 4095, 4096, 8191}) {
            writeFile(plain, QByteArray("0123456789abc").repeated(700).left(size));
            ASSERT_EQ(QProcess::execute("openssl", {"enc", "-aes-128-ecb", "-K",
                                                    key.leftJustified(16, '\0', true).toHex(), "-in", plain,
                                                    "-out", encrypted}),
                      0);
            EXPECT_EQ(Tool::decryptFile(encrypted, output, key), Tool::Decrypted);
            EXPECT_EQ(readFile(output), readFile(plain)) << size;
        }
    }
    QFile::remove(output);
    EXPECT_EQ(Tool::decryptFile(encrypted, output, "wrong"), Tool::BadKeyOrData);
    QFile::resize(encrypted, 100);
    EXPECT_EQ(Tool::decryptFile(encrypted, output, "abcdefghijklmnop"), Tool::BadKeyOrData);
    EXPECT_EQ(Tool::decryptFile(root.filePath("none"), output, "key"), Tool::CannotRead);
    EXPECT_EQ(Tool::decryptFile(encrypted, root.filePath("no/folder"), "key"), Tool::CannotCreate);
    EXPECT_EQ(Tool::allInfoInDir(root.path()).size(), 2);
}

TEST(Tool, TurnsBracesIntoLinks)
{
    EXPECT_EQ(Tool::convertBracesToLinks("{a}, {b} {} {a}", {"u%2"}),
              R"(<a href="u%2">a</a>, {b} {} <a href="u%2">a</a>)");
    EXPECT_EQ(Tool::convertBracesToCallbackLinks("{a}{FIX}.", {"u"}),
              R"(<a href="u">a</a><a href="callback://FIX">FIX</a>.)");
}

TEST(Tool, Av1NeedsADeviceThatPermitsIt)
{
    Tool& tool = *Tool::getInstance();
    EXPECT_TRUE(tool.checkAv1EncoderSupported(true));
    settings().setRecordVideoFormat("AV1");
    EXPECT_FALSE(tool.checkAv1EncoderSupported(true));
    EXPECT_TRUE(tool.checkAv1EncoderSupported(false));
    EXPECT_FALSE(tool.checkAv1EncoderSupported(false, "av1"));
    tool.setAv1DeviceCheck([] { return true; });
    EXPECT_TRUE(tool.checkAv1EncoderSupported(true));
}

TEST(CCdcLogManager, CleansStampsAndReplacesFilesWithoutLosingAny)
{
    CCdcLogManager manager;
    QBuffer port;
    QObject::connect(&port, &QIODevice::readyRead, &manager, &CCdcLogManager::receiveLogData);
    const auto receive = [&](const QByteArray& data) {
        port.close();
        port.setData(data);
        port.open(QIODevice::ReadOnly);
        emit port.readyRead();
    };
    const auto files = [] { return Tool::allInfoInDir(CCdcLogManager::portFolder("pts/0")); };

    manager.createLogFile("pts/0");
    receive("a\n\r\n\r\tb\n  c");
    manager.createLogFile("pts/0");
    ASSERT_EQ(files().size(), 2);
    EXPECT_THAT(readFile(files()[0].filePath()),
                MatchesRegex("a\nb\n c\n\\[../.. ..:..:..\\]\n-{30}\n\n\n\n"));
    for (int more = 0; more < 4; ++more) manager.createLogFile("pts/0");
    receive(QByteArray(18 * 1024 * 1024, 'x'));
    EXPECT_EQ(files().size(), 6);
    receive("x");
    EXPECT_EQ(files().size(), 5);
}

TEST(ValueChangeThread, ABurstGivesOneSignal)
{
    std::atomic<int> emitted = 0;
    valueChangeByIntervalThread thread;
    QObject::connect(&thread, &valueChangeByIntervalThread::valueChange, [&] { ++emitted; });
    for (int change = 0; change < 10; ++change) thread.markChanged();
    thread.start();
    ASSERT_TRUE(uitest::waitFor([&] { return emitted > 0; }));
    thread.markChanged();
    ASSERT_TRUE(uitest::waitFor([&] { return emitted > 1; }));
    thread.stop();
    EXPECT_EQ(emitted, 2);
}

TEST(Ga4Library, PostsEventsOnlyWithAServiceAndConsent)
{
    vc::harness::WebService web;
    web.on("/collect", {.status = 204});
    web.on("/address", {.body = "203.0.113.7\n"});
    const auto posted = [&](size_t count) {
        return uitest::waitFor([&] { return web.requests("/collect").size() >= count; });
    };
    Ga4Library& client = *Ga4Library::getInstance();
    const QSignalSpy ready(&client, &Ga4Library::updateGaPointer);
    settings().setAgreeGa(true);
    Ga4Library::initUserInfoTask();
    ASSERT_TRUE(uitest::waitFor([&] { return !ready.isEmpty(); }));
    client.sendClickEvent("no service");
    writeFile(
        QString::fromStdString(vc::paths::config() / "endpoints.ini"),
        QString(
            "[Analytics]\nMeasurementId=G-1\nApiSecret=s\nAddress=%1/collect\nPublicAddressEcho=%1/address\n")
            .arg(web.url().c_str())
            .toUtf8());
    Ga4Library::collectUserInfo();
    settings().setAgreeGa(false);
    client.sendClickEvent("no consent");

    settings().setAgreeGa(true);
    client.getPublicIp();
    client.sendApRecordTime(601);
    ASSERT_TRUE(posted(1));
    client.sendVideoDevice("Camera", 5, "1080p60");
    ASSERT_TRUE(posted(2));
    const auto requests = web.requests("/collect");
    EXPECT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[0].query, "measurement_id=G-1&api_secret=s");
    EXPECT_EQ(requests[0].headers.at("content-type"), "application/json");
    const auto body = [&](int index) { return QJsonDocument::fromJson(requests[index].body.c_str()); };
    EXPECT_EQ('{' + body(0)["client_id"].toString() + '}', settings().getUserId());
    EXPECT_EQ(body(0)["events"][0]["params"]["Event_Description"].toString(), "10 - 30 minutes");
    EXPECT_EQ(body(1)["ip_override"].toString(), "203.0.113.7");
    EXPECT_EQ(body(1)["events"][0]["params"]["Event_Value"].toString(), "VIDEO_FORMAT_NV12");
    EXPECT_TRUE(body(1)["events"][0]["params"]["Event_Value_2"].isUndefined());
}
