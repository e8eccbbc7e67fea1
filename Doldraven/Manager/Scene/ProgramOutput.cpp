#include "Doldraven/Manager/Scene/ProgramOutput.h"
#include "Doldraven/Manager/Scene/SceneRegistry.h"
#include "Doldraven/Util/Settings/GlobalSettingController.h"

namespace {

// Linking such a scene would run its mixer, which would wake up a hundred times a second to mix silence.
bool hasNothingToContribute(const CGraphManager& scene)
{
    const auto* const global = GlobalSettingController::getInstance();
    return global->getIsVoiceMode(global->getCurrentProfile()) && scene.audioSources().isEmpty();
}

} // namespace

bool ProgramOutput::start(const Format& format)
{
    if (isStarted()) return false;
    m_format = format;
    m_output = makeOutput(GraphId::Output);
    if (isDualStreamMode()) m_outputVertical = makeOutput(GraphId::OutputVertical);
    return true;
}

void ProgramOutput::stop()
{
    m_sceneId.clear();
    m_outputVertical.reset();
    m_output.reset();
    m_format = {.channels = m_format.channels};
}

std::unique_ptr<CGraphManager> ProgramOutput::makeOutput(const QString& graphId)
{
    auto output = std::make_unique<CGraphManager>(graphId, QString());
    // Routing at creation lets the graph start with the microphone connected.
    connect(output.get(), &CGraphManager::graphCreated, this, &ProgramOutput::routeDefaultAudio);
    connect(output.get(), &CGraphManager::graphStateChange, this, &ProgramOutput::routeDefaultAudio);
    return output;
}

void ProgramOutput::setScene(const QString& sceneId)
{
    m_sceneId = sceneId;
    relink();
    emit routingChanged();
}

CGraphManager* ProgramOutput::runOutput(bool vertical)
{
    CGraphManager* const graph = output(vertical);
    if (!graph || graph->isGraphRunning()) return graph;
    const QSize size = vertical ? portrait(m_format.size) : m_format.size;
    if (!graph->createGraph(nullptr, size.width(), size.height(), m_format.fps, m_format.hdr,
                            m_format.channels, -1))
        return nullptr;
    if (relink(vertical) && graph->runGraph(false) == 0) return graph;
    graph->deleteGraph();
    return nullptr;
}

bool ProgramOutput::relink()
{
    const bool landscape = relink(false);
    return relink(true) || landscape;
}

bool ProgramOutput::relink(bool vertical)
{
    CGraphManager* const graph = output(vertical);
    if (!graph) return false;
    CGraphManager* const source = sourceOf(vertical);
    const bool needless = source && hasNothingToContribute(*source);
    if (needless) {
        connect(source, &CGraphManager::audioSourceAdd, this, qOverload<>(&ProgramOutput::relink),
                Qt::UniqueConnection);
    } else if (graph->addGraphSourceToGraph(source)) {
        return true;
    }
    graph->removeGraphSourceFromGraph();
    return needless;
}

CGraphManager* ProgramOutput::sourceOf(bool vertical) const
{
    return vertical ? m_scenes.twinOf(m_sceneId) : m_scenes.find(m_sceneId);
}

void ProgramOutput::setDefaultAudio(std::unique_ptr<CGraphManager> graph)
{
    m_defaultAudio = std::move(graph);
    routeDefaultAudio();
}

void ProgramOutput::routeDefaultAudio()
{
    for (CGraphManager* graph : {output(false), output(true)})
        if (graph && !graph->addDefaultAudioGraphSourceToGraph(defaultAudio()))
            graph->removeDefaultAudioGraphSourceFromGraph();
    emit routingChanged();
}
