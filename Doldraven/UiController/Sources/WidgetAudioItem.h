// One audio source in the source panel: the icon that mutes it, its name, a volume slider and a level meter.
// It holds ids only, so it is harmless after its graph is gone.
#pragma once
#include "Doldraven/Manager/GraphTypes.h"
#include <QTimer>
#include <QWidget>

class CGraphManager;
class DbWidget;
class ElidedLabel;
class QCheckBox;
class QSlider;
class WidgetColorVolUnitItem;

class WidgetAudioItem : public QWidget {
    Q_OBJECT
public:
    WidgetAudioItem(const QString& graphId, const QString& deviceId, QWidget* parent = nullptr);

    // Shows the source with its stored volume and mute.
    void showSource(const GraphAudioSourceInfo& source);

private:
    CGraphManager* graph() const;
    void setVolume(int percent);
    void setMute(bool mute);
    void showMute(bool mute);
    void showDecibels();
    void showLevels(const QString& graphId, const QString& deviceId, const QList<double>& levels);

    const QString m_graphId;
    const QString m_deviceId;
    QCheckBox* m_mute;
    ElidedLabel* m_name;
    QSlider* m_volume;
    WidgetColorVolUnitItem* m_meter;
    DbWidget* m_decibels;
    QTimer m_meterTimeout;
};
