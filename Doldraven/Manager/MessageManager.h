// The list of device and software messages. It numbers them, recognises repeats, applies the user's "not
// again today", stores them, and announces them to the notification list. It lives on the GUI thread.
//
//     MessageManager::singleton()->addMessage({.messageType = MessageManager::Noise, .isOn = true});
#pragma once
#include "Doldraven/Util/Settings/MessageInfo.h"
#include "ui/SettingsGroup.h"
#include <QObject>

class MessageManager : public QObject {
    Q_OBJECT

public:
    // MESSAGE_INFO::messageType
    enum Type { SoftwareVersion = 0, DeviceVersion = 1, DebugRecording = 3, Noise = 4 };

    static MessageManager* singleton();
    // Reads the messages of earlier runs and renumbers them from 0, without announcing them.
    explicit MessageManager(QObject* parent = nullptr);

    void addMessage(MESSAGE_INFO message);

signals:
    void messageAdd(const MESSAGE_INFO_ID& message, bool isNew);
    // Emitted by whoever sees a hand gesture pause or restart a camera's auto framing.
    void autoframingMessageAdd(bool isRunning);

private:
    void reloadMessage();
    void store(const MESSAGE_INFO_ID& message) const;

    const SettingsGroup m_settings{"Message", "Connect"};
    QList<MESSAGE_INFO> m_messages;
    int m_nextId = 0;
};
