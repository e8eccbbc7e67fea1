// Devices that leave the bus and return, above all because their 4K144 mode was switched, and what waits for
// them. GUI thread only.
#pragma once
#include <QMap>

class RelinkState {
public:
    // No mode is switched before that.
    void setScenesLoaded() { m_scenesLoaded = true; }
    bool areScenesLoaded() const { return m_scenesLoaded; }

    // The video device should be back soon, under the same id.
    void expect(const QString& id, const QString& name);
    bool isExpected(const QString& id) const { return m_devices.value(id).isExpected; }
    // Device id to name; each is returned once.
    QMap<QString, QString> takeExpected();

    // The device has switched its mode and is expected back, or has to switch it (`postponed`). Until it
    // arrives, the audio of its container is held: it must not be opened.
    void beginSwitch(const QString& id, const QString& name, const QString& containerId, bool postponed);
    bool hasSwitched(const QString& id) const { return m_devices.value(id).hasSwitched; }
    void forgetSwitch(const QString& id) { m_devices[id].hasSwitched = false; }
    // Device id to container; each is returned once.
    QMap<QString, QString> takePostponed();
    bool isAudioHeld(const QString& containerId) const;
    bool releaseAudio(const QString& containerId); // false if it was not held
    // Returns whether its audio was held.
    bool onArrived(const QString& id, const QString& containerId);

    // The device is announced after its audio, if that is in use and absent.
    void announceAfterAudio(const QString& id, const QString& containerId);
    void onAnnounced(const QString& id) { m_devices[id].audioFirst.clear(); }
    bool waitsForAudio(const QString& id) const;
    QString deviceWaitingFor(const QString& containerId) const;             // empty if there is none
    void setAudioInUse(const QString& audioId, const QString& containerId); // an empty container: no longer

private:
    struct Device {
        QString name;
        bool isExpected = false;
        bool hasSwitched = false;
        bool isPostponed = false;
        QString heldAudio;  // the container, or empty
        QString audioFirst; // likewise
    };
    QMap<QString, Device> m_devices;     // video devices
    QMap<QString, QString> m_audioInUse; // audio device id to container
    bool m_scenesLoaded = false;
};
