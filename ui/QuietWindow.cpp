#include "ui/QuietWindow.h"
#include "ui/FramelessDialog.h"
#include <QApplication>
#include <QEvent>
#include <QWindow>
#include <algorithm>

namespace {

QWidget* fullScreenWindow()
{
    const QWidgetList windows = QApplication::topLevelWidgets();
    const auto found = std::ranges::find_if(
        windows, [](const QWidget* window) { return window->isVisible() && window->isFullScreen(); });
    return found == windows.end() ? nullptr : *found;
}

} // namespace

QuietWindow::QuietWindow(FramelessDialog& dialog) : m_dialog(dialog)
{
    m_menuTimer.setSingleShot(true);
    m_menuTimer.setInterval(200);
    m_menuTimer.callOnTimeout(this, &QuietWindow::show);
    connect(&dialog, &QDialog::finished, &m_menuTimer, &QTimer::stop);
}

void QuietWindow::show()
{
    m_dialog.setModal(false);
    m_dialog.setAttribute(Qt::WA_ShowWithoutActivating);
    // A window that opens closes the menus, and a click meant for an entry would reach what is below.
    if (QApplication::activePopupWidget()) return m_menuTimer.start();
    // An open dialog would cover the message and block its buttons. It keeps the keyboard, so it stays in
    // sight: an Enter key for the message would answer a hidden question.
    QWidget* below = QApplication::activeModalWidget();
    m_dialog.setNeighbour(below);
    if (!below) below = m_dialog.parentWidget()->window();
    if (QWidget* full = below->isVisible() ? nullptr : fullScreenWindow()) below = full;
    below->installEventFilter(this);
    m_dialog.winId(); // creates the window
    m_dialog.windowHandle()->setTransientParent(below->windowHandle());
    m_dialog.windowHandle()->setScreen(below->screen());
    m_dialog.show();
    m_dialog.raise(); // the main window can have another one in front of it
}

// A dialog that opens later would cover the message and block its buttons. Once the dialog beside a message
// has closed, the main window would cover the message at the next click.
bool QuietWindow::eventFilter(QObject* watched, QEvent* event)
{
    const bool isBlocked = event->type() == QEvent::WindowBlocked;
    if (!isBlocked && (event->type() != QEvent::Hide || watched == m_dialog.parentWidget()->window()))
        return false;
    watched->removeEventFilter(this);
    const auto showAgain = [=, this] {
        if (!m_dialog.isVisible()) return;
        m_dialog.hide(); // a window gets its place in the order when it is shown
        m_dialog.setCenterOnShow(isBlocked);
        show();
        m_dialog.setCenterOnShow(true);
    };
    QMetaObject::invokeMethod(this, showAgain, Qt::QueuedConnection);
    return false;
}
