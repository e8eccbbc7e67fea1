// Remote control of the real application by a standard client, from the QR code to the recorded file.
#include "Doldraven/Manager/Remote/WebsocketManager.h"
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "Doldraven/mainwindow/OnAir/tests/PluggedDevice.h"
#include "tests/harness/rtmp.h"
#include "ui/Texts.h"
#include <QRegularExpression>
#include <QTcpServer>

using namespace journey;
using namespace uitest;
using vc::harness::Media;

namespace {

constexpr int remoteControlTab = 6;
const char* const webcam = "vendor=1234,product=0001,formats=YUY2:640x360@30";

GlobalSettingController& settings()
{
    return *GlobalSettingController::getInstance();
}

// Another Vireocast on this machine may have the usual port.
void chooseFreePort()
{
    QTcpServer probe;
    if (probe.listen()) settings().setWebSocketPort(probe.serverPort());
}

// A run of remote-client.js beside the application.
class Client {
public:
    explicit Client(QStringList arguments)
    {
        std::vector<std::string> command{"node", qEnvironmentVariable("REMOTE_CLIENT").toStdString()};
        for (const QString& argument : arguments) command.push_back(argument.toStdString());
        m_process = vc::harness::Process(command, {.output = m_folder / "output"});
    }

    QString output() const
    {
        return QString::fromStdString(vc::harness::contents(m_folder / "output")).trimmed();
    }
    // Returns the output, and throws it if the client failed.
    QString finish()
    {
        require([&] { return !m_process.running(); }, "the remote client");
        if (m_process.wait() != 0) throw std::runtime_error(output().toStdString());
        return output();
    }

private:
    vc::harness::Folder m_folder;
    vc::harness::Process m_process;
};

// What a phone learns from the settings dialog.
struct Pairing {
    QString url;
    QString password;
};

Pairing scanQrCode(const RunningApp& app)
{
    DialogAboutSetting& dialog = *app.window().ensureAboutSettingWindow();
    dialog.open();
    EXPECT_TRUE(QTest::qWaitForWindowExposed(&dialog));
    dialog.showPage(remoteControlTab);
    screenshot(dialog, "settings-remote-control");
    click(dialog, "btnShowQrCode");
    QWidget& code = waitForDialog("DialogWebSocketQrCode");
    const QString picture = screenshot(code, "remote-control-qr-code");
    const QString text =
        QString::fromStdString(vc::harness::outputOf({"zbarimg", "--quiet", "--raw", picture.toStdString()}));
    click(code, "btnClose");

    const auto parts = QRegularExpression("vcws://([^:]+):(\\d+)(?:/(\\S+))?").match(text);
    EXPECT_TRUE(parts.hasMatch());
    // A machine without a network shows no address.
    const QString address = parts.captured(1) == "—" ? "127.0.0.1" : parts.captured(1);
    return {"ws://" + address + ':' + parts.captured(2),
            QUrl::fromPercentEncoding(parts.captured(3).toLatin1())};
}

void waitUntilListening()
{
    require([] { return WebsocketManager::singleton()->isServerListening(); }, "the server");
}

TEST(RemoteControl, StandardClientsDriveTheStudio)
{
    const vc::harness::RtmpServer service;
    const RunningApp app([&] {
        chooseFreePort();
        settings().setShowInstructionsDialog(false);
        settings().setStreamProfileInfo2("show", CDN_RTMP, "show", QString::fromStdString(service.url()),
                                         "show", 800, "640x360", 30, "H.264");
    });
    app.addScenes({Qt::blue});
    PluggedDevice device(webcam);
    waitUntilListening();
    const Pairing pairing = scanQrCode(app);
    app.window().ensureAboutSettingWindow()->accept();

    for (const QString encoding : {"json", "msgpack"}) {
        SCOPED_TRACE(encoding.toStdString());
        const QString path = Client({"drive", pairing.url, pairing.password, encoding}).finish();
        EXPECT_TRUE(waitFor([&] { return !app.window().isVisible(); })); // the last request closed it
        app.window().show();

        const Media file(path.toStdString());
        EXPECT_EQ(file.video().width, 1280u);
        EXPECT_GT(file.video().duration, 2);
        EXPECT_TRUE(vc::harness::near(file.picture(1).colour(640, 360), 0x0000ff));
    }

    app.addScenes({Qt::red});
    for (const QString& id : app.sceneIds()) {
        CGraphManager& scene = *CSceneManager::singleton()->getGraph(id);
        ASSERT_TRUE(scene.addDefaultAduioSpeakerToGraph());
        scene.setAudioMute(DefaultSpeakerId, &scene != &app.scene());
    }
    click(app.window(), "cbModeSwitch");
    Client({"direct", pairing.url, pairing.password}).finish();

    // Only the client learns of a failure.
    settings().setSnapshotPath("/proc/none");
    Client({"fail", pairing.url, pairing.password}).finish();
    for (const QWidget* dialog : QApplication::topLevelWidgets())
        EXPECT_FALSE(dialog->isVisible() && visibleText(*dialog).contains("Files cannot be saved"));

    // The window would show no sign of a stream.
    click(app.window(), "rbVoice");
    require(
        [&] {
            return settings().getIsVoiceMode(settings().getCurrentProfile()) &&
                   app.window().areScenesLoaded();
        },
        "voice mode");
    Client({"fail", pairing.url, pairing.password, "Stream"}).finish();
}

TEST(RemoteControl, ALostCameraOrServiceLeavesTheUserInControl)
{
    vc::harness::RtmpServer service;
    const RunningApp app([&] {
        chooseFreePort();
        settings().setStreamProfileInfo2("show", CDN_RTMP, "show", QString::fromStdString(service.url()),
                                         "show", 800, "640x360", 30, "H.264");
        WebsocketManager::ensurePassword();
    });
    WebsocketManager::singleton()->reloadWebSocketAuthFromSettings();
    app.addScenes({Qt::blue});
    PluggedDevice device(webcam);
    waitUntilListening();
    Client client({"stay", "ws://127.0.0.1:" + QString::number(settings().getWebSocketPort()),
                   settings().getWebSocketPassword()});
    require([&] { return client.output() == "streaming"; }, "the stream");
    device.unplug();
    DialogAboutSetting& dialog = *app.window().ensureAboutSettingWindow();
    dialog.open();
    dialog.showPage(remoteControlTab);
    EXPECT_TRUE(find(dialog, "WidgetAboutRemoteControlPage").isVisible());
    dialog.accept();
    service.stop();
    EXPECT_EQ(client.finish(), "streaming\nreconnecting\n1001 No device supports remote control");
}

TEST(RemoteControl, OnlyThePasswordOpensTheDoor)
{
    const RunningApp app([] {
        chooseFreePort();
        WebsocketManager::ensurePassword();
    });
    WebsocketManager::singleton()->reloadWebSocketAuthFromSettings();
    PluggedDevice device(webcam);
    waitUntilListening();
    const Pairing old = scanQrCode(app);
    EXPECT_GE(old.password.size(), 8);
    QWidget& page = find(*app.window().ensureAboutSettingWindow(), "WidgetAboutRemoteControlPage");

    // Leaving a field without a change disconnects nobody; a new password does.
    Client connected({"wait", old.url, old.password});
    require([&] { return connected.output() == "connected"; }, "the connection");
    for (const char* field : {"lineEditPortValue", "editPassword"})
        QTest::keyClick(&find(page, field), Qt::Key_Return);
    Client({"accepted", old.url, old.password}).finish();
    EXPECT_EQ(connected.output(), "connected");
    type(page, "editPassword", " two words/ü ");
    QTest::keyClick(&find(page, "editPassword"), Qt::Key_Return);
    EXPECT_EQ(connected.finish(), "connected\n1001 WebSocket security settings changed");
    Client({"refused", old.url, old.password}).finish();

    const Pairing now = scanQrCode(app);
    EXPECT_EQ(now.password, "two words/ü");
    Client({"accepted", now.url, now.password}).finish();

    const QStringList scenes = app.sceneIds();
    const QString codes = Client({"attack", now.url, now.password, longForm ? "10000" : "300"}).finish();
    EXPECT_TRUE(codes.contains("4002") && codes.contains("4007") && codes.contains("4009"))
        << codes.toStdString();
    Client({"misuse", now.url, now.password}).finish();
    EXPECT_EQ(app.sceneIds(), scenes);
    Client({"accepted", now.url, now.password}).finish();

    // A port that another program has is refused with a sentence.
    QTcpServer other;
    ASSERT_TRUE(other.listen());
    const QString taken = QString::number(other.serverPort());
    const auto enterPort = [&](const QString& port) {
        type(page, "lineEditPortValue", port);
        QTest::keyClick(&find(page, "lineEditPortValue"), Qt::Key_Return);
        return find(page, "labelPortEnableStateIcon").toolTip();
    };
    Client leaving({"wait", now.url, now.password});
    require([&] { return leaving.output() == "connected"; }, "the connection");
    const QWidget& passwordSwitch = find(page, "checkRequirePassword");
    const QPoint place = passwordSwitch.mapTo(&page, QPoint());
    EXPECT_EQ(enterPort(taken), uiText("LAB_WEBSOCKET_PORT_ERROR"));
    EXPECT_TRUE(visibleText(page).contains(uiText("LAB_WEBSOCKET_PORT_ERROR")));
    EXPECT_TRUE(find(page, "btnShowQrCode").isEnabled());
    screenshot(*page.window(), "settings-remote-control-port");
    EXPECT_EQ(passwordSwitch.mapTo(&page, QPoint()), place) << "a click on it would be lost";
    EXPECT_EQ(leaving.finish(), "connected\n1001 WebSocket port changed");
    other.close();
    EXPECT_EQ(enterPort(taken), uiText("LAB_WEBSOCKET_ENABLED"));
    EXPECT_FALSE(find(page, "labelPortError").isVisible());
    for (const char* unusable : {"1,234", ""}) {
        EXPECT_EQ(enterPort(unusable), uiText("LAB_WEBSOCKET_ENABLED"));
        EXPECT_EQ(find<QLineEdit>(page, "lineEditPortValue").text(), taken);
    }
    EXPECT_EQ(QString::number(settings().getWebSocketPort()), taken);
    Client({"accepted", "ws://127.0.0.1:" + taken, now.password}).finish();

    // What was typed counts before the click does.
    ASSERT_TRUE(other.listen());
    const int next = other.serverPort();
    other.close();
    type(page, "lineEditPortValue", QString::number(next));
    click(page, "checkRequirePassword");
    EXPECT_EQ(settings().getWebSocketPort(), next);
    click(page, "checkRequirePassword");

    // An emptied password returns; without the last device nobody can connect.
    type(page, "editPassword", "");
    QTest::keyClick(&find(page, "editPassword"), Qt::Key_Return);
    EXPECT_EQ(settings().getWebSocketPassword(), now.password);
    app.window().ensureAboutSettingWindow()->accept();
    device.unplug();
    EXPECT_TRUE(waitFor([] { return !WebsocketManager::singleton()->isServerListening(); }));
}

} // namespace
