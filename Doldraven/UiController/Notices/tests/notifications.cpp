// Messages, from MessageManager to the balloons on the screen.
#include "Doldraven/Manager/MessageManager.h"
#include "Doldraven/UiController/Notices/DialogMessageControl.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "tests/ui/UiTest.h"
#include <QListWidget>
#include <QScreen>

using namespace uitest;

namespace {

MESSAGE_INFO firmware(const QString& version, const QString& deviceId = "a")
{
    return {MessageManager::DeviceVersion,
            QDateTime({2026, 3, 4}, {}),
            "LAB_NOTIFICATION_NEW_VERSION",
            version,
            deviceId,
            "TK208"};
}

class Notifications : public testing::Test {
protected:
    Notifications()
    {
        SettingsGroup("Global").clear();
        stored.clear();
    }

    // Returns the kinds of the balloons afterwards, from the top.
    QList<int> add(const MESSAGE_INFO& message)
    {
        MessageManager::singleton()->addMessage(message);
        return kinds();
    }

    QList<int> kinds()
    {
        QCoreApplication::processEvents();
        QList<int> result;
        const auto& list = find<QListWidget>(balloons, "listWidget");
        for (int row = 0; row < list.count(); ++row)
            result << static_cast<DialogBalloonMsg*>(list.itemWidget(list.item(row)))->getMsgType();
        return result;
    }

    GlobalSettingController& settings = *GlobalSettingController::getInstance();
    const SettingsGroup stored{"Message", "Connect"};
    QWidget window;
    DialogMessageControl balloons{window};
};

TEST_F(Notifications, MessagesAreStoredOnceAndRenumberedAtTheNextStart)
{
    {
        MessageManager messages;
        const QSignalSpy added(&messages, &MessageManager::messageAdd);
        for (const MESSAGE_INFO& message :
             {firmware("1"), firmware("1"), {MessageManager::Noise}, firmware("1", "b")})
            messages.addMessage(message);
        QList<bool> isNew;
        for (const QVariantList& arguments : added) isNew << arguments[1].toBool();
        EXPECT_EQ(isNew, QList({true, false, true, true}));
        EXPECT_EQ(stored.children(), QStringList({"00000", "00003"}));
    }
    MessageManager messages;
    messages.addMessage(firmware("1", "b"));
    EXPECT_EQ(stored.children(), QStringList({"00000", "00001"}));
    EXPECT_EQ(stored.child("00001").get("DeviceId", ""), "b");

    SettingsGroup("Global").set("MessageState", false);
    messages.addMessage(firmware("2"));
    EXPECT_EQ(stored.children().size(), 2);
}

TEST_F(Notifications, BalloonsStackInTheCornerAndEachStateHasOne)
{
    EXPECT_EQ(add({.messageType = MessageManager::SoftwareVersion}), QList<int>()); // it installs itself
    EXPECT_FALSE(balloons.isVisible());
    add(firmware("1.4"));
    add({.messageType = MessageManager::DebugRecording, .isOn = true});
    add({.messageType = MessageManager::Noise, .isOn = true});
    EXPECT_EQ(add({.messageType = MessageManager::Noise, .isOn = true}), QList({3, 2, 0}));
    EXPECT_EQ(balloons.geometry().bottomRight(), window.screen()->availableGeometry().bottomRight());
    EXPECT_TRUE(visibleText(balloons).contains("Version 1.4 is available for TK208.\n2026/03/04"));
    screenshot(balloons, "balloons");

    for (const bool running : {true, false}) emit MessageManager::singleton()->autoframingMessageAdd(running);
    EXPECT_EQ(add({.messageType = MessageManager::DebugRecording, .isOn = false}), QList({1, 3, 0}));
    EXPECT_TRUE(visibleText(balloons).contains("paused"));

    const QSignalSpy enabled(&balloons, &DialogMessageControl::autoEnableAiNs);
    click(balloons, "btnEnableNs");
    EXPECT_EQ(kinds(), QList({1, 0}));
    EXPECT_TRUE(enabled.size() == 1 && settings.getEnableAiNs() && !settings.getCurrentNoiseNotify());
    require([&] { return !balloons.isVisible(); }, "the others to time out");
}

TEST_F(Notifications, NotAgainTodayHoldsUntilMidnight)
{
    add(firmware("2.0"));
    click(balloons, "checkBox");
    click(balloons, "btnCancel");
    EXPECT_EQ(add(firmware("2.0")), QList<int>());

    SettingsGroup("Global")
        .child(SettingsGroup("Global").children().first())
        .set("ShowPopupsMessageTime", QDateTime::currentDateTime().addDays(-1).toString(Qt::TextDate));
    EXPECT_EQ(add(firmware("2.0")), QList({0}));

    // Together with "Install" it silences all balloons.
    click(balloons, "checkBox");
    click(balloons, "btnPreset");
    EXPECT_EQ(add(firmware("3.0")), QList<int>());
    EXPECT_EQ(QDateTime::fromMSecsSinceEpoch(settings.getResourceMsgAllowTime()).time(), QTime(0, 0));
}

} // namespace
