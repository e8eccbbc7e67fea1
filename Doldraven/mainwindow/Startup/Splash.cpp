#include "Doldraven/mainwindow/Startup/Splash.h"
#include "platform/paths/paths.h"
#include <QCoreApplication>
#include <QEvent>

Splash::Splash()
{
    m_window.emplace(std::vector<std::string>{vc::paths::program() / "WelcomeWindow"});
    QCoreApplication::instance()->installEventFilter(this);
}

// A window has something to show from its first paint event on, not when it opens.
bool Splash::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::Paint) end();
    return false;
}

void Splash::end()
{
    if (!m_window) return;
    QCoreApplication::instance()->removeEventFilter(this);
    m_window->kill();
    m_window.reset();
}
