#include "Doldraven/UiController/VideoEffects/SourcePreview.h"
#include "Doldraven/Manager/Camera/Camera.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "ui/AutoLogger.h"
#include "ui/VideoSurface.h"
#include <qvxsdk/Source/Controller/QvxSourceController.h>

using namespace QVXSDK;

void SourcePreview::show(const std::shared_ptr<SdkGraph>& graph, int sourceId, Flip flip)
{
    if (m_graph.lock() == graph && m_sourceId == sourceId && m_flip == flip) return;
    stop();
    m_graph = graph;
    m_sourceId = sourceId;
    m_flip = flip;
    m_surface.setProperty("flip", flip); // for plug-ins; see IPluginInterface::slotUpdateEditPreviewWidget()
    graph->post([sourceId, flip, window = m_surface.handle()](Graph::QvxGraph& api) {
        const auto* const camera = Camera::controller(api, sourceId);
        const QvxResult result = camera ? camera->showPreview(window, flip) : UNKNOWN_SOURCE_ID;
        if (result != SUCCESS) UI_LOG(Error) << "showPreview fail, result =" << result;
    });
}

void SourcePreview::stop(const std::function<void()>& done)
{
    const auto finish = [surface = &m_surface, done](QvxResult) {
        surface->clear();
        if (done) done();
    };
    const std::shared_ptr<SdkGraph> graph = m_graph.lock();
    m_graph.reset();
    if (!graph) return finish(SUCCESS);
    graph->post(
        [sourceId = m_sourceId](Graph::QvxGraph& api) {
            const auto* const camera = Camera::controller(api, sourceId);
            return camera ? camera->stopPreview() : SUCCESS;
        },
        &m_surface, finish);
}
