// The service's classes in one process. What a phone sees of the whole program is tested in the scripts
// beside this file.
#include "platform/settings/settings.h"
#include "platform/sysinfo/load.h"
#include "service/Halvorin/Core/AppListManager.h"
#include "service/Halvorin/Core/BlackBox.h"
#include "service/Halvorin/Core/ConfigRepository.h"
#include "service/Halvorin/Core/DesktopEntry.h"
#include "service/Halvorin/Core/WindowsUtils.h"
#include "service/Halvorin/Server/WSServerManager.h"
#include "service/Halvorin/Station/StationController.h"
#include "service/Halvorin/tests/MockDeviceProvider.h"
#include "tests/ui/UiTest.h"
#include "ui/Desktop.h"
#include "web/admission/Admission.h"
#include <QJsonDocument>
#include <QProcess>
#include <QTcpServer>
#include <QTemporaryDir>
#include <QWebSocket>
#include <csignal>
#include <sys/resource.h>

using uitest::waitFor;

namespace {

struct Folder : IPathManager {
    QString getCustomAppsFilePath() const override { return root.filePath("custom_apps.json"); }
    QString getLogsDirectory() const override { return root.path(); }

    QString write(const QString& name, const QString& text) const
    {
        QFile file(QDir(root.path()).filePath(name));
        QDir().mkpath(QFileInfo(file).path());
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text.toUtf8());
        return file.fileName();
    }
    QString shortcut(const QString& name, const QString& lines) const
    {
        return write(name + ".desktop", "[Desktop Entry]\nType=Application\n" + lines + '\n');
    }

    QTemporaryDir root;
};

struct Client {
    Client(quint16 port, const QString& name)
    {
        QObject::connect(&socket, &QWebSocket::textMessageReceived,
                         [this](const QString& text) { texts << text; });
        socket.open(QUrl("ws://127.0.0.1:" + QString::number(port)));
        EXPECT_TRUE(waitFor([&] { return count("HELLO"); }));
        send("", "IDENTIFY",
             {{"password", ConfigRepository::instance().getAppPassword()}, {"deviceName", name}});
        EXPECT_TRUE(waitFor([&] { return count("\"ok\""); }));
    }
    void send(const QString& category, const QString& type, const QJsonObject& payload)
    {
        socket.sendTextMessage(
            QJsonDocument({{"category", category}, {"type", type}, {"payload", payload}}).toJson());
    }
    qsizetype count(const QString& part) const { return texts.filter(part).size(); }

    QStringList texts;
    QWebSocket socket;
};

} // namespace

TEST(Config, PasswordIsProtectedAndReplacedWhenItsKeyIsLost)
{
    auto& store = vc::settings::store("Halvorin");
    ConfigRepository& config = ConfigRepository::instance();
    EXPECT_TRUE(config.isPasswordEnabled());

    store.set("app_password", "written by hand");
    EXPECT_EQ(config.getAppPassword(), "written by hand");
    std::string stored = store.get("app_password", "");
    ASSERT_TRUE(stored.starts_with("protected:"));

    stored[20] = stored[20] == 'A' ? 'B' : 'A';
    for (const std::string& unusable : {stored, std::string()}) {
        store.set("app_password", unusable);
        const QString replacement = config.getAppPassword();
        EXPECT_EQ(replacement.size(), 8);
        EXPECT_EQ(config.getAppPassword(), replacement);
    }
}

