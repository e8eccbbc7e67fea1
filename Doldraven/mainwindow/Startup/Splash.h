// On the first start, shows the program WelcomeWindow until the application has a window of its own on
// screen. It is a process of its own because the start-up keeps the GUI thread busy.
#pragma once
#include "platform/process/process.h"
#include <QObject>

class Splash : public QObject {
public:
    Splash();
    ~Splash() override { end(); }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void end();

    std::optional<vc::process::Child> m_window;
};
