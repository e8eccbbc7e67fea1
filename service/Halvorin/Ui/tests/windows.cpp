// The tray's windows on a running service.
#include "Companion.h"
#include "service/Halvorin/Core/AppListManager.h"
#include "service/Halvorin/Core/WindowsUtils.h"
#include "service/Halvorin/Station/StationController.h"
#include "service/Halvorin/Ui/AppManagerWindow.h"
#include "service/Halvorin/Ui/DevLogWindow.h"
#include "service/Halvorin/Ui/MainWindow.h"
#include "service/Halvorin/Ui/MockClientWindow.h"
#include "service/Halvorin/Ui/SystemTrayManager.h"
#include "service/Halvorin/Ui/TranslationManager.h"
#include "ui/widgets/QrCodeLabel.h"
#include <QCheckBox>
#include <QJsonDocument>
#include <QLibraryInfo>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QTabWidget>
#include <QTcpServer>

using namespace uitest;
using testing::HasSubstr;

namespace {

// What a phone's camera would read; empty if there is no code.
QString scan(const QString& screenshot)
{
    return QString::fromStdString(
               vc::harness::outputOf({"sh", "-c",
                                      "zbarimg -q --raw --nodbus -1 -Sdisable -Sqrcode.enable \"$0\" || true",
                                      screenshot.toStdString()}))
        .trimmed();
}

struct Tray : Companion {
    void start()
    {
        station.start();
        tray.emplace(station);
        ASSERT_TRUE(waitFor([&] { return station.isServerRunning(); }));
    }

    QMenu& menu() const { return *tray->findChild<QSystemTrayIcon*>()->contextMenu(); }

    QStringList entries() const
    {
        QStringList texts;
        for (const QAction* action : menu().actions()) texts << action->text();
        return texts;
    }

    void choose(const QString& text) const { menu().actions().at(entries().indexOf(text))->trigger(); }

