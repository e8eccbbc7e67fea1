#include "ui/WindowDrag.h"
#include <QGuiApplication>
#include <QMouseEvent>
#include <QWindow>
#include <xcb/xcb.h>

WindowDrag::WindowDrag(QWidget* handle, Qt::Edges edges) : QObject(handle), m_handle(handle), m_edges(edges)
{
    handle->installEventFilter(this);
}

bool WindowDrag::eventFilter(QObject*, QEvent* event)
{
    switch (event->type()) {
    case QEvent::MouseButtonPress:
        m_started = false;
        return static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton;
    case QEvent::MouseMove:
        if (static_cast<QMouseEvent*>(event)->buttons() != Qt::LeftButton) return false;
        if (!m_started && !m_handle->window()->isMaximized()) start();
        return true;
    case QEvent::MouseButtonRelease:
        // The window manager gets the release of a drag that it has taken over. This one came before, so the
        // window would stick to the pointer until the next click.
        if (std::exchange(m_started, false)) cancel();
        return false;
    default:
        return false;
    }
}

// Not on the press: the window manager would swallow a double click's second press.
void WindowDrag::start()
{
    QWindow* const window = m_handle->window()->windowHandle();
    m_started = m_edges ? window->startSystemResize(m_edges) : window->startSystemMove();
}

void WindowDrag::cancel() const
{
    const auto* const x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11) return;
    xcb_connection_t* const connection = x11->connection();
    constexpr std::string_view name = "_NET_WM_MOVERESIZE";
    const std::unique_ptr<xcb_intern_atom_reply_t, void (*)(void*)> atom(
        xcb_intern_atom_reply(connection, xcb_intern_atom(connection, true, name.size(), name.data()),
                              nullptr),
        std::free);
    if (!atom) return;

    constexpr std::uint32_t cancelMove = 11;
    xcb_client_message_event_t message{};
    message.response_type = XCB_CLIENT_MESSAGE;
    message.format = 32;
    message.window = xcb_window_t(m_handle->window()->winId());
    message.type = atom->atom;
    message.data.data32[2] = cancelMove;
    xcb_send_event(connection, false, xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root,
                   XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                   reinterpret_cast<const char*>(&message));
    xcb_flush(connection);
}
