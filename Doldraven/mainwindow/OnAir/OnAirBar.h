// The right end of the tool row: HDR switch, snapshot, record group and stream group. It only shows
// state and reports clicks; OnAir connects it to the controllers. No button moves when an output starts or
// ends: a click where the snapshot button was a moment ago must not stop the recording.
#pragma once
#include "Doldraven/mainwindow/Modes/WindowLayout.h"
#include "Doldraven/mainwindow/OnAir/OutputState.h"
#include <QMap>
#include <QWidget>

class DialogRemainSpace;
class QCheckBox;
class QPushButton;
class TimeDisplay;
class widgetMoreBtnMenu;

class OnAirBar : public QWidget {
    Q_OBJECT

public:
    explicit OnAirBar(QWidget* parent = nullptr);
    ~OnAirBar() override;

    QCheckBox* hdrSwitch() const { return m_hdr; }
    widgetMoreBtnMenu* recordMenu() const { return m_menu; }

    // Voice mode keeps the record controls only; the dual layout has no HDR switch.
    void showLayout(WindowLayout layout);
    void setReady(bool ready);
    void setRecordState(OutputState state);
    // Marks the running recording as one that an SD card takes part in.
    void showCardSync(bool on, const QMap<QString, int>& remainingSeconds);
    void setStreamState(OutputState state);
    void updateRecordTime(qint64 milliseconds);
    void updateStreamTime(qint64 milliseconds);
    void setStreamLight(StreamQuality quality);
    // Shown while the pointer is over the record time.
    void setRemainingRecordTime(int seconds);

signals:
    void snapshotClicked();
    void recordClicked();
    void recordStopClicked();
    void recordPauseToggled(bool paused);
    void streamClicked();
    void streamStopClicked();
    void streamInfoClicked();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void addRecordGroup(QBoxLayout* groups);
    void addRecordStopButton(QBoxLayout* row);
    void addStreamGroup(QBoxLayout* groups);
    void updateControls();

    bool m_ready = false;
    OutputState m_recordState = OutputState::Idle;
    OutputState m_streamState = OutputState::Idle;
    int m_remainingSeconds = 0;

    QCheckBox* m_hdr = nullptr;
    widgetMoreBtnMenu* m_menu = nullptr;
    QWidget* m_streamSeparator = nullptr;
    QPushButton* m_snapshot = nullptr;
    QWidget* m_idleRecord = nullptr; // in the place of the time, as m_idleStream is
    QWidget* m_runningRecord = nullptr;
    QPushButton* m_recordStop = nullptr;
    TimeDisplay* m_recordTime = nullptr;
    QCheckBox* m_pause = nullptr;
    QPushButton* m_record = nullptr;
    QPushButton* m_more = nullptr;
    QWidget* m_idleStream = nullptr;
    QWidget* m_runningStream = nullptr;
    QPushButton* m_light = nullptr;
    TimeDisplay* m_streamTime = nullptr;
    QPushButton* m_streamStop = nullptr;
    QPushButton* m_stream = nullptr;
    DialogRemainSpace* m_remainingTime = nullptr;
};
