// Points the audio plug-ins at one source at a time. Whenever a microphone is opened, whether it was added,
// restored, plugged in again or rebuilt, it puts the stored effects on it; no dialog is needed for that.
// One per process, on the GUI thread.
//
//     coordinator->updatePlugin(host.plugins(IPluginInterface::Audio));     before the scenes load
//     coordinator->handOver(source);                                        again after every
//     pluginsBorrowed()
#pragma once
#include "Doldraven/Manager/Scene/AudioEditor.h"
#include "Doldraven/UiController/AudioEffects/widgetAudioProfile.h"

class AudioPluginCoordinator : public QObject {
    Q_OBJECT
public:
    static AudioPluginCoordinator* singleton();

    void updatePlugin(const QList<IPluginInterface*>& plugins);
    const QList<IPluginInterface*>& plugins() const { return m_plugins; }
    widgetAudioProfile& profilePage() { return m_profilePage; }

    // True for a microphone, and for a capture card that has a microphone input. False for desktop audio, for
    // a copy of another graph's source and while the device is missing.
    static bool isAudioEffectSupported(const AudioEditor& source);

    // Binds all plug-ins to the source; it neither shows nor applies values. Returns false, and leaves them
    // without a source, when it does not take effects.
    bool handOver(const AudioEditor& source);

    // Switches AI noise suppression on or off for the maker's microphones in all graphs.
    void onUpdateAutoEnableAiNs(bool enable);

signals:
    // The plug-ins were bound to other sources for a moment. Whoever shows their pages must hand over again.
    void pluginsBorrowed();

private:
    AudioPluginCoordinator();
    void slotAudioSourceAdd(int sourceId, const QString& graphId);
    void applyToAddedAudioSource(const AudioEditor& source);
    void onPlugInStateChanged(const QString& dllId, bool on);
    IPluginInterface* noiseSuppression() const; // null when it is not loaded

    QList<IPluginInterface*> m_plugins;
    widgetAudioProfile m_profilePage;
    AudioEditor m_source; // the one that was handed over last
};
