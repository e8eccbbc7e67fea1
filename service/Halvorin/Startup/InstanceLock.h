// Marks the one running service of this user. The mark is gone when the process ends, even by kill -9.
#pragma once
#include <QObject>
#include <QTimer>
#include <memory>

namespace vc {
class Channel;
}

class InstanceLock : public QObject {
    Q_OBJECT
public:
    InstanceLock();
    ~InstanceLock() override;

    bool isHeldByAnother() const;
    // Why the mark could be neither set nor found; empty normally.
    QString error() const;
    // Makes the running service emit startedAgain.
    void notifyHolder() const;

signals:
    void startedAgain();

private:
    std::unique_ptr<vc::Channel> m_channel;
    QTimer m_pollTimer;
    int m_error = 0;
};
