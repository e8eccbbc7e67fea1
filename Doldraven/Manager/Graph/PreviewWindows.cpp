#include "Doldraven/Manager/Graph/PreviewWindows.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "ui/AutoLogger.h"

using namespace QVXSDK;

PreviewWindows::PreviewWindows(std::shared_ptr<SdkGraph> graph) : m_graph(std::move(graph)) {}

// The graph may run on for a while, but its windows are about to be deleted or to show another graph.
PreviewWindows::~PreviewWindows()
{
    setThumbnailEnabled(false);
    for (const WId window : m_previewIds.keys()) remove(window);
}

bool PreviewWindows::add(WId window)
{
    if (m_previewIds.contains(window)) return true;
    int previewId = -1;
    if (const QvxResult result = m_graph->api().addPreview(window, previewId); result != SUCCESS) {
        UI_LOG(Error) << "addPreview fail, result =" << result;
        return false;
    }
    m_previewIds.insert(window, previewId);
    return true;
}

// Closing a preview takes several frame times, which a scene switch must not wait for.
bool PreviewWindows::remove(WId window)
{
    if (!m_previewIds.contains(window)) return false;
    m_graph->post([previewId = m_previewIds.take(window)](Graph::QvxGraph& api) {
        if (const QvxResult result = api.removePreview(previewId); result != SUCCESS)
            UI_LOG(Error) << "removePreview fail, result =" << result;
    });
    return true;
}

void PreviewWindows::setThumbnailEnabled(bool enabled)
{
    Graph::QvxGraph& api = m_graph->api();
    if (!api.getGraphFeature().mVideo.mValue.mPreview.mEnabled) return;
    if (const QvxResult result = enabled ? api.startPreview() : api.stopPreview(); result != SUCCESS)
        UI_LOG(Error) << "Cannot switch the thumbnail, result =" << result;
}
