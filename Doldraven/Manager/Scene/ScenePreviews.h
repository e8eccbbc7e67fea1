// Which scene each preview widget shows. Callers state what they want; refresh() connects the widgets to the
// graphs that run at that moment, so the order of creating graphs and choosing scenes does not matter.
#pragma once
#include "Doldraven/Manager/CGraphManager.h"
#include <array>

class SceneRegistry;

class ScenePreviews {
public:
    enum Role { Main, MainVertical, Edited, Detached, RoleCount };

    // `scenes` must outlive this object.
    explicit ScenePreviews(const SceneRegistry& scenes) : m_scenes(scenes) {}

    QWidget* widget(Role role) const { return m_previews[role].widget; }
    void setWidget(Role role, QWidget* widget);   // null for none
    void show(Role role, const QString& graphId); // empty for none
    // Suspends every preview but the detached one, which is a window of its own.
    void setSuspended(bool suspended);
    void refresh();

private:
    struct Preview {
        QPointer<QWidget> widget;
        QString graphId;
        QPointer<CGraphManager> drawingGraph;
        WId window = 0;
    };

    void refresh(Role role);

    const SceneRegistry& m_scenes;
    std::array<Preview, RoleCount> m_previews;
    bool m_suspended = false;
};
