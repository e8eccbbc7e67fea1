// Edits the video sources of one scene, for the panels and remote control. It is a cheap value that holds
// only the graph id, so a dialog or a drag may keep it: once the scene or the source is gone, operations do
// nothing and return false.
//
//     const SceneEditor scene = SceneEditor::current();
//     for (const OrderedSourceInfo& source : scene.sources()) scene.setHidden(source.strDeviceId, true);
//
// Sources are named by device id, which survives a rebuild. Every change is stored, and announced through the
// scene manager's signals. GUI thread only.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include <QRect>
#include <QStringList>
#include <functional>
#include <optional>

class CGraphManager;
class DeviceSettingController;

class SceneEditor {
public:
    static constexpr int noZoom = 100; // percent

    SceneEditor() = default;
    explicit SceneEditor(const QString& graphId) : m_graphId(graphId) {}
    // The scene that is being edited now.
    static SceneEditor current();
    bool operator==(const SceneEditor&) const = default;

    static QRect rectOf(const OrderedSourceInfo& source);
    static bool isHidden(const OrderedSourceInfo& source) { return source.overlayInfo.mAlpha == 0; }
    // A fill mode's copy of a camera, which comes and goes with that mode.
    static bool isFillCopy(const OrderedSourceInfo& source)
    {
        return source.type == GRAPH_SOURCE_VIDEO_DEVICE && FillId::isCopy(source.strDeviceId);
    }

    const QString& graphId() const { return m_graphId; }
    CGraphManager* graph() const; // null when the scene is gone
    QSize canvasSize() const;
    QList<OrderedSourceInfo> sources() const; // back to front
    std::optional<OrderedSourceInfo> find(const QString& deviceId) const;
    std::optional<OrderedSourceInfo> selectedSource() const;
    DeviceSettingController& settings(const QString& deviceId) const;
    // The name that the user gave the source, else its own.
    QString nameOf(const OrderedSourceInfo& source) const;
    int zoomOf(const QString& deviceId) const;
    // `prefix` followed by the first counter from 0 that no source of the scene has.
    QString unusedDeviceId(const QString& prefix) const;

    // An empty or unknown id clears the selection. Only the edited scene has one.
    void select(const QString& deviceId) const;
    bool place(const QString& deviceId, const QRect& rect) const;
    // `move` pans the zoomed video, in canvas pixels.
    bool zoom(const QString& deviceId, int percent, QPoint move = {}) const;
    bool reorder(const QStringList& frontToBack) const;
    // A camera takes its fill copies along.
    bool setHidden(const QString& deviceId, bool hidden) const;
    // An empty name restores the source's own.
    bool rename(const QString& deviceId, const QString& name) const;
    // A camera takes the audio along that was added with it, unless the scene's twin still shows the camera.
    bool remove(const QString& deviceId) const;
    // Runs `update`, which replaces the source `oldId` by `newId` of `newSize`. The new source is fitted into
    // the old one's rectangle and takes over its name, visibility and selection.
    bool replace(const QString& oldId, const QString& newId, QSize newSize,
                 const std::function<bool(CGraphManager&)>& update) const;

private:
    QString m_graphId;
};
