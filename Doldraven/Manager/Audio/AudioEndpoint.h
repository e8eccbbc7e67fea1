// One audio device and the sources that capture it, in any number of graphs. GUI thread only.
//
// A Dolby card is opened by one graph only, with the original source; the sources of the other graphs are
// copies, which read from the original and share its level, mute and monitor setting. When the original
// goes, its copies inherit its effects, and the first of them opens the card.
//
// What the default audio graph captures is in every scene, so a scene's own source of that device is silent.
// Another mode can have made it the main microphone, or it stands in for a missing one. The same holds for a
// speaker that has become the default output, which has an endpoint of its own.
//
// Mute belongs to one source. A scene that has a device muted also silences that of the default audio graph
// while it is on air.
#pragma once
#include <QList>
#include <QString>

class AudioSource;
class InheritedSettings;

class AudioEndpoint {
public:
    // Creates it on first use; it lives as long as the process.
    static AudioEndpoint& of(const QString& deviceId);

    void join(AudioSource& source) { m_sources.append(&source); }
    void leave(AudioSource& source) { m_sources.removeOne(&source); }

    // The source of another graph that is no copy, or null.
    AudioSource* originalFor(const AudioSource& reader) const;
    // All sources of the device if one is a copy, else only `source`.
    QList<AudioSource*> sharersOf(AudioSource& source) const;

    // Queued, so that graphs that are deleted together do not pass the device on to each other.
    void reopenCopies(AudioSource& original) const;
    // The source is about to go. Does nothing for a copy.
    void bequeath(AudioSource& source) const;
    // Gives a graph's source, which is being opened, what it inherits from one of another device. A copy
    // keeps what it shares: another scene may be on air with it.
    void inherit(const QString& graphId, const InheritedSettings& inherited) const;

    // Whether viewers of a graph's own source hear the device already.
    bool isDoubleIn(const QString& graphId) const;
    void setMute(AudioSource& source, bool mute) const;
    // Mutes this device's sources that are silent because of `source`. Call it before a muted one goes, or
    // they would go live.
    void muteCovered(const AudioSource& source) const;
    // Whether the source is muted, or the scene on air has the device muted.
    bool isMuted(const AudioSource& source) const;
    void applyVolumes() const; // those of all capturers
    // For all endpoints. Call it whenever another scene goes on air.
    static void setSceneOnAir(const QString& graphId);

    // Whether viewers can hear the device together with what this graph mixes.
    bool isHeardWith(const QString& graphId) const;

private:
    explicit AudioEndpoint(const QString& deviceId) : m_deviceId(deviceId) {}
    // That of the default output for the speaker that it is now, and the other way round; else null.
    const AudioEndpoint* twin() const;
    QList<AudioSource*> capturers() const; // the sources of this endpoint and its twin
    // Whether `source` is heard in the place of this device's own source in a graph.
    bool isCoveredBy(const AudioSource& source, const QString& graphId) const;

    const QString m_deviceId;
    QList<AudioSource*> m_sources; // in order of joining
};
