// The start-up splash: a headline, a progress bar and a line that shows that it is alive.
#pragma once
#include "ui/FramelessDialog.h"
#include <QTimer>

class QLabel;

class SplashWindow : public FramelessDialog {
    Q_OBJECT
public:
    explicit SplashWindow(const QString& language);

private:
    void checkTimeOutOrIsVcExist();
    void setProgressbarValue();

    const QString m_statusText;
    QLabel* m_status;
    QTimer m_checkTimer;
    QTimer m_dotsTimer;
    int m_checks = 0;
    int m_dots = 0;
};
