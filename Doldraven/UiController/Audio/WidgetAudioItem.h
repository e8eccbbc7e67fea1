// One audio source in the source panel: the icon that mutes it, its name, a volume slider, a level meter and
// a menu. It follows changes of the volume that are made elsewhere.
#pragma once
#include "Doldraven/Manager/Editors/AudioEditor.h"
#include <QTimer>
#include <QWidget>

class DbWidget;
class ElidedLabel;
class QCheckBox;
class QSlider;
class WidgetColorVolUnitItem;

class WidgetAudioItem : public QWidget {
    Q_OBJECT
public:
    explicit WidgetAudioItem(const AudioEditor& source, QWidget* parent = nullptr);

    const AudioEditor& source() const { return m_source; }
    void refresh();

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    void connectVolume();
    void setVolume(int percent);
    void showDecibels();
    void showLevels(const QString& graphId, const QString& deviceId, const QList<double>& levels);
    void showMenu(const QPoint& globalPos);
    void edit();
    void askForName();
    void askToRemove();

    const AudioEditor m_source;
    QCheckBox* m_mute;
    ElidedLabel* m_name;
    QSlider* m_volume;
    WidgetColorVolUnitItem* m_meter;
    DbWidget* m_decibels;
    QTimer m_meterTimeout;
};
