// The source that takes the effects of a camera.
//
// A camera that several scenes show is opened by one source, and the others copy its output. Effects are
// applied to that one source and stored with it, so every scene shows them, whichever source was selected.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include <QMap>
#include <optional>

struct EffectTarget {
    struct Scene {
        QString graphId;
        QMap<QString, GraphVideoSourceInfo> sources; // by device id
    };

    // Returns nothing for a source that is no camera, and for a copy whose camera is being handed over.
    // `scenes` are searched in their order.
    static std::optional<EffectTarget> find(const QList<Scene>& scenes, const QString& graphId,
                                            const QString& deviceId);
    // Among the scenes that exist now.
    static std::optional<EffectTarget> find(const QString& graphId, const QString& deviceId);

    bool operator==(const EffectTarget&) const = default;

    QString graphId;
    QString deviceId;
    int sourceId = -1;   // -1 while the device is not open
    bool failed = false; // the device is missing or in use elsewhere
    QSize size;          // of the captured frames
};
