#include "Doldraven/Manager/Graph/CaptureTargets.h"
#include "Doldraven/Manager/SdkText.h"
#include "ui/AutoLogger.h"

using namespace QVXSDK;

CaptureTargets CaptureTargets::list()
{
    CaptureTargets targets = listScreens();
    QvxList<Window> windows;
    if (Window::getWindows(windows) != SUCCESS) UI_LOG(Error) << "Cannot list the windows";
    targets.windows.open = {windows.begin(), windows.end()};
    targets.windows.lives = vc::screen::windowLives();
    return targets;
}

CaptureTargets CaptureTargets::listScreens()
{
    QvxList<Screen> screens;
    if (Screen::getScreens(screens) != SUCCESS) UI_LOG(Error) << "Cannot list the screens";
    CaptureTargets targets{{screens.begin(), screens.end()}};
    for (const vc::screen::Monitor& monitor : vc::screen::monitors())
        targets.connectors[monitor.index] = QString::fromStdString(monitor.device);
    return targets;
}

QString CaptureTargets::descriptor(const Screen& screen)
{
    const QString name = screen.mName.isEmpty() ? QStringLiteral("None") : toQString(screen.mName);
    return name + QStringLiteral("_%1_%2_%3")
                      .arg(screen.mIndex)
                      .arg(screen.mResolution.mWidth)
                      .arg(screen.mResolution.mHeight);
}

QString CaptureTargets::distinguishingConnector(const Screen& screen) const
{
    const bool hasNamesake = std::ranges::any_of(screens, [&](const Screen& other) {
        return other.mIndex != screen.mIndex && toQString(other.mName) == toQString(screen.mName);
    });
    return hasNamesake ? connectors.value(screen.mIndex) : QString();
}

CaptureTargets::Screen CaptureTargets::findScreen(const QString& storedDescriptor,
                                                  const QString& connector) const
{
    const QString storedName = storedDescriptor.section('_', 0, -4);
    QList<Screen> namesakes;
    for (const Screen& screen : screens) {
        if (!connector.isEmpty() && connectors.value(screen.mIndex) != connector) continue;
        if (descriptor(screen) == storedDescriptor) return screen;
        if (!storedName.isEmpty() && toQString(screen.mName) == storedName) namesakes << screen;
    }
    // A guess could put a private screen on air.
    return namesakes.size() == 1 ? namesakes.first() : Screen();
}
