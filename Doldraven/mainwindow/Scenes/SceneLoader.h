// Builds all graphs of the current profile from the settings, and takes them down again.
//
// A load takes one step for each turn of the event loop, so the window stays responsive. The stored scene is
// built first and shown while the others follow. It is selected once all are built.
#pragma once
#include "Doldraven/mainwindow/Scenes/FirstCamera.h"
#include <QTimer>
#include <deque>
#include <functional>

class PreviewArea;
class SceneList;

class SceneLoader : public QObject {
    Q_OBJECT
public:
    SceneLoader(SceneList& scenes, PreviewArea& preview);

    // Replaces all graphs; recordings and streams must have ended. Restarts a load that is under way.
    // `onLoaded` runs when all scenes stand.
    void load(std::function<void()> onLoaded = {});
    // Deletes all graphs and abandons a load that is under way.
    void unload();
    bool isLoaded() const { return m_loaded; }

signals:
    void loadedChanged(bool loaded);
    // The default audio graph has no microphone: -4 when there is none, otherwise the SDK's error.
    void microphoneFailed(int code);

private:
    void runNextStep();
    void startProgram();
    void restoreSources(const QString& graphId);
    void finish();
    void restoreSourceSelection(const QString& deviceId);
    void setLoaded(bool loaded);

    SceneList& m_scenes;
    PreviewArea& m_preview;
    QTimer m_stepTimer;
    std::deque<std::function<void()>> m_steps;
    std::vector<std::function<void()>> m_waiting;
    FirstCamera m_firstCamera;
    QStringList m_newProfiles; // they got their first scene in a load that has not finished
    bool m_loaded = false;
};
