// The button that links a platform account to a new stream target and, while the user is in the browser, a
// wait display with a button that cancels. Hiding the row does not end a link; stop() does.
#pragma once
#include "Doldraven/Util/Cloud/CloudTypes.h"
#include "Doldraven/Util/Settings/StreamTargetStore.h"
#include <QTimer>
#include <QWidget>
#include <memory>

class QProgressBar;

class AccountLinkRow : public QWidget {
    Q_OBJECT
public:
    AccountLinkRow();

    // What the button links.
    void setTarget(CDN_TYPE type, const QString& id);
    void stop();

signals:
    void linking(bool running);
    // Not emitted after stop().
    void connectFinish(const CloudResult& result);

private:
    void start();
    void setProgressbarValue();

    QWidget* m_connectRow;
    QWidget* m_waitRow;
    QProgressBar* m_progress;
    QTimer m_waitTimer;
    int m_waitSeconds = 0;
    CDN_TYPE m_type = CDN_TWITCH;
    QString m_targetId;
    // Exists while a link runs. Destroying it ends the link.
    std::unique_ptr<QObject> m_link;
};
