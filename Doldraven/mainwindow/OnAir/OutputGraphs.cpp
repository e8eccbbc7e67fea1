#include "Doldraven/mainwindow/OnAir/OutputGraphs.h"
#include "Doldraven/Manager/CSceneManager.h"
#include "Doldraven/Manager/Output/GraphOutputs.h"

namespace OutputGraphs {

QList<CGraphManager*> all()
{
    const CSceneManager* scenes = CSceneManager::singleton();
    QList<CGraphManager*> graphs{scenes->getOutputGraph(), scenes->getOutputGraphVertical()};
    graphs.removeAll(nullptr);
    return graphs;
}

QList<CGraphManager*> runForRecording()
{
    CSceneManager* scenes = CSceneManager::singleton();
    QList<CGraphManager*> graphs{scenes->runOutputGraph(false)};
    if (scenes->getOutputGraphVertical() && scenes->getIsRecordVertical())
        graphs.append(scenes->runOutputGraph(true));
    return graphs.contains(nullptr) ? QList<CGraphManager*>() : graphs;
}

void releaseIdle()
{
    for (CGraphManager* graph : all())
        if (graph->hasGraph() && graph->outputs().isIdle()) graph->deleteGraph();
}

bool isPortraitTwin(const CGraphManager* graph)
{
    return graph == CSceneManager::singleton()->getOutputGraphVertical();
}

} // namespace OutputGraphs
