// Logs what strangers can cause at will, without letting them fill the disk: the first refusal, and from then
// on their number once a minute.
#pragma once
#include "platform/api.h"
#include <QTimer>

class VC_API RefusalLog {
public:
    RefusalLog();
    void add(const char* refusal, const QString& peer);

private:
    void writeCount();

    QTimer m_minute;
    const char* m_refusal = "";
    QString m_peer; // the latest
    int m_unwritten = 0;
};
