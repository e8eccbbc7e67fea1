#include "ui/VideoSurface.h"
#include <QEvent>
#include <QGuiApplication>
#include <xcb/xcb.h>

namespace {

// Null on platforms other than X11.
xcb_connection_t* x11Connection()
{
    auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    return x11 ? x11->connection() : nullptr;
}

} // namespace

VideoSurface::VideoSurface(QWidget* parent) : QWidget(parent)
{
    // Otherwise Qt turns every sibling of every ancestor into a native window, which makes resizing slow.
    QCoreApplication::setAttribute(Qt::AA_DontCreateNativeWidgetSiblings);
    setAttribute(Qt::WA_PaintOnScreen);
    setAttribute(Qt::WA_NoSystemBackground);
    setAttribute(Qt::WA_OpaquePaintEvent);
    setAttribute(Qt::WA_NativeWindow);
}

std::uint64_t VideoSurface::handle()
{
    const WId window = winId();
    // The video sink has its own connection to the server, so wait for a reply on this one.
    if (xcb_connection_t* connection = x11Connection())
        std::free(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
    return window;
}

void VideoSurface::clear()
{
    xcb_connection_t* connection = x11Connection();
    if (!connection || !internalWinId()) return;
    setErasing(true);
    xcb_clear_area(connection, true, internalWinId(), 0, 0, 0, 0);
    xcb_flush(connection);
}

// The server fills every exposed area with the window's background, if it has one.
void VideoSurface::setErasing(bool on)
{
    xcb_connection_t* connection = x11Connection();
    if (!connection || !internalWinId()) return;
    const std::uint32_t black = 0xFF000000, none = XCB_BACK_PIXMAP_NONE;
    xcb_change_window_attributes(connection, internalWinId(), on ? XCB_CW_BACK_PIXEL : XCB_CW_BACK_PIXMAP,
                                 on ? &black : &none);
}

bool VideoSurface::event(QEvent* event)
{
    if (event->type() == QEvent::WinIdChange || event->type() == QEvent::Show) clear();
    const bool handled = QWidget::event(event);
    if (event->type() == QEvent::Resize) emit resized(size());
    return handled;
}
