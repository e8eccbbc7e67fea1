// Firmware updates in the real window, for simulated devices and a scripted software catalogue.
#include "Doldraven/Manager/Updates/VersionCheck.h"
#include "Doldraven/UiController/Downloads/tests/Package.h"
#include "Doldraven/mainwindow/OnAir/OnAir.h"
#include "Doldraven/mainwindow/OnAir/tests/PluggedDevice.h"
#include "web/QorvServerController.h"
#include <QLabel>
#include <QListWidget>
#include <QToolTip>

using namespace journey;
using namespace uitest;

namespace {

// Lists both products, and firmware 1.3 for the first one only.
void fillCatalogue(PackageServer& server, const QStringList& devicePaths, const QString& package)
{
    const auto key = [&](int index) {
        return QorvServerController::extractDeviceKey(devicePaths[index]).toStdString();
    };
    server.web.on("/software/p_info_api.php", {.body = R"([{"id":1,"d_pnpid":")" + key(0) +
                                                       R"("},{"id":2,"d_pnpid":")" + key(1) + "\"}]"});
    server.web.on("/software/software_api.php", [package = package.toStdString()](const auto& request) {
        const std::string version = request.field("p_id") == "1" ? "1.3" : "1.0.9";
        return vc::harness::WebService::Reply{
            .body = request.field("p_id")
                        ? R"([{"version":"1.1","p_category_s":"20","download_global":"http://old"},
                        {"version":"9.0","p_category_s":"21","download_global":"http://manual"},
                        {"version":")" +
                              version + R"(","p_category_s":"20","download_global":")" + package + "\"}]"
                        : "[]"};
    });
}

QString pathOf(const PluggedDevice& device)
{
    return DeviceManager::singleton()->findVideoDevice(device.id).value().strPath;
}

TEST(FirmwareUpdate, FromTheOfferToTheHistory)
{
    PackageServer server;
    const QString package = server.offer("setup.run", "");
    const RunningApp app;
    GlobalSettingController::getInstance()->setFwPath(app.folder());
    PluggedDevice outdated("model=17,name=Game Card,formats=YUY2:640x360@30", "3");
    std::optional<PluggedDevice> recent(std::in_place, "model=23,formats=YUY2:640x360@30", "4");
    fillCatalogue(server, {pathOf(outdated), pathOf(*recent)}, package);

    // The strip shows the news before anybody looks at the page.
    const auto iconClass = [&] { return app.find("btnDeviceSetting").property("cssClass").toString(); };
    EXPECT_EQ(iconClass(), "iconDeviceSetting");
    VersionCheck::singleton()->detectNewSwVersion();
    require([&] { return iconClass() == "iconDeviceSettingNew"; }, "the icon");
    screenshot(app.window(), "firmware-strip");

    click(app.window(), "btnDeviceSetting");
    QWidget& page = app.find("WidgetDeviceSettingPage");
    require([&] { return visibleText(page).contains("Firmware up to date"); },
            "the state of the recent device");
    EXPECT_EQ(visibleText(page).count("Update Available"), 1);
    auto& list = find<QListWidget>(page, "deviceListWidget");
    EXPECT_TRUE(find(*list.itemWidget(list.item(0)), "cbNeedUpdate").isVisible());
    letRun(200ms);
    screenshot(app.window(), "firmware-page");
    click(page, "btnToolTip");
    EXPECT_TRUE(QToolTip::text().contains("click history"));
    QToolTip::hideText();

    click(page, "cbNeedUpdate");
    QWidget& folderBox = waitForDialog("MessageBoxCustomPath");
    letRun(100ms);
    screenshot(app.window(), "firmware-window-folder");
    require([&] { return find(folderBox, "btnRed").isEnabled(); }, "the folder");
    click(folderBox, "btnRed");
    QWidget& question = waitForDialog("The software will be closed for updates.");
    letRun(100ms);
    screenshot(app.window(), "firmware-window-question");

    // A recording is worth a second question, and the window stays if the user keeps it.
    OnAir& onAir = app.window().onAir();
    onAir.toggleRecording();
    require([&] { return onAir.isRecording(); }, "the recording");
    ModalAnswer keep("btnCancel");
    click(question, "btnRed");
    EXPECT_TRUE(keep.wait());
    EXPECT_TRUE(app.window().isVisible() && onAir.isRecording());
    onAir.toggleRecording();

    click(page, "btnHistory");
    QWidget& history = waitForDialog("DialogDownloadHistory");
    letRun(100ms);
    screenshot(app.window(), "firmware-history");
    click(history, "btnOpenFileFolder");
    EXPECT_TRUE(waitFor([&] { return server.opened().ends_with("/firmware/tool\n"); })) << server.opened();
    click(history, "btnDownloadAgain");
    EXPECT_TRUE(waitFor([&] { return server.opened() == package.toStdString() + "\n"; })) << server.opened();
    click(history, "btnCancel");

    list.setCurrentRow(1);
    const QSignalSpy changes(&page, SIGNAL(onDeviceSettingListItemChanged(QListWidgetItem*)));
    recent.reset();
    EXPECT_EQ(list.count(), 1);
    EXPECT_EQ(list.currentRow(), 0);
    EXPECT_EQ(changes.size(), 1);
    EXPECT_EQ(iconClass(), "iconDeviceSettingNew");
    click(app.window(), "btnSources");

    // A device that comes later is checked without a look at the page.
    outdated.unplug();
    EXPECT_EQ(iconClass(), "iconDeviceSetting");
    outdated.plug();
    EXPECT_TRUE(waitFor([&] { return iconClass() == "iconDeviceSettingNew"; }));
}

} // namespace
