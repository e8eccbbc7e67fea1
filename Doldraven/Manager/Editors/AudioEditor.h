// Edits one audio source, for the panels, the dialogs and remote control. It is a cheap value that holds only
// ids, so it may be kept: once the graph or the source is gone, operations do nothing and return false.
//
//     for (const AudioEditor& source : AudioEditor::sourcesOf(graphId)) source.setMute(true);
//
// Every change is stored, and announced through the scene manager's signals. GUI thread only. The rules
// behind it are in AudioRules.
#pragma once
#include "Doldraven/Manager/Audio/AudioRules.h"
#include "Doldraven/Manager/GraphTypes.h"

class CGraphManager;
class DeviceSettingController;

struct AudioEditor {
    QString graphId; // the default audio graph or a landscape scene
    QString deviceId;
    bool operator==(const AudioEditor&) const = default;

    // The sources of a graph in the order of their rows.
    static QList<AudioEditor> sourcesOf(const QString& graphId);
    // Those of all graphs that capture a device.
    static QList<AudioEditor> sourcesWith(const QString& deviceId);
    // The attached devices of a kind that neither this graph nor the default audio graph captures.
    static QList<AudioRules::Choice> unusedDevices(const QString& graphId, GRAPH_SOURCE_TYPE type,
                                                   const QString& replacedId = {});
    // True for a device that is not attached, and for the audio of a card that is recording with VRR.
    static bool isVrrOnForAudioDevice(const QString& deviceId);

    CGraphManager* graph() const;
    std::optional<GraphAudioSourceInfo> record() const;
    const DeviceSettingController& settings() const;
    bool isDefault() const { return graphId == GraphId::DefaultAudio; }
    bool isSpeaker() const;
    // Whether viewers hear the device through another source already. This one is silent then.
    bool isDouble() const;
    // False while the default output is heard in the place of its speaker, or the other way round.
    bool canBeMuted() const;
    // The name that the user gave the source, else its own.
    QString name() const;
    // The default output already plays what is captured from it.
    bool canBeMonitored() const;
    // The sources that would be in the mix twice if this one captured that device. A device of the default
    // audio graph is in every scene.
    QList<AudioEditor> duplicatesWith(const QString& newDeviceId) const;

    bool add(GRAPH_SOURCE_TYPE type) const;
    void select() const; // does nothing for a scene that is not the edited one
    bool setLevel(int percent) const;
    bool setMute(bool mute) const;
    bool setMonitor(bool monitor) const;
    bool rename(const QString& name) const;
    bool move(int steps) const; // among the sources of its graph
    bool remove() const;
};
