// Points the audio plug-ins at the microphones. Whenever one is opened, whether it was added, restored,
// plugged in again or rebuilt, it puts the stored effects on it; no dialog is needed for that. One per
// process, on the GUI thread.
//
//     coordinator->updatePlugin(host.plugins(IPluginInterface::Audio));     before the scenes load
#pragma once
#include "Doldraven/Manager/Editors/AudioEditor.h"
#include "Doldraven/UiController/AudioEffects/widgetAudioProfile.h"
#include "Doldraven/UiController/Effects/PluginCoordinator.h"

class AudioPluginCoordinator : public PluginCoordinator<AudioEditor> {
    Q_OBJECT
public:
    static AudioPluginCoordinator* singleton();

    void updatePlugin(const QList<IPluginInterface*>& plugins);
    const QList<IPluginInterface*>& effects() const { return m_effects; }
    widgetAudioProfile& profilePage() { return m_profilePage; }

    // True for a microphone, and for a capture card that has a microphone input. False for desktop audio, for
    // a copy of another graph's source and while the device is missing.
    static bool isAudioEffectSupported(const AudioEditor& source);

    // Switches AI noise suppression on or off for the maker's microphones in all graphs.
    void onUpdateAutoEnableAiNs(bool enable);

private:
    AudioPluginCoordinator();
    // A source that takes no effects leaves the plug-in without one.
    static void bind(IPluginInterface& plugin, const AudioEditor& source);
    void slotAudioSourceAdd(int sourceId, const QString& graphId);
    void applyToAddedAudioSource(const AudioEditor& source);
    void onPlugInStateChanged(const QString& dllId, bool on);
    IPluginInterface* noiseSuppression() const; // null when it is not loaded

    QList<IPluginInterface*> m_effects;
    widgetAudioProfile m_profilePage;
};