    StationController station;
    std::optional<SystemTrayManager> tray;
};

TEST_F(Tray, WithoutATrayTheStatusWindowOffersTheMenu)
{
    start();
    EXPECT_EQ(entries(),
              QStringList({"Show Main Window", "Manage Applications",
                           "Launch automatically on system startup", "Check for Updates", "", "Quit"}));
    tray->showMainWindow();
    MainWindow& window = shown<MainWindow>();
    EXPECT_FALSE(find(window, "btnShowDevLog").isVisible());
    click(window, "btnMenu");
    look(shown<QMenu>(), "menu");
    ASSERT_TRUE(WindowsUtils::isAutoStartEnabled());
    uitest::choose(menu(), *menu().actions()[2]);
    EXPECT_FALSE(WindowsUtils::isAutoStartEnabled());
}

TEST_F(Tray, TheCodeFollowsThePortAndVanishesWhenItIsTaken)
{
    start();
    tray->showMainWindow();
    MainWindow& window = shown<MainWindow>();
    const auto pairing = [&] {
        return QJsonDocument::fromJson(scan(look(window, "status")).toUtf8())["payload"];
    };
    EXPECT_EQ(pairing()["password"].toString(), config.getAppPassword());
    EXPECT_EQ(pairing()["port"].toInt(), station.serverPort());

    for (const QString& port : QStringList{"", "0", "65536", QString::number(station.serverPort())}) {
        type(window, "edPort", port);
        EXPECT_FALSE(find(window, "btnPortChanged").isEnabled()) << port.toStdString();
    }

    QTcpServer taken, freed;
    ASSERT_TRUE(taken.listen() && freed.listen());
    type(window, "edPort", QString::number(taken.serverPort()));
    click(window, "btnPortChanged");
    ASSERT_TRUE(comesToSay(window, "Disconnected\n(The bound address is already in use)"));
    EXPECT_EQ(scan(look(window, "status-failed")), "");
    EXPECT_EQ(config.getServerPort().toInt(), taken.serverPort());
    taken.close();
    click(window, "btnPortChanged"); // tries again
    ASSERT_TRUE(comesToSay(window, "Connected\nIP Address"));

    const quint16 port = freed.serverPort();
    freed.close();
    type(window, "edPort", QString::number(port));
    click(window, "btnPortChanged");
    EXPECT_TRUE(waitFor([&] { return pairing()["port"].toInt() == port; }));

    // A folder of this name cannot be replaced by the file.
    const std::filesystem::path file = vc::paths::config() / "Halvorin.conf";
    std::filesystem::remove(file);
    std::filesystem::create_directories(file / "in the way");
    find<QCheckBox>(window, "chkPasswordEnabled").toggle();
    auto warning = lookAndClick("settings-not-saved", "btnRed");
    click(window, "btnPortChanged");
    EXPECT_TRUE(warning.text().contains("could not be saved"));
    std::filesystem::remove_all(file);
    EXPECT_TRUE(config.isSaved()); // or the next test would find these changes
}

TEST_F(Companion, LongPairingTextsStayReadable)
{
    MainWindow window;
    const QString text = QString("192.168.100.200,").repeated(20) + "büro";
    window.setQrPayload(text);
    window.setQrPayload(QString(5000, 'x'));
    window.setIpAddresses(QStringList(5, "192.168.100.200"));
    EXPECT_EQ(scan(look(window, "status-many-addresses")).left(320), text.left(320));
}

TEST_F(Tray, TheMockClientShowsInTheStatusWindowAndItsActionsInTheLog)
{
    settings("Halvorin.conf").setValue("dev_mode", true);
    start();
    choose("Show Main Window");
    MainWindow& status = shown<MainWindow>();
    choose("Show Mock Client (Dev)");
    MockClientWindow& client = shown<MockClientWindow>();
    EXPECT_FALSE(client.geometry().intersects(status.geometry()));
    const auto comesToLog = [&](const QString& text) {
        return waitFor(
            [&] { return find<QPlainTextEdit>(client, "logOutput").toPlainText().contains(text); });
    };
    type(client, "editUrl", QString("ws://127.0.0.1:%1").arg(station.serverPort()));
    click(client, "btnConnect");
    ASSERT_TRUE(comesToLog("ERROR: Handshake Step 3: Unauthorized") && comesToLog("WebSocket disconnected."));

    config.setPasswordEnabled(false);
    click(client, "btnConnect");
    ASSERT_TRUE(comesToLog("[EVENT] CLIENT_CONNECTED"));
    const QListWidget& clients = find<QListWidget>(status, "listClients");
    ASSERT_EQ(clients.count(), 1);
    EXPECT_EQ(clients.item(0)->text(), "Mock-Simulator-01 (127.0.0.1)");
    look(status, "status-paired");

    station.appListManager()->addCustomApp({.id = "long", .name = QString(129, 'n'), .path = "/bin/true"});
    click(*find(client, "tabQuickTest").findChildren<QPushButton*>().at(1));
    ASSERT_TRUE(comesToLog("SENT ACTION: SYSTEM | GET_APP_LIST"));
    const QPlainTextEdit& inspector = find<QPlainTextEdit>(client, "jsonMonitor");
    EXPECT_TRUE(
        waitFor([&] { return inspector.toPlainText().contains("\"nnnnnnnnnnnnnnnn...(TL;DR. 129)\""); }));
    station.appListManager()->removeCustomApp("long");
    for (int tab = 0; tab < 4; ++tab) {
        find<QTabWidget>(client, "tabWidget").setCurrentIndex(tab);
        look(client, QString("mock-client-%1").arg(tab));
    }
    type(client, "manualEdit", R"({"category": "NONE"})");
    click(client, "btnSendManual");
    type(client, "manualEdit", "[1]");
    click(client, "btnSendManual");
    EXPECT_TRUE(comesToLog("Manual Send Failed"));
    click(client, "btnConnect");
    EXPECT_TRUE(waitFor([&] { return clients.count() == 0; }));

    click(status, "btnShowDevLog");
    DevLogWindow& log = shown<DevLogWindow>();
    const QPlainTextEdit& lines = find<QPlainTextEdit>(log, "logView");
    EXPECT_TRUE(waitFor([&] { return lines.toPlainText().contains("NONE"); }));
    look(log, "action-log");
    EXPECT_THAT(lines.toPlainText().toStdString(),
                testing::ContainsRegex(R"(^\[[0-9:]{8}\.[0-9]{3}\] .*GET_APP_LIST.*'NONE' not registered)"));
}

TEST_F(Companion, QuickPressesOnTheVersionOpenTheDeveloperOptions)
{
    MainWindow window;
    show(window);
    ModalAnswer options([](QWidget& dialog) {
        click(dialog, "chkVerbose");
        find<QComboBox>(dialog, "cbLanguage").setCurrentText("en");
        look(dialog, "developer-options");
        click(dialog, "btnOk");
    });
    ModalAnswer saved("btnRed");
    int presses = 0;
    for (; presses < 100 && !options.answered(); ++presses) click(window, "labelVersion");
    EXPECT_GE(presses, 7);
    EXPECT_THAT(saved.text().toStdString(), HasSubstr("Settings saved successfully."));
    EXPECT_TRUE(config.isBlackboxEnabled());
    EXPECT_FALSE(config.isExitOnClose());
    EXPECT_EQ(config.getAppLanguage(), "en");
}

bool drop(QWidget& window, const std::filesystem::path& file)
{
    QMimeData data;
    data.setUrls({QUrl::fromLocalFile(QString::fromStdString(file))});
    QDragEnterEvent enter({}, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(&window, &enter);
    QDropEvent release({}, Qt::CopyAction, &data, Qt::LeftButton, {});
    if (enter.isAccepted()) QApplication::sendEvent(&window, &release);
    return enter.isAccepted();
}

TEST_F(Companion, CustomApplicationsAreAddedDroppedEditedAndDeleted)
{
    const std::filesystem::path menu = qEnvironmentVariable("XDG_DATA_HOME").toStdString() + "/applications";
    std::filesystem::create_directories(menu);
    std::ofstream(menu / "org.example.Lights.desktop")
        << "[Desktop Entry]\nType=Application\nName=Lights\nExec=/bin/echo on %U\n";
    std::ofstream(scratch / "broken.desktop") << "[Desktop Entry]\nType=Application\nExec=/no/such/program\n";
    std::ofstream(scratch / "door.desktop") << "[Desktop Entry]\nType=Application\nExec=/bin/true open\n";
    std::ofstream(scratch / "notes.txt") << "text";
    AppListManager apps(nullptr);
    AppManagerWindow window(&apps);
    show(window);
    QListWidget& list = find<QListWidget>(window, "listApps");
    ASSERT_TRUE(waitFor([&] { return list.count() > 0; }));
    const auto canChange = [&] {
        return find(window, "btnEdit").isEnabled() || find(window, "btnDelete").isEnabled();
    };
    list.setCurrentItem(list.findItems("Lights [System]", Qt::MatchExactly).at(0));
    EXPECT_FALSE(canChange());
    const int systemApps = list.count();

    ModalAnswer unfinished([](QWidget& dialog) {
        type(dialog, "editName", "Lamp");
        click(dialog, "btnOk");
    });
    ModalAnswer refused("btnRed");
    ModalAnswer returned([](QWidget& dialog) {
        EXPECT_EQ(find<QLineEdit>(dialog, "editName").text(), "Lamp");
        click(dialog, "btnCancel");
    });
    find(window, "btnNew").setFocus();
    QTest::keyClick(&find(window, "btnNew"), Qt::Key_Return);
    EXPECT_THAT(refused.text().toStdString(), HasSubstr("Name and Path cannot be empty."));
    EXPECT_FALSE(drop(window, scratch / "notes.txt"));
    ModalAnswer unresolved("btnRed");
    ASSERT_TRUE(drop(window, scratch / "broken.desktop") && unresolved.wait());
    EXPECT_THAT(unresolved.text().toStdString(), HasSubstr("Could not resolve"));
    EXPECT_EQ(list.count(), systemApps);

    ModalAnswer dropped = lookAndClick("application-editor", "btnOk");
    ASSERT_TRUE(drop(window, menu / "org.example.Lights.desktop") && dropped.wait());
    const AppInfo added = apps.getAllApps().first();
    EXPECT_EQ(added.path + '|' + added.arguments, "/bin/echo|on");
    EXPECT_EQ(list.item(0)->text(), "Lights [Custom]");

    list.setCurrentRow(0);
    ModalAnswer renamed([&](QWidget& dialog) {
        type(dialog, "editName", "Studio lights");
        ModalAnswer chooser([&](QWidget& files) {
            look(files, "application-chooser");
            type(files, "fileNameEdit", QString::fromStdString(scratch / "door.desktop"));
            static_cast<QDialog&>(files).accept();
        });
        click(dialog, "btnBrowse");
        click(dialog, "btnOk");
    });
    click(window, "btnEdit");
    EXPECT_EQ(list.item(0)->text(), "Studio lights [Custom]");
    list.setFocus(); // makes the first entry current, but does not select it
    EXPECT_FALSE(canChange());
    EXPECT_EQ(apps.getAllApps().first().id, added.id);
    const AppInfo edited = apps.getAllApps().first();
    EXPECT_EQ(edited.path + '|' + edited.arguments, "/bin/true|open");

    list.setCurrentRow(0);
    look(window, "applications");
    emit apps.appListChanged(); // as when a phone asks for the list
    ASSERT_EQ(list.currentRow(), 0);
    ModalAnswer no = lookAndClick("delete-question", "btnCancel"), yes("btnRed");
    click(window, "btnDelete");
    EXPECT_EQ(list.count(), systemApps + 1);
    click(window, "btnDelete");
    EXPECT_EQ(list.count(), systemApps);
}

TEST_F(Companion, ATranslationFileBesideTheProgramIsFoundByItsBaseLanguage)
{
    const std::filesystem::path folder = QCoreApplication::applicationDirPath().toStdString() + "/i18n";
    std::filesystem::create_directory(folder);
    std::ofstream(scratch / "nl.ts")
        << R"(<TS version="2.1" language="nl"><context><name>MainWindow</name><message>
        <source>DESKTOP_SERVICE_SERVER_PORT</source><translation>Poort</translation></message></context></TS>)";
    vc::harness::outputOf({QLibraryInfo::path(QLibraryInfo::BinariesPath).toStdString() + "/lrelease",
                           scratch / "nl.ts", "-qm", folder / "lang_nl.qm"});
    const std::pair<const char*, const char*> cases[] = {{"nl", "Poort\nApply"},
                                                         {"nl_BE", "Poort\nApply"},
                                                         {"nl-BE", "Poort\nApply"},
                                                         {"pt_BR", "Port\nApply"},
                                                         {"en", "Port\nApply"}};
    for (const auto& [code, texts] : cases) {
        EXPECT_TRUE(TranslationManager::instance().loadLanguage(code));
        EXPECT_THAT(visibleText(MainWindow()).toStdString(), HasSubstr(texts)) << code;
    }
    std::filesystem::remove_all(folder);
}

} // namespace
