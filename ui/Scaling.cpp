#include "ui/Scaling.h"
#include <QApplication>
#include <QBackingStore>
#include <QScreen>
#include <QTimer>
#include <QWidget>

using namespace std::chrono_literals;

namespace {

// The window manager has to answer one request before the next.
constexpr auto answerTime = 100ms;

// Qt keeps the sizes of the widgets, but leaves their X11 windows and picture buffers as they were. A change
// by one pixel makes it send them.
void refreshWindow(QWidget* window)
{
    if (!window->windowHandle()) return;
    if (QBackingStore* const buffer = window->backingStore())
        buffer->resize({1, 1}); // painting sizes it again
    if (!window->isVisible()) return;
    const QRect screen = window->screen()->availableGeometry();
    const Qt::WindowStates state = window->windowState();
    if (state & (Qt::WindowMaximized | Qt::WindowFullScreen)) window->showNormal();
    const QSize size = window->size(), smallest = window->minimumSize(), largest = window->maximumSize();
    window->setMaximumSize(largest + QSize(1, 1)); // it may have a fixed size
    window->resize(size + QSize(1, 1));
    for (QWidget* const child : window->findChildren<QWidget*>()) {
        if (child->isWindow() || !child->internalWinId()) continue;
        const QPoint place = child->pos();
        child->move(place + QPoint(1, 0));
        child->move(place);
    }
    QTimer::singleShot(answerTime, window, [=] {
        QRect place(window->pos(), size.boundedTo(screen.size()).expandedTo(smallest));
        place.moveRight(std::min(place.right(), screen.right()));
        place.moveBottom(std::min(place.bottom(), screen.bottom()));
        place.moveTopLeft({std::max(place.left(), screen.left()), std::max(place.top(), screen.top())});
        window->setMinimumSize(smallest);
        window->setMaximumSize(largest);
        window->resize(place.size());
        window->move(place.topLeft());
        window->setWindowState(state);
    });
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
    // Each screen reports the change, but the windows follow once, and not while they still follow another.
    auto* const timer = new QTimer(qApp);
    timer->setSingleShot(true);
    timer->setInterval(2 * answerTime);
    timer->callOnTimeout([] {
        for (QWidget* const window : QApplication::topLevelWidgets()) refreshWindow(window);
    });
    const auto watch = [timer](QScreen* screen) {
        QObject::connect(screen, &QScreen::logicalDotsPerInchChanged, timer, qOverload<>(&QTimer::start));
    };
    for (QScreen* const screen : QGuiApplication::screens()) watch(screen);
    QObject::connect(qApp, &QGuiApplication::screenAdded, timer, watch);
}
