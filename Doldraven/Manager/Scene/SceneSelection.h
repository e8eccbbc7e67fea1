// Which scene is being edited, whether its portrait twin is, and which of its sources are selected.
#pragma once
#include <QObject>

class CGraphManager;
class SceneRegistry;

class SceneSelection : public QObject {
    Q_OBJECT

public:
    // `scenes` must outlive this object.
    explicit SceneSelection(const SceneRegistry& scenes) : m_scenes(scenes) {}

    const QString& sceneId() const { return m_sceneId; } // always a landscape id
    QString editedGraphId() const;
    bool isVertical() const { return m_vertical; }
    int videoSourceId() const { return m_videoSourceId; }
    QString videoDeviceId() const;
    int audioSourceId() const { return m_audioSourceId; }

    void editScene(const QString& sceneId); // empty for none
    void editVertical(bool vertical);
    void selectVideoSource(int sourceId);
    bool selectVideoDevice(const QString& deviceId);
    void storeVideoSource(int sourceId) { m_videoSourceId = sourceId; }
    void selectAudioSource(int sourceId, const CGraphManager* graph);

    // Keeps the selection on a source whose id has changed; -1 for one that was removed.
    void replaceVideoSource(const CGraphManager& graph, int oldSourceId, int newSourceId);

signals:
    void editedGraphChanged();
    void verticalChanged(bool vertical);
    void videoSourceChanged();
    void audioSourceChanged();

private:
    const SceneRegistry& m_scenes;
    QString m_sceneId;
    bool m_vertical = false;
    int m_videoSourceId = -1;
    int m_audioSourceId = -1;
};
