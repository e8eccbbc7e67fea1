#include "Doldraven/UiController/Profile/DialogNewTovikWindow.h"
#include "Doldraven/UiController/Profile/WidgetProfileSetting.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "tests/ui/UiTest.h"
#include <QAction>
#include <QLineEdit>
#include <QListWidget>

using namespace uitest;

namespace {

TEST(Wizard, AtTheFirstStartOnlyOkChoosesAProfile)
{
    DialogNewTovikWindow wizard;
    wizard.setCompactLayout(false);
    {
        ModalAnswer close([](QWidget& dialog) {
            QTest::keyClick(&dialog, Qt::Key_Escape);
            EXPECT_TRUE(dialog.isVisible()) << "Escape would end the program";
            dialog.close();
        });
        EXPECT_EQ(wizard.exec(), QDialog::Rejected);
        EXPECT_EQ(wizard.m_strProfileName, "");
    }
    ModalAnswer choose([](QWidget& dialog) {
        screenshot(dialog, "wizard-first-start");
        EXPECT_FALSE(visibleText(dialog).contains("Dual"));
        clickRow(dialog, "situationListWidget", PROFILE_PORTRAIT);
        QTest::keyClick(&find(dialog, "situationListWidget"), Qt::Key_Down); // skips the hidden row
        click(dialog, "btnOk");
    });
    EXPECT_EQ(wizard.exec(), QDialog::Accepted);
    EXPECT_EQ(wizard.m_strProfileName, "LAB_VOICE_MODE");
}

class ProfilePanel : public testing::Test {
protected:
    void SetUp() override
    {
        SettingsGroup().clear();
        settings.setProfileList({"Show"});
        settings.setCurrentProfile("Show");
        settings.setProfileKind("Show", PROFILE_PORTRAIT);
        DeviceSettingController("", "Show", "{A}", "").setGraphSceneName("Intro");
        panel = std::make_unique<WidgetProfileSetting>();
        requests = std::make_unique<QSignalSpy>(panel.get(), &WidgetProfileSetting::profileChangeRequested);
        panel->resize(280, 360);
        show(*panel);
    }

    // Triggers an entry in the menu of a row, enters a name if one is given, and confirms.
    void useMenu(int row, const char* actionName, const QString& name = {})
    {
        ModalAnswer answer([&](QWidget& box) {
            if (!name.isEmpty()) type(box, box.findChild<QLineEdit*>()->objectName(), name);
            click(box, "btnRed");
        });
        auto& list = find<QListWidget>(*panel, "profileListWidget");
        find<QAction>(*list.itemWidget(list.item(row)), actionName).trigger();
        ASSERT_TRUE(answer.wait());
    }

    QStringList userProfiles() const { return settings.getProfileList().mid(BUILT_IN_PROFILES.size()); }

    GlobalSettingController& settings = *GlobalSettingController::getInstance();
    std::unique_ptr<WidgetProfileSetting> panel;
    std::unique_ptr<QSignalSpy> requests;
};

TEST_F(ProfilePanel, AddsAProfileUnderAFreeNameOnly)
{
    ModalAnswer close([](QWidget& wizard) {
        type(wizard, "msgLineEdit", "Dropped");
        wizard.close();
    });
    click(*panel, "btnAddProfile");
    EXPECT_EQ(userProfiles(), QStringList{"Show"});
    EXPECT_TRUE(requests->isEmpty());

    ModalAnswer add([](QWidget& wizard) {
        clickRow(wizard, "situationListWidget", PROFILE_PORTRAIT);
        for (const char* name : {" ", "RecordProfile", "LAB_DUAL_MODE", "show"}) {
            type(wizard, "msgLineEdit", name);
            EXPECT_FALSE(find(wizard, "btnOk").isEnabled()) << name;
        }
        screenshot(wizard, "wizard-add-profile");
        type(wizard, "msgLineEdit", "News 24/7");
        click(wizard, "btnOk");
    });
    click(*panel, "btnAddProfile");
    EXPECT_EQ(userProfiles(), (QStringList{"Show", "News 24/7"}));
    EXPECT_TRUE(settings.getIsPortraitMode("News 24/7"));
    ASSERT_EQ(requests->size(), 1);
    EXPECT_EQ(requests->first().first().toString(), "News 24/7");
    screenshot(*panel, "profile-panel");
}

TEST_F(ProfilePanel, CopiesRenamesAndDeletesWithAllScenes)
{
    useMenu(4, "actionCopy", "Copy");
    EXPECT_TRUE(requests->isEmpty());
    useMenu(4, "actionRename", "Renamed");
    EXPECT_EQ(userProfiles(), (QStringList{"Renamed", "Copy"}));
    EXPECT_EQ(settings.getCurrentProfile(), "Renamed");
    EXPECT_EQ(requests->size(), 1);
    for (const QString& profile : userProfiles()) {
        EXPECT_EQ(DeviceSettingController("", profile, "{A}", "").getGraphSceneName(), "Intro");
        EXPECT_TRUE(settings.getIsPortraitMode(profile));
    }

    useMenu(5, "actionDelete");
    EXPECT_EQ(userProfiles(), QStringList{"Renamed"});
    EXPECT_EQ(SettingsGroup("Profile").children(), QStringList{"Renamed"});

    clickRow(*panel, "profileListWidget", PROFILE_LANDSCAPE);
    EXPECT_EQ(requests->last().first().toString(), "LAB_COMPUTER_LIVE");
}

} // namespace