TEST(Shortcuts, ArgumentsSurviveQuoting)
{
    const Folder folder;
    const auto argumentsOf = [&](const QString& exec) {
        const auto [program, arguments] =
            WindowsUtils::resolveShortcut(folder.shortcut("a", "Exec=env " + exec));
        EXPECT_TRUE(QDir::isAbsolutePath(program));
        return QProcess::splitCommand(arguments);
    };
    EXPECT_EQ(argumentsOf(R"(-x  "a b" %U 'c d' "%f" 100%% e\\ f)"),
              QStringList({"-x", "a b", "c d", "100%", "e f"}));
    for (const QString word : {R"("quoted" at both "ends")", R"(C:\s $HOME `id` 5%f)", R"(a"b)", "it's"})
        EXPECT_EQ(argumentsOf(Desktop::quoteForExec(word) + " next"), QStringList({word, "next"}));
}

TEST(Shortcuts, AutoStartCountsOnlyForThisProgram)
{
    const QString entry = qEnvironmentVariable("XDG_CONFIG_HOME") + "/autostart/Halvorin.desktop";
    ASSERT_TRUE(WindowsUtils::setAutoStart(true));
    EXPECT_TRUE(WindowsUtils::isAutoStartEnabled());
    Folder().write(entry, "[Desktop Entry]\nType=Application\nExec=/bin/true --minimum\n");
    EXPECT_FALSE(WindowsUtils::isAutoStartEnabled());
    EXPECT_TRUE(WindowsUtils::setAutoStart(false) && WindowsUtils::setAutoStart(false));
    EXPECT_FALSE(QFile::exists(entry));
}

TEST(AppList, ShowsWhatTheMenuShows)
{
    const Folder folder;
    qputenv("XDG_DATA_DIRS", (folder.root.filePath("first") + ':' + folder.root.filePath("second")).toUtf8());
    folder.shortcut("first/applications/removed", "Name=Removed\nExec=true 1\nHidden=true");
    folder.shortcut("second/applications/removed", "Name=Removed\nExec=true 1");
    folder.shortcut("first/applications/a",
                    "Name=Zebra 1.2\nExec=true\n[Desktop Action new]\nName=New\nExec=false");
    folder.shortcut("second/applications/same", "Name=Same command\nExec=true %F");
    folder.shortcut("second/applications/below/b", "Name=apple\nExec=true 2");
    for (const QString key :
         {"NoDisplay=true", "OnlyShowIn=Other;", "TryExec=absent", "Exec=absent", "Type=Link"})
        folder.shortcut("first/applications/" + key, "Name=Unlisted\nExec=true 3\n" + key);

    AppListManager apps(nullptr);
    apps.addCustomApp({.name = "Mine"});
    ASSERT_TRUE(waitFor([&] { return apps.getAllApps().size() > 1; }));
    QStringList names;
    for (const AppInfo& app : apps.getAllApps()) names << app.name;
    EXPECT_EQ(names.join(','), "Mine,apple,Zebra 1.2");
    EXPECT_FALSE(apps.removeCustomApp(apps.getAllApps().last().id));
}

TEST(AppList, AllThatIsWholeInADamagedFileIsKept)
{
    const auto entry = [](const QString& id) { return R"({"id": ")" + id + R"(", "name": "\\\"}]{é"})"; };
    const std::pair<QString, QString> cases[] = {
        {"", ""},
        {QString(3000, QChar(0)), ""},
        {"[" + entry("a") + ',' + entry("b") + ',' + entry("c").chopped(9), "a,b"},
        {"[" + entry("a") + ',' + entry("b").left(12) + QString(4096, QChar(0)) + entry("c") + ']', "a,c"},
        {"\x01{{\"}" + entry("a") + "{]", "a"},
    };
    for (const auto& [text, expected] : cases) {
        const Folder folder;
        const QString file = folder.write("custom_apps.json", text);
        for (int start = 0; start < 2; ++start) {
            const AppListManager apps(&folder);
            QStringList ids;
            for (const AppInfo& app : apps.getAllApps()) ids << app.id;
            EXPECT_EQ(ids.join(','), expected) << text.toStdString();
        }
        EXPECT_EQ(QFileInfo(file + ".bad").size(), text.toUtf8().size());
        EXPECT_FALSE(QFile::exists(file + ".bad2"));
    }
}

