// The strip of scene thumbnails below the preview, with its add tile and the switches that collapse it and
// hide the thumbnails. It knows scenes by id only; SceneList connects it to the scene manager.
#pragma once
#include <QTimer>
#include <QWidget>

class QCheckBox;
class QListWidgetCustom;
class QListWidgetItem;
class QScrollArea;
class WidgetSceneItem;

class SceneStrip : public QWidget {
    Q_OBJECT
public:
    explicit SceneStrip(int maxScenes, QWidget* parent = nullptr);

    // Drops the rows of other scenes and appends one for each new scene. Emits nothing. The rows that stay
    // keep their places, which only the user changes.
    void showScenes(const QStringList& sceneIds);
    // The widget that the scene's thumbnail is drawn into.
    QWidget* thumbnailOf(const QString& sceneId) const;
    // Marks a scene and scrolls to it. Emits nothing.
    void showCurrent(const QString& sceneId);
    // Gives the scene on air a sign of its own, for when another one is edited. An empty id removes it.
    void markOnAir(const QString& sceneId);
    bool showsThumbnails() const;
    // False for scenes without video. The user's own choice is kept for the other profiles.
    void setThumbnailsAvailable(bool available);

signals:
    void sceneChosen(const QString& sceneId);
    void addRequested();
    void removeRequested(const QString& sceneId);
    void reordered(const QStringList& sceneIds); // the user dragged a scene to another place
    void showsThumbnailsChanged();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QStringList sceneIds() const; // from left to right
    void append(const QString& sceneId);
    QLayout* createSwitches();
    void setUpList();
    void updateRows();
    void scrollToCurrent(int tiles = 1);
    void scrollWhileDragging();
    WidgetSceneItem* rowOf(QListWidgetItem* item) const;

    const int m_maxScenes;
    QScrollArea* m_scrollArea;
    QCheckBox* m_expand;
    QCheckBox* m_hideThumbnails;
    QListWidgetCustom* m_list;
    QString m_current; // the scene that the owner shows
    QString m_pressed; // chosen when the mouse button is released, unless the scene is dragged
    bool m_mouseDown = false;
    QWidget* m_addTile;
    QTimer m_dragScroll; // runs while a scene is dragged over the strip
    bool m_thumbnailsAvailable = true;
};
