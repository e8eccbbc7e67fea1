#include "Doldraven/Manager/Graph/SourceRequest.h"
#include "Doldraven/Manager/Graph/GraphFormat.h"
#include "Doldraven/Manager/Graph/TextStyle.h"
#include "Doldraven/Manager/SdkText.h"
#include "Doldraven/Util/Settings/DeviceSettingController.h"
#include "platform/screen/screen.h"
#include "ui/Background.h"
#include "ui/Desktop.h"
#include <QFileInfo>
#include <QImageReader>
#include <QUuid>

using namespace QVXSDK::Source;

namespace {

constexpr float MaxScreenFps = 144;

using ListTargets = std::function<CaptureTargets()>;

// On a Wayland desktop only the source's own share will do: another one may have the same name.
CaptureTargets::Screen findScreen(const DeviceSettingController& settings, const ListTargets& list)
{
    if (Desktop::isWayland())
        return ScreenShares::screenOf(ScreenShares::singleton()->get(ScreenShares::idOf(settings)));
    return list().findScreen(settings.getMonitorName(), settings.getMonitorConnector());
}

CaptureTargets::Window findWindow(const DeviceSettingController& settings, const ListTargets& list)
{
    if (Desktop::isWayland())
        return ScreenShares::windowOf(ScreenShares::singleton()->get(ScreenShares::idOf(settings)));
    return list().windows.find({settings.getDevicePath().toULongLong(), settings.getWindowProcessId(),
                                settings.getWindowProcess(), settings.getWindowName()});
}

} // namespace

SourceRequest SourceRequest::screen(const QString& name, const CaptureTargets::Screen& screen,
                                    bool hideCursor, bool forceSdr, float fps)
{
    const auto property = std::make_shared<QvxScreenSourceProperty>();
    property->mScreen = screen;
    property->mFrameRate = toFrameRate(std::min(fps, MaxScreenFps));
    property->mShowCursor = !hideCursor;
    const QSize size(screen.mResolution.mWidth, screen.mResolution.mHeight);
    const ScreenShares::Share share = ScreenShares::singleton()->find(screen);
    const auto store = [=](DeviceSettingController& settings) {
        if (share) ScreenShares::singleton()->store(share, settings);
        settings.setHideCursor(hideCursor);
        settings.setForceSdr(forceSdr);
        if (screen.mName.isEmpty() && size.isEmpty()) return; // keep what identifies the missing screen
        settings.setMonitorName(CaptureTargets::descriptor(screen));
        settings.setDevicePath(CaptureTargets::descriptor(screen));
        // A stored connector stays while the other monitor of that model is unplugged.
        const QString connector = CaptureTargets::listScreens().distinguishingConnector(screen);
        if (!connector.isEmpty()) settings.setMonitorConnector(connector);
    };
    return {GRAPH_SOURCE_MONITOR, name, size, screen.mIndex >= 0 ? property : nullptr, store, share};
}

SourceRequest SourceRequest::window(const QString& name, const CaptureTargets::Window& window, float fps)
{
    const auto property = std::make_shared<QvxWindowSourceProperty>();
    property->mWindow = window;
    property->mFrameRate = toFrameRate(fps);
    const ScreenShares::Share share = ScreenShares::singleton()->find(window);
    const auto store = [=](DeviceSettingController& settings) {
        if (share) ScreenShares::singleton()->store(share, settings);
        if (window.mTitle.isEmpty()) return; // keep what identifies the missing window
        settings.setWindowName(toQString(window.mTitle));
        settings.setWindowProcess(toQString(window.mProcessName));
        const auto lives = vc::screen::windowLives();
        const auto shown = vc::screen::findOpen(lives, window.mHandle);
        settings.setWindowProcessId(shown == lives.end() ? 0 : shown->first.second);
        settings.setDevicePath(QString::number(window.mHandle));
    };
    const bool exists = window.mHandle != CaptureTargets::Window().mHandle;
    return {GRAPH_SOURCE_WINDOW,         name,  {window.mWidth, window.mHeight},
            exists ? property : nullptr, store, share};
}

SourceRequest SourceRequest::image(const QString& name, const QString& path)
{
    const std::optional<QSize> size = Background::soon([path] { return pictureSize(path); });
    SourceRequest request = image(name, path, size.value_or(QSize()));
    request.isSlow = !size;
    return request;
}

SourceRequest SourceRequest::image(const QString& name, const QString& path, QSize size)
{
    const auto property = std::make_shared<QvxImageSourceProperty>();
    property->mPath = toQvxWString(path);
    const bool isShowable = !size.isEmpty() && std::max(size.width(), size.height()) < pictureLimit;
    return {GRAPH_SOURCE_IMAGE, name, size, isShowable ? property : nullptr,
            [path](DeviceSettingController& settings) { settings.setDevicePath(path); }};
}

SourceRequest SourceRequest::text(const QString& name, DeviceSettingController& settings, QSize canvas)
{
    TextStyle style = TextStyle::load(settings);
    // The size is in pixels of the canvas that the text was last shown on. The shorter side tells the scale,
    // so a text looks the same again after canvases of other shapes.
    const auto scale = [](QSize size) { return double(std::min(size.width(), size.height())); };
    const QSize last = settings.getLastResolution();
    if (!last.isEmpty() && !canvas.isEmpty())
        style.size = std::max(1, qRound(style.size * scale(canvas) / scale(last)));
    const auto property = std::make_shared<QvxTextSourceProperty>();
    property->mParam = style.toParam(canvas);
    return {GRAPH_SOURCE_TEXT, name, canvas, property,
            [size = style.size](DeviceSettingController& settings) {
                settings.setTextSourceSize(size);
                if (settings.getDevicePath().isEmpty())
                    settings.setDevicePath(QUuid::createUuid().toString());
            }};
}

std::optional<SourceRequest> SourceRequest::stored(DeviceSettingController& settings,
                                                   const ListTargets& listTargets, QSize canvas, float fps)
{
    const QString name = settings.getDeviceName();
    // Without a default, so that the compiler finds a kind that would be missing after a restart.
    switch (GRAPH_SOURCE_TYPE(settings.getSceneChildType())) {
    case GRAPH_SOURCE_MONITOR:
        return screen(name, findScreen(settings, listTargets), settings.getHideCursor(),
                      settings.getForceSdr(), fps);
    case GRAPH_SOURCE_WINDOW:
        return window(name, findWindow(settings, listTargets), fps);
    case GRAPH_SOURCE_IMAGE:
        return image(name, settings.getDevicePath());
    case GRAPH_SOURCE_TEXT:
        return text(name, settings, canvas);
    case GRAPH_SOURCE_VIDEO_DEVICE: // CameraSources and AudioSources restore these
    case GRAPH_SOURCE_AUDIO_DEVICE:
    case GRAPH_SOURCE_DESKTOP_AUDIO:
        break;
    }
    return std::nullopt;
}

QSize SourceRequest::pictureSize(const QString& path)
{
    static const QByteArrayList sdkFormats{"png", "jpeg", "bmp"};
    if (!QFileInfo(path).isFile()) return {};
    QImageReader reader(path);
    reader.setDecideFormatFromContent(true);
    if (!reader.canRead() || !sdkFormats.contains(reader.format())) return {};
    const bool isTurned = reader.transformation() & QImageIOHandler::TransformationRotate90;
    return isTurned ? reader.size().transposed() : reader.size();
}