TEST(AppList, CustomEntriesAreSaved)
{
    const Folder folder;
    AppListManager apps(&folder);
    EXPECT_TRUE(apps.addCustomApp({.id = "a"}) && apps.addCustomApp({.id = "b"}) &&
                apps.removeCustomApp("a"));
    EXPECT_TRUE(apps.updateCustomApp({"b", "Näme", "/bin/true", "-x", "icon"}));

    const AppListManager restarted(&folder);
    AppInfo app;
    EXPECT_FALSE(restarted.getAppById("a", app));
    ASSERT_TRUE(restarted.getAppById("b", app));
    EXPECT_EQ(app.name + app.path + app.arguments + app.iconBase64, "Näme/bin/true-xicon");

    // As on a full disk.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit full{16, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_FALSE(apps.addCustomApp({.id = "c"}));
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_TRUE(AppListManager(&folder).getAppById("b", app));

    ASSERT_TRUE(QDir(folder.root.path()).removeRecursively());
    EXPECT_FALSE(apps.addCustomApp({.id = "c"}));
    EXPECT_TRUE(apps.getAppById("c", app));
}

TEST(ServiceLog, PrunesRollsOverAndReturnsWholeLines)
{
    const Folder folder;
    for (int age = 1; age <= 12; ++age) {
        QFile old(folder.write(QString("old%1.log").arg(age), "x"));
        ASSERT_TRUE(old.open(QIODevice::Append));
        old.setFileTime(QDateTime::currentDateTime().addDays(-age), QFile::FileModificationTime);
    }
    BlackBox log;
    EXPECT_EQ(log.readLogs(1, false), "Error: BlackBox not initialized");
    log.init(folder, false);
    const QDir files(folder.root.path());
    EXPECT_TRUE(files.exists("old9.log") && !files.exists("old10.log"));

    for (int i = 0; i < 12000; ++i) log.write(QtInfoMsg, QString(100, 'x'));
    log.write(QtWarningMsg, R"(10.0.0.7 127.0.0.1 D:\Users\bob\a /home/eve/b)");
    log.write(QtDebugMsg, "not verbose");
    const QString tail = log.readLogs(1, true);
    EXPECT_TRUE(tail.startsWith('[') && tail.size() > 900 && tail.size() <= 1024) << qPrintable(tail);
    EXPECT_TRUE(tail.endsWith("] W: xxx.xxx.xxx.xxx 127.0.0.1 D:\\Users\\***\\a /home/***/b\n"))
        << qPrintable(tail);

    log.write(QtCriticalMsg, "last words");
    log.shutdown();
    const QFileInfoList parts = files.entryInfoList({"WR_*"}, QDir::Files, QDir::Size);
    ASSERT_EQ(parts.size(), 2);
    EXPECT_NEAR(parts[0].size(), (1 << 20) + 60, 60);
    QFile second(parts[1].filePath());
    EXPECT_TRUE(second.fileName().endsWith("_part2.log") && second.open(QIODevice::ReadOnly));
    EXPECT_TRUE(second.readAll().endsWith("C: last words\n"));

    BlackBox flooded;
    flooded.init(folder, false);
    for (int i = 0; i < 13; ++i) flooded.write(QtInfoMsg, QString(1 << 20, 'x'));
    flooded.shutdown();
    EXPECT_EQ(files.entryList({"*.log"}, QDir::Files).size(), 10);
}

TEST(Admission, OnlyPagesOfThisMachineMayConnect)
{
    for (const char* origin :
         {"", "http://localhost:8080", "capacitor://localhost", "ws://[::1]:1", "file://"})
        EXPECT_TRUE(Admission::isAllowedOrigin(origin)) << origin;
    for (const char* origin :
         {"null", "https://example.com", "http://localhost.example.com", "http://203.0.113.9",
          "http://127.0.0.1.example.com", "http://localhost@example.com"})
        EXPECT_FALSE(Admission::isAllowedOrigin(origin)) << origin;
}

TEST(Admission, OnlyAnAdmittedPeerOutlastsTheDeadline)
{
    QWebSocketServer server("", QWebSocketServer::NonSecureMode);
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    QWebSocket admitted, silent;
    for (QWebSocket* peer : {&admitted, &silent}) {
        peer->open(server.serverUrl());
        ASSERT_TRUE(waitFor([&] { return peer->isValid() && server.hasPendingConnections(); }));
        QWebSocket& socket = *server.nextPendingConnection();
        socket.setParent(&server);
        Admission::restrict(socket, std::chrono::milliseconds(10));
        if (peer == &admitted) Admission::admit(socket);
    }
    EXPECT_TRUE(waitFor([&] { return silent.state() == QAbstractSocket::UnconnectedState; }));
    EXPECT_TRUE(admitted.isValid());
}

