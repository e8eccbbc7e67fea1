// Position, stacking order, crop and visibility of the video sources of one graph. The SDK graph holds the
// current overlays; this class applies the placement rules to them and keeps the stored layout in step.
#pragma once
#include "Doldraven/Manager/Graph/GraphSettings.h"
#include "Doldraven/Manager/Graph/OverlayRules.h"
#include "Doldraven/Manager/GraphTypes.h"
#include <QMap>
#include <qvxsdk/Graph/QvxGraph.h>

class SourceLayout {
public:
    using Overlay = QVXSDK::Graph::Mixer::QvxVideoOverlayInfo;
    using Records = QMap<QString, GraphVideoSourceInfo>;

    // `graph` and `records` must outlive this object.
    SourceLayout(QVXSDK::Graph::QvxGraph& graph, QSize canvas, GraphSettings settings,
                 const Records& records);

    QSize canvas() const { return m_canvas; }
    QString deviceIdOf(int sourceId) const;
    QList<OrderedSourceInfo> ordered() const; // back to front

    // The stored layout of a source, or the next place for a new one.
    Overlay stored(const QString& deviceId, QSize size) const;
    // The overlay that a source starts with: the same, large enough to be seen and dragged.
    Overlay initialOverlay(const QString& deviceId, QSize size) const;
    // The overlay of a source that takes over the center and z-order of another.
    Overlay replacementOverlay(int oldSourceId, const QString& deviceId, QSize size) const;
    void store(const QString& deviceId, const Overlay& overlay) const;
    void forget(const QString& deviceId); // with all other settings of the source

    bool write(int sourceId, Overlay& overlay, QString deviceId, bool save);
    bool reload(const QString& deviceId, int sourceId);
    bool setHidden(const QString& deviceId, bool hidden);
    // Adapts the stored layout to a source whose own size has changed, and stores that size. A window keeps
    // its scale; a camera or screen keeps its height and is not distorted. The same part of it stays in view.
    void resize(const QString& deviceId, QSize before, QSize now);
    bool reorder(const OverlayRules::Moves& moves, bool save);
    bool arrangeCompanions(int mainSourceId, int firstId, int secondId, bool save);

    std::optional<Overlay> read(int sourceId) const;
    bool apply(int sourceId, Overlay overlay); // neither clamps nor stores
    std::optional<QRect> storedRect(const QString& deviceId) const;

    static QRect rectOf(const Overlay& overlay);
    static void setRect(Overlay& overlay, QRect rect);
    static void setCrop(Overlay& overlay, QMargins crop);
    // For the placeholder image in place of the source, whose shape and crop do not suit it.
    static void cropPlaceholder(Overlay& overlay);

private:
    QRect resized(const QString& deviceId, QRect rect, QSize before, QSize now) const;
    Overlay storedAppearance(const QString& deviceId, QSize size) const;

    QVXSDK::Graph::QvxGraph& m_graph;
    const QSize m_canvas;
    const GraphSettings m_settings;
    const Records& m_records;
    // By source id. Asking the SDK would wait for its lock while a worker links or unlinks a camera.
    mutable QMap<int, Overlay> m_known;
};
