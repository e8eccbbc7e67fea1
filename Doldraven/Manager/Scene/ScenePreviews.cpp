#include "Doldraven/Manager/Scene/ScenePreviews.h"
#include "Doldraven/Manager/Scene/SceneRegistry.h"

void ScenePreviews::setWidget(Role role, QWidget* widget)
{
    m_previews[role].widget = widget;
    refresh(role);
}

void ScenePreviews::show(Role role, const QString& graphId)
{
    m_previews[role].graphId = graphId;
    refresh(role);
}

void ScenePreviews::setSuspended(bool suspended)
{
    m_suspended = suspended;
    refresh();
}

void ScenePreviews::refresh()
{
    for (int role = 0; role < RoleCount; ++role) refresh(Role(role));
}

void ScenePreviews::refresh(Role role)
{
    Preview& preview = m_previews[role];
    const bool wanted = preview.widget && (!m_suspended || role == Detached);
    CGraphManager* const graph = wanted ? m_scenes.find(preview.graphId) : nullptr;
    const WId window = graph ? preview.widget->winId() : 0;

    if (preview.drawingGraph && (preview.drawingGraph != graph || preview.window != window))
        preview.drawingGraph->removePreview(preview.window);
    const bool hadVideo = preview.window != 0;
    const bool hasVideo = graph && graph->addPreview(window);
    preview.drawingGraph = hasVideo ? graph : nullptr;
    preview.window = hasVideo ? window : 0;
    // Repainting between two scenes would flash; it is only needed to clear the last frame.
    if (hadVideo && !hasVideo && preview.widget) preview.widget->update();
}
