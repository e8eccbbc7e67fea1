// Adds, removes, orders and switches scenes. After every operation the strip, the scene manager's graphs and
// the stored order agree. Scenes are named by id throughout, so nothing dangles when they are reloaded.
#pragma once
#include <QObject>

class CGraphManager;
class SceneStrip;

class SceneList : public QObject {
    Q_OBJECT
public:
    explicit SceneList(SceneStrip& strip);

    static QString newSceneId();

    // Builds a scene without its sources and appends it without putting it on air.
    void load(const QString& sceneId);
    // Empties the strip once the graphs are gone. Nothing stored changes.
    void clear();

    // Appends an empty scene and puts it on air. Refuses an empty, reserved or existing id and an eleventh
    // scene, and leaves nothing behind when the scene cannot be built.
    bool create(const QString& sceneId);
    // Deletes a scene with its settings. Refuses an unknown id and the only scene.
    bool remove(const QString& sceneId);
    // Puts a scene on air. Returns false for an unknown id and for a scene that could not be built.
    bool select(const QString& sceneId);

    QStringList sceneIds() const;
    QList<CGraphManager*> graphs() const; // in strip order

    // No thumbnail is drawn while the window is not on screen.
    void setOnScreen(bool onScreen);

signals:
    void countChanged(int count);
    // A click in the strip had no effect because the scene could not be built.
    void sceneUnavailable();

private:
    void discard(const QString& sceneId);
    bool drawsThumbnails() const;
    void updateThumbnails();
    void storeOrder();

    SceneStrip& m_strip;
    bool m_onScreen = true;
};
