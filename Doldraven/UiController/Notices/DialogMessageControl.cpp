#include "Doldraven/UiController/Notices/DialogMessageControl.h"
#include "Doldraven/Manager/MessageManager.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"
#include "ui/Build.h"
#include <QListWidget>
#include <QPointer>
#include <QScreen>

namespace {

constexpr QSize rowSize(450, 202);

bool isReminderWanted(const MESSAGE_INFO& info)
{
    const auto* settings = GlobalSettingController::getInstance();
    const bool installsItself =
        info.messageType == MessageManager::SoftwareVersion && settings->getAutoUpdate();
    return settings->getMessageByPopup() && info.showPopupsToday && !installsItself;
}

} // namespace

DialogMessageControl::DialogMessageControl(const QWidget& mainWindow)
    : QDialog(nullptr,
              Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint | Qt::WindowDoesNotAcceptFocus),
      m_mainWindow(mainWindow),
      m_list(Build::add<QListWidget>(Build::column(this), "listWidget", "balloonMsg"))
{
    setObjectName("DialogMessageControl");
    setAttribute(Qt::WA_ShowWithoutActivating);
    m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_list->setVerticalScrollMode(QListView::ScrollPerPixel);
    m_list->setSelectionMode(QListView::NoSelection);

    const MessageManager* messages = MessageManager::singleton();
    connect(messages, &MessageManager::messageAdd, this, &DialogMessageControl::receiveMessageAdd,
            Qt::QueuedConnection);
    connect(messages, &MessageManager::autoframingMessageAdd, this,
            &DialogMessageControl::receiveAutoFramingMessageAdd, Qt::QueuedConnection);
}

void DialogMessageControl::receiveMessageAdd(const MESSAGE_INFO_ID& message)
{
    const MESSAGE_INFO& info = message.info;
    if (info.messageType == MessageManager::DebugRecording) {
        remove(find(DialogBalloonMsg::DebugRecording));
        if (info.isOn) add(DialogBalloonMsg::DebugRecording, message);
    } else if (info.messageType == MessageManager::Noise) {
        const DialogBalloonMsg* shown = find(DialogBalloonMsg::NoiseAlert);
        if (!info.isOn)
            remove(shown);
        else if (!shown)
            add(DialogBalloonMsg::NoiseAlert, message);
    } else if (isReminderWanted(info)) {
        add(DialogBalloonMsg::Reminder, message);
    }
}

void DialogMessageControl::receiveAutoFramingMessageAdd(bool isRunning)
{
    remove(find(DialogBalloonMsg::AutoFraming));
    add(DialogBalloonMsg::AutoFraming, {.info = {.isOn = isRunning}});
}

void DialogMessageControl::add(DialogBalloonMsg::Kind kind, const MESSAGE_INFO_ID& message)
{
    if (QDateTime::currentMSecsSinceEpoch() <
        GlobalSettingController::getInstance()->getResourceMsgAllowTime())
        return;
    auto* balloon = new DialogBalloonMsg(kind, message);
    connect(
        balloon, &DialogBalloonMsg::closeNotificationEvent, this,
        [this, balloon = QPointer(balloon)] { remove(balloon); }, Qt::QueuedConnection);
    connect(balloon, &DialogBalloonMsg::implementNotification, this,
            &DialogMessageControl::implementNotification);
    connect(balloon, &DialogBalloonMsg::autoEnableAiNs, this, &DialogMessageControl::autoEnableAiNs);
    connect(balloon, &DialogBalloonMsg::settingsRequested, this, &DialogMessageControl::settingsRequested);

    auto* item = new QListWidgetItem;
    item->setSizeHint({0, rowSize.height()});
    m_list->insertItem(0, item);
    m_list->setItemWidget(item, balloon);
    reSize();
}

void DialogMessageControl::remove(const DialogBalloonMsg* balloon)
{
    for (int row = 0; row < m_list->count(); ++row) {
        if (balloonAt(row) != balloon) continue;
        m_list->model()->removeRow(row);
        return reSize();
    }
}

DialogBalloonMsg* DialogMessageControl::balloonAt(int row) const
{
    return static_cast<DialogBalloonMsg*>(m_list->itemWidget(m_list->item(row)));
}

DialogBalloonMsg* DialogMessageControl::find(DialogBalloonMsg::Kind kind) const
{
    for (int row = 0; row < m_list->count(); ++row)
        if (balloonAt(row)->getMsgType() == kind) return balloonAt(row);
    return nullptr;
}

void DialogMessageControl::reSize()
{
    if (m_list->count() == 0) return hide();
    const QRect screen = m_mainWindow.screen()->availableGeometry();
    setFixedSize(rowSize.width(), std::min(rowSize.height() * m_list->count(), screen.height()));
    move(screen.bottomRight() - rect().bottomRight());
    show();
}
