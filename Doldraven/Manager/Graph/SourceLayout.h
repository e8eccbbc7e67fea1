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

    // The overlay that a source starts with: its stored layout, or the next place for a new one.
    Overlay initialOverlay(const QString& deviceId, QSize size) const;
    // The overlay of a source that takes over the center and z-order of another.
    Overlay replacementOverlay(int oldSourceId, const QString& deviceId, QSize size) const;
    void store(const QString& deviceId, const Overlay& overlay) const;

    bool write(int sourceId, Overlay& overlay, QString deviceId, bool save);
    bool reload(const QString& deviceId, int sourceId);
    bool setHidden(const QString& deviceId, bool hidden);
    // Stores the place for a new source of this size, which is that of another one. Unless the user moves it,
    // the next one gets the whole area again, so that a correction leaves nothing smaller.
    void inheritPlace(const QString& oldId, const QString& newId, QRect current, QSize size) const;
    // Stores the source's own size. Its zoom window stays on the same part of the picture.
    void storeSize(const QString& deviceId, QSize size) const;
    // Fits a source whose own size changed into its place.
    void refit(const QString& deviceId, QSize oldSize, QSize newSize);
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
    // What a source was given, of which it fills `current`.
    QRect areaOf(const QString& deviceId, QRect current) const;
    bool isStored(const QString& deviceId, QRect rect) const;
    QRect onCanvas(const QString& deviceId, const QRectF& stored) const;
    Overlay storedAppearance(const QString& deviceId, QSize size) const;

    QVXSDK::Graph::QvxGraph& m_graph;
    const QSize m_canvas;
    const GraphSettings m_settings;
    const Records& m_records;
    // By source id. Asking the SDK would wait for its lock while a worker links or unlinks a camera.
    mutable QMap<int, Overlay> m_known;
};
