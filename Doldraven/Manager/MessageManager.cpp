#include "Doldraven/Manager/MessageManager.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"

namespace {

bool isSameMessage(const MESSAGE_INFO& a, const MESSAGE_INFO& b)
{
    return a.messageType == b.messageType && a.versionText == b.versionText &&
           (a.messageType == MessageManager::SoftwareVersion ||
            (a.messageType == MessageManager::DeviceVersion && a.deviceId == b.deviceId));
}

// Takes over the user's choice for this message. "Not again today" ends at midnight.
void applyTodayRule(MESSAGE_INFO& message)
{
    auto* const settings = GlobalSettingController::getInstance();
    for (const MESSAGE_INFO& state : settings->getMessageForBalloon()) {
        if (!isSameMessage(state, message)) continue;
        message.showPopupsToday = state.showPopupsToday;
        message.showPopupsTime = state.showPopupsTime;
    }
    if (message.showPopupsToday || message.showPopupsTime.date() >= QDate::currentDate()) return;
    message.showPopupsToday = true;
    message.showPopupsTime = QDateTime::currentDateTime();
    settings->addMessageForBalloon(message, true);
}

} // namespace

MessageManager* MessageManager::singleton()
{
    static MessageManager* const manager = new MessageManager;
    return manager;
}

MessageManager::MessageManager(QObject* parent) : QObject(parent)
{
    reloadMessage();
}

void MessageManager::addMessage(MESSAGE_INFO message)
{
    const int id = m_nextId++;
    if (message.messageType == Noise) return emit messageAdd({id, message}, true);
    auto* const settings = GlobalSettingController::getInstance();
    if (!settings->getMessageState()) return;

    applyTodayRule(message);
    if (std::ranges::any_of(m_messages, [&](const auto& known) { return isSameMessage(known, message); }))
        return emit messageAdd({id, message}, false);
    m_messages.append(message);
    if (settings->getMessageByAP()) store({id, message});
    settings->addMessageForBalloon(message, message.showPopupsToday);
    emit messageAdd({id, message}, true);
}

void MessageManager::reloadMessage()
{
    for (const QString& name : m_settings.children()) {
        const SettingsGroup entry = m_settings.child(name);
        m_messages.append(
            {.messageType = entry.get("Type", 0),
             .raisedTime = QDateTime::fromString(entry.get("Time", ""), Qt::TextDate),
             .contentText = entry.get("Content", ""),
             .versionText = entry.get("Version", ""),
             .deviceId = entry.get("DeviceId", ""),
             .deviceProductName = entry.get("DeviceProductName", ""),
             .showPopupsToday = entry.get("ShowPopupsMessageToday", false),
             .showPopupsTime = QDateTime::fromString(entry.get("ShowPopupsMessageTime", ""), Qt::TextDate)});
    }
    if (m_messages.isEmpty()) return;
    m_settings.clear();
    for (const MESSAGE_INFO& message : std::as_const(m_messages)) store({m_nextId++, message});
}

void MessageManager::store(const MESSAGE_INFO_ID& message) const
{
    const SettingsGroup entry = m_settings.child(QString::number(message.id).rightJustified(5, '0'));
    const MESSAGE_INFO& info = message.info;
    entry.set("Type", info.messageType);
    entry.set("Time", info.raisedTime.toString(Qt::TextDate));
    entry.set("Content", info.contentText);
    entry.set("Version", info.versionText);
    entry.set("DeviceId", info.deviceId);
    entry.set("DeviceProductName", info.deviceProductName);
    entry.set("ShowPopupsMessageToday", info.showPopupsToday);
    entry.set("ShowPopupsMessageTime", info.showPopupsTime.toString(Qt::TextDate));
}
