// The native windows that one graph draws into: its thumbnail and any number of previews.
#pragma once
#include <QMap>
#include <memory>
#include <qwindowdefs.h>

class SdkGraph;

class GraphPreviews {
public:
    explicit GraphPreviews(std::shared_ptr<SdkGraph> graph);
    ~GraphPreviews();

    bool add(WId window); // true when the window already shows the graph
    bool remove(WId window);
    void setThumbnailEnabled(bool enabled);

private:
    std::shared_ptr<SdkGraph> m_graph;
    QMap<WId, int> m_previewIds;
};
