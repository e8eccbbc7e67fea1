// Problem reports, written in the settings dialog and received by a local service.
#include "Doldraven/UiController/Settings/DialogAboutSetting.h"
#include "Doldraven/UiController/Settings/Support/ReportForm.h"
#include "Doldraven/UiController/Settings/Support/ReportUpload.h"
#include "Doldraven/Util/CCdcLogManager.h"
#include "Doldraven/Util/Cloud/UserAccountController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "platform/log/log.h"
#include "platform/paths/paths.h"
#include "tests/harness/web.h"
#include "tests/ui/UiTest.h"
#include "web/UnzipController.h"
#include <QDirIterator>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPointer>
#include <QTcpServer>
#include <QTemporaryDir>
#include <QTextStream>
#include <fstream>

using namespace uitest;
using vc::harness::WebService;

namespace {

const std::string reportPath = "/Tapewell_support/tapewell_support_api.php";

void write(const QString& path, const QByteArray& text)
{
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(text);
}

// As UTF-8, whatever the encoding of the file.
QByteArray read(const QString& path)
{
    QFile file(path);
    EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << path.toStdString();
    QTextStream text(&file);
    return text.readAll().toUtf8();
}

// For the progress message, which closes by itself.
void watch(QWidget& box)
{
    screenshot(box, "support-sending");
    const QPointer shown = &box;
    require([&] { return !shown || !shown->isVisible(); }, "the end of the upload");
}

class SupportPage : public testing::Test {
protected:
    SupportPage()
    {
        SettingsGroup().clear();
        QDir(logs).removeRecursively();
        setService(web.url());
    }
    ~SupportPage() override { setService({}); }

    static void setService(const std::string& address)
    {
        std::ofstream(vc::paths::config() / "endpoints.ini")
            << "[Support]\nReportAddress=" << address << "\nMailbox=\"Support,<help@example.org>\"\n";
    }

    void open()
    {
        dialog.showPage(DialogAboutSetting::Support);
        show(dialog);
    }

    void fillIn()
    {
        type(dialog, "nameTextEdit", "Zoë & co");
        type(dialog, "mailTextEdit", "zoe+live@example.org");
        find<QPlainTextEdit>(dialog, "edSuggestDescribe").setPlainText("100% of 1+1 %41\nstutters");
    }

    bool canSend() { return find(dialog, "btnSubmit").isEnabled(); }

    // Unpacks the zip file of the only report.
    QString unpack()
    {
        const std::string upload = web.requests(reportPath).at(0).field("upload_f1").value_or("");
        EXPECT_TRUE(upload.starts_with("zip,"));
        write(folder.filePath("report.zip"), QByteArray::fromBase64(upload.substr(4).c_str()));
        EXPECT_TRUE(
            UnzipController::extractArchive(folder.filePath("report.zip"), folder.filePath("report"), false));
        return folder.filePath("report/");
    }

