#include "Doldraven/mainwindow/Preview/DetachedPreview.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/UiController/Preview/PreviewWindow.h"
#include "Doldraven/Util/Analytics/Ga4Library.h"
#include "ui/MessageDialog.h"
#include "ui/Texts.h"
#include <QApplication>
#include <QWindow>

namespace {

bool isProgramPortrait()
{
    const QSize canvas = CSceneManager::singleton()->getMainGraphSize();
    return canvas.height() > canvas.width();
}

// Messages that are open belong to the main window, but must be seen above whichever window is.
void keepMessagesAbove(const QWidget& window)
{
    for (QWidget* dialog : QApplication::topLevelWidgets()) {
        if (!dialog->isVisible() || !qobject_cast<MessageDialog*>(dialog)) continue;
        dialog->windowHandle()->setTransientParent(window.windowHandle());
        dialog->raise();
    }
}

} // namespace

DetachedPreview::DetachedPreview(QWidget& mainWindow) : m_mainWindow(mainWindow) {}

DetachedPreview::~DetachedPreview() = default;

void DetachedPreview::showWindow()
{
    prepare();
    m_window->showNormal();
    m_window->raise();
    m_window->activateWindow();
    followProgram();
}

void DetachedPreview::showFullScreen()
{
    Ga4Library::getInstance()->sendClickEvent("FullScreen");
    prepare();
    m_window->showOnFullScreen();
    m_window->activateWindow();
    followProgram();
    m_window->customToastOnScreenTop(uiText("LAB_FULLSCREEN_TOAST"));
    m_mainWindow.hide();
    keepMessagesAbove(*m_window);
}

void DetachedPreview::close()
{
    if (m_window) m_window->closeWindow();
}

void DetachedPreview::followProgram()
{
    if (!m_window || m_window->isHidden()) return;
    if (m_portrait != isProgramPortrait() && m_window->windowState() == Qt::WindowNoState) fitToProgram();
    m_window->setCurrentGraph(CSceneManager::singleton()->getCurrenMainGraphId());
}

// A window that is open stays where the user put it, for example on a second monitor.
void DetachedPreview::prepare()
{
    if (!m_window) {
        m_window = std::make_unique<PreviewWindow>();
        connect(m_window.get(), &PreviewWindow::closePreviewWindow, this, [this] {
            m_mainWindow.show();
            if (m_window->isVisible()) showWindow(); // in front of the main window, which has just come back
            keepMessagesAbove(m_mainWindow);
        });
    }
    if (m_window->isVisible()) return;
    fitToProgram();
    FramelessDialog::centerOver(m_window.get(), &m_mainWindow);
}

void DetachedPreview::fitToProgram()
{
    m_portrait = isProgramPortrait();
    const int height = m_window->minimumHeight();
    m_window->resize(m_portrait ? height * 9 / 16 : height * 16 / 9, height);
}
