// The native windows that one graph draws into: its thumbnail and any number of previews.
#pragma once
#include <QMap>
#include <memory>
#include <qwindowdefs.h>

class SdkGraph;

class PreviewWindows {
public:
    explicit PreviewWindows(std::shared_ptr<SdkGraph> graph);
    ~PreviewWindows();

    bool add(WId window); // true when the window already shows the graph
    bool remove(WId window);
    void setThumbnailEnabled(bool enabled);

private:
    std::shared_ptr<SdkGraph> m_graph;
    QMap<WId, int> m_previewIds;
};
