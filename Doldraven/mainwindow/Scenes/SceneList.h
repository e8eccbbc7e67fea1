// Adds, removes and switches scenes. The scene manager keeps their order and the edited scene; the strip
// shows both. Scenes are named by id throughout, so nothing dangles when they are reloaded.
//
// The selected scene is the edited one. Outside director mode it is on air as well.
#pragma once
#include <QObject>

class CGraphManager;
class QWidget;
class SceneStrip;

class SceneList : public QObject {
    Q_OBJECT
public:
    explicit SceneList(SceneStrip& strip);

    static QString newSceneId();

    // For a load, in any order. The scene has no sources yet and does not go on air.
    void build(const QString& sceneId);

    // Appends an empty scene and selects it. Refuses an empty, reserved or existing id and an eleventh
    // scene, and leaves nothing behind when the scene cannot be built.
    bool create(const QString& sceneId);
    // Deletes a scene with its settings. Refuses an unknown id and the only scene.
    bool remove(const QString& sceneId);
    // These two return false for an unknown id and for a scene that could not be built. In director mode,
    // the scene that leaves the air is selected.
    bool select(const QString& sceneId);
    bool putOnAir(const QString& sceneId);
    // Director mode: the edited scene and the one on air change places.
    void transition();
    // After a load, returns to the stored program and edited scene.
    void restoreSelection();

    // Turns director mode on with the screen that shows the edited scene, or off with null.
    void setEditScreen(QWidget* screen);

    // Director mode: the edited scene. Empty in other modes.
    QString previewSceneId() const;
    QList<CGraphManager*> graphs() const; // in strip order

    // No thumbnail is drawn while the window is not on screen.
    void setOnScreen(bool onScreen);

signals:
    // Not when scenes are loaded or cleared.
    void created(const QString& sceneId);
    void removed(const QString& sceneId, const QString& sceneName);
    void countChanged(int count);
    void programChanged();
    void directorModeChanged();

private:
    void confirmAndRemove(const QString& sceneId);
    void discard(const QString& sceneId);
    bool setProgram(const QString& sceneId);
    void startEditing();
    void markProgram();
    bool drawsThumbnails() const;
    void updateThumbnails();

    SceneStrip& m_strip;
    QWidget* m_editScreen = nullptr;
    bool m_onScreen = true;
};
