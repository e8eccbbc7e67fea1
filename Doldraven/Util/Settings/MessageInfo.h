// A notification, as the message list, the balloons and the settings store pass it around.
#pragma once
#include <QDateTime>
#include <QMetaType>
#include <QString>

struct MESSAGE_INFO {
    // 0: one message per version. 1: one per version and device. 3 and 4: a state that replaces the
    // previous message of its type.
    int messageType = 0;
    QDateTime raisedTime;
    QString contentText;
    QString versionText;
    QString deviceId;
    QString deviceProductName;
    bool showPopupsToday = true;
    // When showPopupsToday was last decided.
    QDateTime showPopupsTime;
    // For the state messages: true shows the notice, false withdraws it.
    bool isOn = false;
};

// An entry of the message list.
struct MESSAGE_INFO_ID {
    int id = 0;
    MESSAGE_INFO info;
};

Q_DECLARE_METATYPE(MESSAGE_INFO_ID)
