// Shows one camera by itself, with its effects, in a window. The SDK's calls run on the graph's worker.
//
// A camera has only one such preview at a time, so stop() the old one before another window shows the camera.
#pragma once
#include <functional>
#include <memory>
#include <qvxsdk/Graph/Mixer/QvxMixerParam.h>

class SdkGraph;
class VideoSurface;

class SourcePreview {
public:
    using Flip = QVXSDK::Graph::QvxFlipMethod;

    // The surface must outlive the preview and the last call of stop().
    explicit SourcePreview(VideoSurface& surface) : m_surface(surface) {}
    ~SourcePreview() { stop(); }

    // Replaces what is shown. Does nothing if that is this source already.
    void show(const std::shared_ptr<SdkGraph>& graph, int sourceId, Flip flip);
    // `done` is called when the SDK has let go of the window.
    void stop(const std::function<void()>& done = {});

private:
    VideoSurface& m_surface;
    std::weak_ptr<SdkGraph> m_graph;
    int m_sourceId = -1;
    Flip m_flip = {};
};
