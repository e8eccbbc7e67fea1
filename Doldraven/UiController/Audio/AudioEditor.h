// Edits one audio source, for the rows and dialogs. It is a cheap value that holds only ids, so it may be
// kept: once the graph or the source is gone, operations do nothing and return false. GUI thread only.
#pragma once
#include "Doldraven/Manager/Device/DeviceRecords.h"
#include "Doldraven/Manager/GraphTypes.h"
#include <optional>

class CGraphManager;
class DeviceSettingController;

struct AudioChoice {
    QString deviceId;
    QString name;
};

struct AudioEditor {
    QString graphId; // the default audio graph or a landscape scene
    QString deviceId;
    bool operator==(const AudioEditor&) const = default;

    // The sources of a graph in the order of their rows.
    static QList<AudioEditor> sourcesOf(const QString& graphId);
    // The attached devices of a kind that neither this graph nor the default audio graph captures.
    static QList<AudioChoice> unusedDevices(const QString& graphId, GRAPH_SOURCE_TYPE type,
                                            const QString& replacedId = {});
    static QString decibelText(int percent); // "-9 dB"

    CGraphManager* graph() const;
    std::optional<GraphAudioSourceInfo> record() const;
    const DeviceSettingController& settings() const;
    bool isDefault() const { return graphId == GraphId::DefaultAudio; }
    bool isSpeaker() const;
    // The name that the user gave the source, else its own.
    QString name() const;

    void select() const;
    bool setLevel(int percent) const;
    bool setMute(bool mute) const;
    bool setMonitor(bool monitor) const;
    bool rename(const QString& name) const;
    bool move(int steps) const; // among the sources of its graph
    bool remove() const;
};
