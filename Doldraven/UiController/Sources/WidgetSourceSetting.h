// The source panel: the video sources of the edited scene, front-most first, and the audio sources below.
// It follows the scene manager's signals by itself and opens the dialogs that add and edit sources.
#pragma once
#include <QTimer>
#include <QWidget>

class AudioList;
class QLabel;
class SceneEditor;
class SourceList;

class WidgetSourceSetting : public QWidget {
    Q_OBJECT
public:
    explicit WidgetSourceSetting(QWidget* parent = nullptr);

    // Edits the portrait twin of the scene, or the landscape scene.
    void setVerticalSourceControl(bool vertical);
    // Voice mode hides the video sources.
    void setVoiceMode(bool voice) { m_videoGroup->setHidden(voice); }
    // What a double click, the Delete key and a right click on the source's row do.
    void editSource(const SceneEditor& scene, const QString& deviceId);
    void removeSource(const SceneEditor& scene, const QString& deviceId);
    void showSourceMenu(const QString& deviceId, const QPoint& globalPos);

public slots:
    // Reads all rows again.
    void refresh();
    void clearAudioList();
    void onUpdateAudioDeviceList(bool isDefault);

private:
    void createLayout();
    void updateVideoList();
    void addSource();
    void addAudioSource();
    void editAddedCamera(const QString& deviceId, bool forceDeNoise);

    QLabel* m_twinName; // which of the two pictures the sources belong to
    SourceList* m_sourceList;
    QLabel* m_emptyHint = nullptr;
    QWidget* m_videoGroup = nullptr;
    AudioList* m_audioList;
    QTimer m_resizeDelay;
};
