#include "Doldraven/Manager/Graph/CaptureTargets.h"
#include "Doldraven/Manager/Graph/SdkText.h"
#include "ui/AutoLogger.h"

using namespace QVXSDK;

CaptureTargets CaptureTargets::list()
{
    QvxList<Screen> screens;
    QvxList<Window> windows;
    if (Screen::getScreens(screens) != SUCCESS) UI_LOG(Error) << "Cannot list the screens";
    if (Window::getWindows(windows) != SUCCESS) UI_LOG(Error) << "Cannot list the windows";
    return {{screens.begin(), screens.end()}, {windows.begin(), windows.end()}};
}

QString CaptureTargets::descriptor(const Screen& screen)
{
    const QString name = screen.mName.isEmpty() ? QStringLiteral("None") : toQString(screen.mName);
    return name + QStringLiteral("_%1_%2_%3")
                      .arg(screen.mIndex)
                      .arg(screen.mResolution.mWidth)
                      .arg(screen.mResolution.mHeight);
}

CaptureTargets::Screen CaptureTargets::findScreen(const QString& storedDescriptor) const
{
    for (const Screen& screen : screens)
        if (descriptor(screen) == storedDescriptor) return screen;
    const QString storedName = storedDescriptor.section('_', 0, -4);
    for (const Screen& screen : screens)
        if (!storedName.isEmpty() && toQString(screen.mName) == storedName) return screen;
    return {};
}

CaptureTargets::Window CaptureTargets::findWindow(const QString& handle, const QString& title,
                                                  const QString& process) const
{
    for (const Window& window : windows) {
        const bool sameProgram = !process.isEmpty() && toQString(window.mProcessName) == process;
        if (!window.mTitle.isEmpty() && QString::number(window.mHandle) == handle &&
            (sameProgram || toQString(window.mTitle) == title))
            return window;
    }
    for (const Window& window : windows)
        if (!title.isEmpty() && toQString(window.mTitle) == title) return window;
    return {};
}
