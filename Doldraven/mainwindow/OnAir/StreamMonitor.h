// Watches the running streams twice a second: elapsed time, status light, the dialog that reports an
// interrupted target and the dialog with each target's rate. An interruption never ends a stream; the SDK
// keeps reconnecting until the user stops it.
#pragma once
#include "Doldraven/Manager/Output/StreamTargetInfo.h"
#include "Doldraven/mainwindow/OnAir/OutputState.h"
#include <QDeadlineTimer>
#include <QElapsedTimer>
#include <QMap>
#include <QPointer>
#include <QTimer>

class MessageDialog;
class StreamControl;

class StreamMonitor : public QObject {
    Q_OBJECT

public:
    StreamMonitor(StreamControl& control, QWidget* window);

    StreamLink link() const { return m_link; }

    // Opens the rate overview. Does nothing while nothing streams.
    void showStreamInfo();

signals:
    void timeChanged(qint64 milliseconds);
    void qualityChanged(StreamQuality worst);
    void linkChanged();

private:
    void onStateChanged(OutputState state);
    void onTimeToCheckMultiStreamTime();
    void setLink(StreamLink link);
    QString statusText(const StreamTargetInfo& target) const;
    StreamQuality qualityOf(const StreamTargetInfo& target) const;
    void updateStatusDialog(const QList<StreamTargetInfo>& targets);
    void createStatusDialog(const QList<StreamTargetInfo>& targets);
    void updateStreamQuality(const QList<StreamTargetInfo>& targets);
    MessageDialog* createTable(const char* name, int mode, const QList<StreamTargetInfo>& targets);

    StreamControl& m_control;
    QWidget* const m_window;
    QTimer m_tick;
    QElapsedTimer m_clock;
    StreamLink m_link = StreamLink::None;
    QPointer<MessageDialog> m_statusDialog;
    QPointer<MessageDialog> m_infoDialog;
    QDeadlineTimer m_statusSnooze;
    QMap<QString, QDeadlineTimer> m_connected; // targets that were live, and when their rate is first judged
};
