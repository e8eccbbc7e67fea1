#include "Doldraven/mainwindow/Preview/PreviewArea.h"
#include "Doldraven/UiController/Preview/PreviewScreen.h"
#include "Doldraven/UiController/Preview/noDeviceMsgWidget.h"
#include "Doldraven/mainwindow/Controls.h"
#include "Doldraven/mainwindow/Preview/PreviewLayout.h"
#include "ui/LoadingOverlayWidget.h"
#include "ui/Look.h"
#include <QBoxLayout>

namespace {
constexpr QMargins borderMargins(1, 1, 1, 1);
}

PreviewArea::PreviewArea(QWidget* parent)
    : QWidget(parent), m_border(Controls::style(new QWidget(this), "screenWidgetContainer")),
      m_screen(new PreviewScreen(m_border)), m_detecting(new noDeviceMsgWidget(this)),
      m_loadingOverlay(new LoadingOverlayWidget(this))
{
    Controls::style(this, "snapshotWidget", "BgColorPreviewEmptySpace");
    m_screen->setObjectName("screenWidget");
    m_detecting->setObjectName("noDeviceWidget");
    Controls::flushLayout<QVBoxLayout>(this)->addWidget(m_detecting);
    placeScreen();
}

void PreviewArea::setCanvasSize(QSize canvas)
{
    m_canvas = canvas;
    if (!canvas.isEmpty()) m_detecting->hide();
    placeScreen();
}

void PreviewArea::setRecording(bool recording)
{
    Look::setClass(m_border, recording ? "PreviewRecording" : "");
}

void PreviewArea::resizeEvent(QResizeEvent*)
{
    placeScreen();
}

void PreviewArea::placeScreen()
{
    const QList<QRect> screens = arrangeScreens(size(), {m_canvas});
    if (!screens.isEmpty()) {
        m_border->setGeometry(screens.first() + borderMargins);
        m_screen->setGeometry(m_border->rect() - borderMargins);
    }
    m_border->setVisible(!screens.isEmpty());
}
