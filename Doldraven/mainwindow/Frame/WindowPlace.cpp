#include "Doldraven/mainwindow/Frame/WindowPlace.h"
#include "ui/SettingsGroup.h"
#include <QEvent>
#include <QGuiApplication>
#include <QScreen>
#include <QWidget>

namespace {

const SettingsGroup& stored()
{
    static const SettingsGroup group("Global/MainWindow");
    return group;
}

QList<QRect> availableScreens()
{
    QList<QRect> screens;
    for (const QScreen* screen : QGuiApplication::screens()) screens << screen->availableGeometry();
    return screens;
}

} // namespace

WindowPlace::WindowPlace(QWidget* window, QSize initialSize) : QObject(window), m_window(window)
{
    // Screens may lie anywhere, but none reaches this far.
    constexpr QPoint offScreen(-1'000'000, 0);
    const QPoint size = stored().get("Size", QPoint(initialSize.width(), initialSize.height()));
    const QRect wanted(stored().get("Position", offScreen), QSize(size.x(), size.y()));
    window->setGeometry(placeOnScreen(wanted, availableScreens()));
    if (stored().get("Maximized", false)) window->setWindowState(Qt::WindowMaximized);
    window->installEventFilter(this);
}

// Minimising hides the window too, and so does the end of the program.
bool WindowPlace::eventFilter(QObject* watched, QEvent* event)
{
    if (event->type() == QEvent::Hide) store();
    return QObject::eventFilter(watched, event);
}

void WindowPlace::store() const
{
    const QRect place = m_window->normalGeometry();
    if (place.isEmpty()) return;
    stored().set("Position", place.topLeft());
    stored().set("Size", place.size());
    stored().set("Maximized", m_window->isMaximized());
}

QRect placeOnScreen(const QRect& wanted, const QList<QRect>& screens)
{
    if (screens.isEmpty()) return wanted;
    const auto shownArea = [&](const QRect& screen) {
        const QRect shown = screen & wanted;
        return shown.isEmpty() ? 0 : qint64(shown.width()) * shown.height();
    };
    const QRect screen = *std::ranges::max_element(screens, {}, shownArea);
    QRect place(wanted.topLeft(), wanted.size().boundedTo(screen.size()));
    if (shownArea(screen) == 0) place.moveCenter(screen.center());
    place.moveLeft(std::clamp(place.left(), screen.left(), screen.right() + 1 - place.width()));
    place.moveTop(std::clamp(place.top(), screen.top(), screen.bottom() + 1 - place.height()));
    return place;
}