TEST(Server, SubscriptionsFireAtTheirRates)
{
    WSServerManager server(0);
    QSignalSpy started(&server, &WSServerManager::serverStarted),
        paired(&server, &WSServerManager::clientIdentified);
    ASSERT_TRUE(server.start());
    Client first(started[0][0].toInt(), "First"), second(started[0][0].toInt(), "Second");
    const QString firstId = paired[0][0].toString(), secondId = paired[1][0].toString();
    server.subscribe(firstId, "a", "REALTIME", {});
    server.subscribe(secondId, "a", "BALANCED", {});
    server.subscribe(secondId, "b", "POWER_SAVING", {{"deviceId", "x"}});
    server.subscribe(secondId, "c", "realtime", {});
    server.unsubscribe(secondId, "b", {}); // another key

    for (int tick = 0; tick < 129; ++tick) server.processTicks({{"a", 1}, {"b:x", 1}, {"c", 1}});
    server.broadcastEvent("END", {});
    ASSERT_TRUE(waitFor([&] { return first.count("END") && second.count("END"); }));
    EXPECT_EQ(first.count("topic"), 129);
    EXPECT_EQ(second.count(R"("topic":"a")"), 12);
    EXPECT_EQ(second.count(R"("topic":"b:x")"), 2);
    EXPECT_EQ(second.count("topic"), 14);
}

TEST(Station, FollowsItsClientsAndAChangeOfPort)
{
    ConfigRepository::instance().setServerPort("0");
    auto provider = std::make_unique<MockDeviceProvider>();
    MockDeviceProvider& devices = *provider;
    StationController station(std::move(provider));
    station.start();
    ASSERT_TRUE(waitFor([&] { return station.isServerRunning(); }));

    // All three have the same address and the same, empty, device id.
    Client first(station.serverPort(), "First"), second(station.serverPort(), "Second"),
        third(station.serverPort(), "Third");
    const QJsonObject status{
        {"topic", "tk_status"}, {"frequency", "REALTIME"}, {"params", QJsonObject{{"deviceId", "x"}}}};
    for (Client* client : {&second, &third}) {
        client->send("DEVICE", "SUBSCRIBE", status);
        ASSERT_TRUE(waitFor([&] { return client->count("tk_status:x"); }));
    }
    second.send("DEVICE", "UNSUBSCRIBE", status);
    second.socket.close();
    ASSERT_TRUE(waitFor([&] { return station.connectedClients().size() == 2; }));
    EXPECT_EQ(station.connectedClients().join(','), "First (127.0.0.1),Third (127.0.0.1)");
    devices.generateTick();
    first.send("SYSTEM", "SUBSCRIBE", {{"topic", "cpu_usage"}, {"frequency", "REALTIME"}});
    EXPECT_TRUE(waitFor([&] { return third.count("sourceMode") && first.count("%\"}"); }));
    EXPECT_EQ(devices.monitored(), QStringList("x"));

    QTcpServer taken;
    ASSERT_TRUE(taken.listen());
    const quint16 port = taken.serverPort();
    station.updateServerPort(port);
    ASSERT_TRUE(waitFor([&] { return !station.isServerRunning() && !third.socket.isValid(); }));
    EXPECT_TRUE(station.connectedClients().isEmpty() && devices.monitored().isEmpty());
    EXPECT_TRUE(station.getPairingInfo().isEmpty() && !station.serverError().isEmpty());
    taken.close();
    station.updateServerPort(port);
    EXPECT_TRUE(
        waitFor([&] { return station.getPairingInfo().contains("\"port\":" + QString::number(port)); }));
}

TEST(Station, MeasuresTheLoadBetweenTwoReadings)
{
    const Folder folder;
    vc::sysinfo::ProcessorLoad load(folder.write("stat", "cpu  100 0 0 900 0 0 0 0").toStdString());
    EXPECT_EQ(load.percent(), 10);
    folder.write("stat", "cpu  150 5 20 920 5 0 0 0");
    EXPECT_EQ(load.percent(), 75);
}
