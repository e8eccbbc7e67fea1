#include "Doldraven/Manager/Virtual/MicrophoneMix.h"
#include "Doldraven/Manager/Graph/SdkGraph.h"
#include "Doldraven/Manager/Scene/ProgramOutput.h"
#include "ui/AutoLogger.h"

using namespace QVXSDK;

namespace {

void connectIfRunning(GraphLink& input, const CGraphManager* source)
{
    if (source && source->isGraphRunning())
        input.link(source->sdkGraph(), true);
    else
        input.unlink();
}

} // namespace

std::unique_ptr<MicrophoneMix> MicrophoneMix::create(const std::string& deviceId)
{
    QvxResult result = SUCCESS;
    const auto graph = SdkGraph::create(graphFeature({.channels = 2}), result);
    if (!graph) {
        UI_LOG(Error) << "Cannot create the virtual microphone's graph, result =" << result;
        return nullptr;
    }
    graph->post([deviceId](Graph::QvxGraph& api) {
        int sinkId = -1;
        QvxResult result = api.addVirtualAudioSink(deviceId.c_str(), sinkId);
        if (result == SUCCESS) result = api.runGraph();
        if (result != SUCCESS) UI_LOG(Error) << "Cannot feed the virtual microphone, result =" << result;
    });
    return std::unique_ptr<MicrophoneMix>(new MicrophoneMix(graph));
}

MicrophoneMix::MicrophoneMix(const std::shared_ptr<SdkGraph>& graph)
    : m_scene(graph, GraphLink::Audio), m_defaultAudio(graph, GraphLink::Audio)
{
}

void MicrophoneMix::follow(const ProgramOutput& program)
{
    connectIfRunning(m_defaultAudio, program.defaultAudio());
    connectIfRunning(m_scene, program.scene());
}
