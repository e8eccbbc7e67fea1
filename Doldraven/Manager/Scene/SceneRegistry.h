// Owns the graph managers of the scenes and their portrait twins, assigns the ten scene names and keeps the
// order of the scenes, also in the settings.
// In dual-stream mode it adds, creates and runs each twin together with its landscape scene.
#pragma once
#include "Doldraven/Manager/CGraphManager.h"
#include <array>
#include <map>

bool isDualStreamMode(); // of the current profile

class SceneRegistry : public QObject {
    Q_OBJECT

public:
    static constexpr int SlotCount = 10;

    bool add(const QString& graphId);
    void remove(const QString& graphId); // a scene takes its twin along
    void clear();
    // Removes the cameras of a scene that is being deleted, so that copies in other scenes inherit from them.
    void handOverCameras(const QString& graphId);

    CGraphManager* find(const QString& graphId) const;
    CGraphManager* twinOf(const QString& graphId) const;
    QList<CGraphManager*> all() const; // scenes in their order, then twins

    // A scene that is added goes to the end, unless it has been listed by setOrder(), as a load does.
    const QStringList& order() const { return m_order; }
    void setOrder(const QStringList& sceneIds);

    QString nameOf(const QString& graphId) const;
    QString graphIdOf(const QString& sceneName) const;

signals:
    void added(CGraphManager* graph);
    void orderChanged(); // also when a scene was added or removed

private:
    void erase(const QString& graphId);
    void assignSlot(const QString& graphId, const QString& profile);
    void createTwin(const CGraphManager& scene, const GraphFormat& format);
    void followWithTwin(CGraphManager& scene, GRAPH_STATE state);

    std::map<QString, std::unique_ptr<CGraphManager>> m_graphs;
    QStringList m_order;                    // landscape ids
    std::array<QString, SlotCount> m_slots; // graph ids; empty when free
};
