#include "ui/Scaling.h"
#include <QApplication>
#include <QBackingStore>
#include <QScreen>
#include <QTimer>
#include <QWidget>

using namespace std::chrono_literals;

namespace {

// Qt keeps the sizes of the widgets, but leaves their X11 windows and picture buffers as they were. A change
// by one pixel makes it send them.
void refreshWindow(QWidget* window)
{
    if (!window->windowHandle()) return;
    if (QBackingStore* const buffer = window->backingStore())
        buffer->resize({1, 1}); // painting sizes it again
    if (!window->isVisible()) return;
    const bool isMaximized = window->isMaximized();
    if (isMaximized) window->showNormal();
    const QSize size = window->size(), smallest = window->minimumSize(), largest = window->maximumSize();
    window->setMaximumSize(largest + QSize(1, 1)); // it may have a fixed size
    window->resize(size + QSize(1, 1));
    for (QWidget* const child : window->findChildren<QWidget*>()) {
        if (child->isWindow() || !child->internalWinId()) continue;
        const QPoint place = child->pos();
        child->move(place + QPoint(1, 0));
        child->move(place);
    }
    // The window manager has to answer the first request before the second one.
    QTimer::singleShot(100ms, window, [=] {
        const QRect screen = window->screen()->availableGeometry();
        QRect place(window->pos(), size.boundedTo(screen.size()).expandedTo(smallest));
        place.moveRight(std::min(place.right(), screen.right()));
        place.moveBottom(std::min(place.bottom(), screen.bottom()));
        place.moveTopLeft({std::max(place.left(), screen.left()), std::max(place.top(), screen.top())});
        window->setMinimumSize(smallest);
        window->setMaximumSize(largest);
        window->resize(place.size());
        window->move(place.topLeft());
        if (isMaximized) window->showMaximized();
    });
}

void watch(QScreen* screen)
{
    QObject::connect(
        screen, &QScreen::logicalDotsPerInchChanged, qApp,
        [] {
            for (QWidget* const window : QApplication::topLevelWidgets()) refreshWindow(window);
        },
        Qt::QueuedConnection);
}

} // namespace

Qt::HighDpiScaleFactorRoundingPolicy Scaling::policyFor(double scale, QSize screen, QSize smallest)
{
    const auto fits = [&](int factor) {
        return screen.width() / factor >= smallest.width() && screen.height() / factor >= smallest.height();
    };
    const auto fitsWith = [&](double rounding) { return fits(std::max(int(scale + rounding), 1)); };
    using enum Qt::HighDpiScaleFactorRoundingPolicy;
    if (!fits(2)) return Floor; // the user may still choose another scale
    return fitsWith(0.5) ? Round : fitsWith(0.25) ? RoundPreferFloor : Floor;
}

void Scaling::fitToScreen(char* programName, QSize smallest)
{
    double scale = 1;
    QSize pixels;
    {
        // Only an application knows the screens.
        int argc = 1;
        char* argv[] = {programName, nullptr};
        const QGuiApplication probe(argc, argv);
        if (const QScreen* const screen = QGuiApplication::primaryScreen()) {
            scale = screen->devicePixelRatio() * screen->logicalDotsPerInch() / 96;
            pixels = screen->size() * screen->devicePixelRatio();
        }
    }
    QGuiApplication::setHighDpiScaleFactorRoundingPolicy(policyFor(scale, pixels, smallest));
}

void Scaling::followDesktop()
{
    for (QScreen* const screen : QGuiApplication::screens()) watch(screen);
    QObject::connect(qApp, &QGuiApplication::screenAdded, qApp, &watch);
}
