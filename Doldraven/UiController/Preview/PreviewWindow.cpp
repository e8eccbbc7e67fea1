#include "Doldraven/UiController/Preview/PreviewWindow.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "ui/AutoLogger.h"
#include "ui/Build.h"
#include "ui/Desktop.h"
#include "ui/Look.h"
#include "ui/Texts.h"
#include "ui/VideoSurface.h"
#include <QKeyEvent>
#include <QLabel>

using namespace std::chrono_literals;

PreviewWindow::PreviewWindow()
    : m_surface(Build::add<VideoSurface>(Build::column(this), "previewArea")), m_toast(new QLabel(this))
{
    setObjectName("PreviewWindow");
    setMinimumSize(500, 500);
    Texts::onLanguageChange(this, [this] { setWindowTitle(uiText("LAB_VIDEO_PREVIEW_WINDOWS")); });

    m_toast->setObjectName("previewToast");
    m_toast->setAttribute(Qt::WA_NativeWindow); // only a native window shows above the video
    m_toast->setAlignment(Qt::AlignCenter);
    m_toast->setFixedHeight(60);
    m_toast->hide();
    Look::setClass(m_toast, "popupFrame");
    m_toastTimer.setSingleShot(true);
    m_toastTimer.callOnTimeout(m_toast, &QWidget::hide);
}

PreviewWindow::~PreviewWindow()
{
    CSceneManager::singleton()->removePreviewWindowGraph(true);
}

void PreviewWindow::setCurrentGraph(const QString& graphId)
{
    m_surface->handle(); // the native window must exist on the server before the SDK draws into it
    if (!CSceneManager::singleton()->setPreviewWindowGraph(m_surface, graphId))
        UI_LOG(Warning) << "The preview window cannot show the scene" << graphId;
}

void PreviewWindow::customToastOnScreenTop(const QString& text)
{
    m_toast->setText(text);
    m_toast->adjustSize();
    placeToast();
    m_toast->show();
    m_toast->raise();
    m_toastTimer.start(5s);
}

void PreviewWindow::showOnFullScreen()
{
    if (!isFullScreen()) m_wasWindow = isVisible();
    // sway ignores the state that a window has when it appears.
    if (Desktop::isWayland()) showNormal();
    showFullScreen();
}

void PreviewWindow::leave()
{
    if (!isFullScreen() || !m_wasWindow) return closeWindow();
    m_toast->hide();
    showNormal();
    emit closePreviewWindow();
}

void PreviewWindow::closeWindow()
{
    if (isHidden()) return;
    CSceneManager::singleton()->removePreviewWindowGraph(false);
    m_toast->hide();
    hide();
    setWindowState(Qt::WindowNoState);
    emit closePreviewWindow();
}

// Accepting the event would destroy the native window while the SDK may still draw into it.
void PreviewWindow::closeEvent(QCloseEvent* event)
{
    event->ignore();
    leave();
}

void PreviewWindow::keyPressEvent(QKeyEvent* event)
{
    event->key() == Qt::Key_Escape ? leave() : event->ignore();
}

void PreviewWindow::mouseDoubleClickEvent(QMouseEvent*)
{
    if (isFullScreen()) leave();
}

void PreviewWindow::resizeEvent(QResizeEvent*)
{
    placeToast();
}

void PreviewWindow::placeToast()
{
    m_toast->move((width() - m_toast->width()) / 2, 20);
}