    const QString logs = QString::fromStdString(vc::log::root());
    WebService web;
    QTemporaryDir folder;
    DialogAboutSetting dialog;
};

TEST_F(SupportPage, SendsEverythingButSecrets)
{
    auto* settings = GlobalSettingController::getInstance();
    settings->setWebSocketPassword("planted-remote");
    settings->setRecordVideoBitrate(12345);
    settings->setSnapshotPath("/tmp/Aufnahmen für Zoë");
    for (const QString id : {"17", "VerticalProfiles/18"}) {
        settings->setStreamProfileInfo2(id, CDN_RTMP, "planted-channel", "rtmp://live.invalid/planted-server",
                                        "planted-key", 6000, "1920x1080", 30, "H.264");
        settings->setStreamProfileInfo2TokenAndExpireOn(id, "planted-token", "planted-refresh", 99);
        settings->setStreamProfileInfo2SoopPlatformToken(id, "planted-soop", "planted-soop2");
        settings->setStreamProfileInfo2AccoutIdAndName(id, "planted-id", "planted-name",
                                                       "planted@example.org");
    }
    // As an older version or another program may have left it.
    SettingsGroup("streamprofile/19").set("KEY", "planted-old");
    UserAccountController::getInstance()->setTokens("planted-access", "planted-refresh2");
    UserAccountController::getInstance()->setUserInfo("planted@example.org", "planted-user", "", "");
    write(logs + "/20260101/session.log", "from the program");
    write(CCdcLogManager::portFolder("x") + "/../20260101/session.log", "from the device");
    write(logs + "/SysInfo.txt", "of an earlier report");

    web.on(reportPath, {.body = "ok"});
    open();
    fillIn();
    click(dialog, "btnCreate");
    EXPECT_FALSE(canSend());
    require([&] { return find(dialog, "btnOpen").isVisible(); }, "the system information");
    screenshot(dialog, "settings-support");
    ModalAnswer sending(watch);
    ModalAnswer outcome("btnCancel");
    click(dialog, "btnSubmit");
    ASSERT_TRUE(outcome.wait());
    EXPECT_TRUE(outcome.text().contains("Sending Complete")) << outcome.text().toStdString();
    EXPECT_TRUE(waitFor([&] { return !dialog.isVisible(); }));
    EXPECT_EQ(find<QPlainTextEdit>(dialog, "edSuggestDescribe").toPlainText(), "");

    const WebService::Request request = web.requests(reportPath).at(0);
    EXPECT_EQ(request.field("name"), "Zoë & co");
    EXPECT_EQ(request.field("email"), "zoe+live@example.org");
    EXPECT_EQ(request.field("description"), "100% of 1+1 %41\nstutters");
    EXPECT_EQ(request.field("issue_type"), "errors");
    EXPECT_EQ(request.field("platform"), "Desktop");
    EXPECT_EQ(request.field("where_buy"), "Support,<help@example.org>");

    const QString report = unpack();
    EXPECT_TRUE(read(report + "ApProfile.reg").contains("\"VideoBitrate\"=\"12345\""));
    EXPECT_TRUE(read(report + "ApProfile.reg").contains("\"RefreshToken\"=\"\""));
    EXPECT_TRUE(read(report + "ApProfile.reg").contains("Aufnahmen für Zoë"));
    EXPECT_TRUE(read(report + "InstalledAp.txt").contains("\ndpkg - "));
    EXPECT_TRUE(read(report + "Dxdiag.txt").contains("CPU(s)"));
    EXPECT_TRUE(QFile::exists(report + "UsbTreeView.txt"));
    EXPECT_EQ(read(report + "20260101/session.log"), "from the program");
    EXPECT_EQ(read(report + "20260101/2_session.log"), "from the device");
    for (QDirIterator files(report, QDir::Files, QDirIterator::Subdirectories); files.hasNext();) {
        const QString file = files.next();
        EXPECT_FALSE(read(file).contains("planted")) << file.toStdString();
        EXPECT_FALSE(read(file).contains("protected:")) << file.toStdString();
    }
    EXPECT_FALSE(QFile::exists(logs + "/Dxdiag.txt"));
    EXPECT_EQ(QDir(QString::fromStdString(vc::paths::cache())).entryList({"ProblemReport*", "UploadFolder"}),
              QStringList());
}

TEST_F(SupportPage, KeepsTheTextUntilItHasArrived)
{
    write(logs + "/SysInfo.txt", "of an earlier report");
    open();
    EXPECT_FALSE(canSend());
    fillIn();
    EXPECT_TRUE(canSend());
    type(dialog, "mailTextEdit", "zoe at example.org");
    EXPECT_FALSE(canSend());
    const QWidget& create = find(dialog, "btnCreate");
    const QPoint place = create.mapTo(&dialog, QPoint());
    find(dialog, "nameTextEdit").setFocus();
    EXPECT_TRUE(find(dialog, "labelBadEmail").isVisible());
    screenshot(dialog, "settings-support-bad-email");
    EXPECT_EQ(create.mapTo(&dialog, QPoint()), place) << "a click on it would be lost";
    type(dialog, "mailTextEdit", "zoe@example.photography");

    web.on(reportPath, {.status = 500});
    ModalAnswer sending(watch);
    ModalAnswer failure([](QWidget& box) {
        screenshot(box, "support-failure");
        click(box, "btnRed");
    });
    click(dialog, "btnSubmit");
    ASSERT_TRUE(failure.wait());
    EXPECT_TRUE(failure.text().contains("Failed to Submit")) << failure.text().toStdString();
    EXPECT_FALSE(QFile::exists(unpack() + "SysInfo.txt"));
    EXPECT_EQ(web.requests(reportPath).at(0).field("platform"), std::nullopt);

    web.on(reportPath, {.silent = true});
    ModalAnswer cancel("btnCancel");
    click(dialog, "btnSubmit");
    ASSERT_TRUE(cancel.wait());
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_TRUE(canSend());

    ModalAnswer stay("btnCancel");
    click(dialog, "rbtn_0_Setting");
    ASSERT_TRUE(stay.wait());
    EXPECT_TRUE(find(dialog, "nameTextEdit").isVisible());
    dialog.accept();
    open();
    EXPECT_EQ(find<QLineEdit>(dialog, "nameTextEdit").text(), "Zoë & co");
    ModalAnswer leave("btnRed");
    click(dialog, "rbtn_0_Setting");
    ASSERT_TRUE(leave.wait());
    EXPECT_TRUE(waitFor([&] { return !find(dialog, "nameTextEdit").isVisible(); }));
    EXPECT_FALSE(find(dialog, "btnSubmit").isVisible());
    EXPECT_EQ(find<QLineEdit>(dialog, "nameTextEdit").text(), "");
}

TEST_F(SupportPage, SaysThatNoServiceIsSetUp)
{
    setService({});
    open();
    fillIn();
    screenshot(dialog, "settings-support-no-service");
    EXPECT_TRUE(find(dialog, "labelNoService").isVisible());
    EXPECT_FALSE(canSend());
}

TEST(ReportUpload, GivesUpOnlyWithoutASignOfLife)
{
    const auto upload = [](const QString& address, std::string form) {
        std::optional<vc::fetch::Result> result;
        QObject owner;
        auto* transfer = new ReportUpload(address, std::move(form), &owner, 1s);
        QObject::connect(transfer, &ReportUpload::finished, [&](const auto& end) { result = end; });
        EXPECT_TRUE(waitFor([&] { return result.has_value(); }));
        return result.value_or(vc::fetch::Result{}).error;
    };
    WebService busy;
    busy.on("*", {.delay = 3s});
    EXPECT_EQ(upload(QString::fromStdString(busy.url("/report")), "a=b"), vc::fetch::Error::None);

    // Connections are made, but nobody reads.
    QTcpServer dead;
    ASSERT_TRUE(dead.listen(QHostAddress::LocalHost));
    dead.pauseAccepting();
    const QString address = QStringLiteral("http://127.0.0.1:%1/report").arg(dead.serverPort());
    EXPECT_EQ(upload(address, std::string(64 << 20, 'a')), vc::fetch::Error::Timeout);
}

TEST(ReportForm, ListsTheMakersDevices)
{
    const auto info = [](const char* tabName) {
        return std::make_shared<DeviceInfoController>(
            "group",
            QVariantMap{{"ProductName", tabName}, {"DeviceTabName", tabName}, {"SupportAudioFw", "true"}},
            QString());
    };
    VideoDeviceInfo box;
    box.strPath = "/dev/usb#vid_3a9f&pid_6d11#1";
    box.pInfo = info("TK690");
    box.strFirmwareVersion = "1.2";
    box.strSubFirmwareVersion = ".3";
    VideoDeviceInfo webcam; // the table has no name for it
    webcam.strPath = "/dev/video0";
    webcam.pInfo = info("");
    AudioDeviceInfo microphone;
    microphone.strPath = "/dev/snd";
    microphone.strVidPid = "vid_3a9f&pid_6c2a";
    microphone.strRevision = "1.2.0.5";
    microphone.strSerialNumber = "S1";
    microphone.pInfo = info("HV644");
    AudioDeviceInfo ofBox = microphone;
    ofBox.strVideoDeviceId = "box";

    const QMap<QString, QString> expected{{"device", "TK690 1_2;HV644"},
                                          {"device_param", "TK690 1_2^none^1.2.3^none;HV644^none^12.5"},
                                          {"driver_ver", "none;none"},
                                          {"fw_ver", "1.2.3;12.5"},
                                          {"p_serial", "none;S1"}};
    EXPECT_EQ(deviceFields({box, webcam}, {microphone, ofBox}), expected);
}

} // namespace
