// Fills the canvas with an upright picture, such as that of a turned camera: by cropping it, with a blurred
// copy behind it, or with a copy on each side. Each mode has a stored layout of its own. It keeps no state.
#pragma once
#include "Doldraven/Manager/Camera/CameraSources.h"

class FillModes {
public:
    explicit FillModes(CameraSources& cameras)
        : m_cameras(cameras), m_sources(cameras.videoSources()), m_layout(m_sources.layout())
    {
    }

    // Each accepts the id of the camera or of one of its copies.
    bool cropAndFill(const QString& id, int percent, QRect rect);
    bool blurFill(const QString& id);
    bool placeBlur(const QString& id, int percent, int level, QRect rect, bool save);
    bool setBlurLevel(const QString& id, int level);
    bool copyFill(const QString& id);
    bool leave(const QString& id);

private:
    std::optional<SourceLayout::Overlay> enter(const QString& deviceId, FillMode mode);
    void switchMode(const QString& id, FillMode mode);
    bool addCopy(const QString& id, FillMode mode);
    bool place(const QString& id, QRect rect, QMargins crop, int flip, bool save = true);
    DeviceSettingController& settings(const QString& id) const { return m_sources.settings().video(id); }
    int sourceIdOf(const QString& id) const { return m_sources.records().value(id).nSourceId; }
    QSize sizeOf(const QString& id) const;
    QSize shownSizeOf(const QString& id) const;

    CameraSources& m_cameras;
    VideoSources& m_sources;
    SourceLayout& m_layout;
};
