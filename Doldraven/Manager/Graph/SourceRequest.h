// Holds what differs between the kinds of video source: the SDK property and the settings to store.
// VideoSources does the rest in the same way for all of them.
#pragma once
#include "Doldraven/Manager/Graph/ScreenShares.h"
#include "Doldraven/Manager/GraphTypes.h"
#include <functional>
#include <memory>
#include <optional>
#include <qvxsdk/Source/QvxSourceProperty.h>

class DeviceSettingController;

struct SourceRequest {
    GRAPH_SOURCE_TYPE type;
    QString name;
    QSize size; // the source's own size; empty when unknown
    // Null when the screen, window or file is missing.
    std::shared_ptr<QVXSDK::Source::QvxSourceProperty> property;
    std::function<void(DeviceSettingController&)> store;
    ScreenShares::Share share = nullptr; // of a screen or window on a Wayland desktop
    bool isSlow = false;                 // the drive with the file has not answered yet; `property` is null

    static SourceRequest screen(const QString& name, const CaptureTargets::Screen& screen, bool hideCursor,
                                bool forceSdr, float fps);
    static SourceRequest window(const QString& name, const CaptureTargets::Window& window, float fps);
    static SourceRequest image(const QString& name, const QString& path);
    static SourceRequest image(const QString& name, const QString& path, QSize size); // of pictureSize()
    static SourceRequest text(const QString& name, DeviceSettingController& settings, QSize canvas);

    // The request that recreates a stored source; nothing for a type that is not listed above. `listTargets`
    // is only called for a screen or window.
    static std::optional<SourceRequest> stored(DeviceSettingController& settings,
                                               const std::function<CaptureTargets()>& listTargets,
                                               QSize canvas, float fps);

    static constexpr int pictureLimit = 16384; // the SDK shows only pictures whose sides are below
    // How large a picture file would be shown; empty for other files. Reads the header only, and blocks
    // as long as the drive does: see Background.h.
    static QSize pictureSize(const QString& path);
};
