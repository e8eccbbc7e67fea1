// Electronic pan, tilt and zoom of the sources of one graph: the mixer shows a window of the source.
// It keeps no state of its own.
#pragma once
#include "Doldraven/Manager/Graph/VideoSources.h"

class SourceZoom {
public:
    explicit SourceZoom(VideoSources& sources) : m_sources(sources) {}

    bool position(int sourceId, int& zoom, QPointF& center) const;
    bool update(int sourceId, int zoom, QPointF move);
    bool restore(int sourceId);
    // Returns to the whole picture if the camera turns out to frame by itself.
    void yieldToAutoFraming(const QString& deviceId);

private:
    std::optional<GraphVideoSourceInfo> zoomable(int sourceId) const;
    bool show(const GraphVideoSourceInfo& record, SourceLayout::Overlay overlay, int zoom, QPointF center);

    VideoSources& m_sources;
};
